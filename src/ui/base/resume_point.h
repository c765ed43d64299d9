#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "platform/base/command_line.h"

namespace ui {

// Where the user is when he lets the client start anew: the next one takes him there.
struct ResumePoint {
  int tab = 0;
  std::string mailbox;
  entity::MailKey mail;  // with the account of the mailbox; none is read
  std::vector<entity::MailKey> drafts;

  static ResumePoint Take(const std::vector<entity::MailKey>& drafts);  // of the main window
  static ResumePoint Read(const platform::CommandLine& line);
  void AddTo(platform::CommandLine* line) const;
};

}  // namespace ui
