#pragma once

#include <string>

#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"

namespace test {

// What the newest compose window is for, by the numbers of ui::MailWriteType: "0" a new mail, "1" an answer, "4 17" the
// stored mail 17. It is closed. "": there is none.
inline std::string TakeWrittenMail() {
  auto* const window = FindOpen<ui::MailWriteWindow>();
  if (!window) return "";
  std::string text = std::to_string(static_cast<int>(window->GetType()));
  const std::string id = window->GetWindowId();  // "<account>+<mail>:<type>" of one that is edited
  if (const size_t mail = id.find('+'), end = id.find(':'); end != id.npos)
    text += " " + id.substr(mail + 1, end - mail - 1);
  window->Destroy();
  // Without a browser it has said by now that it cannot show the mail.
  auto* const box = FindOpen<ui::MsgBox>();
  if (box && TextOf(box, "subject") == ui::GetStringById("STRID_MAIL_WRITE_LOAD_MAIL_ERROR")) box->Destroy();
  return text;
}

}  // namespace test
