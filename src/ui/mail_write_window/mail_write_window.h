#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "ui/base/window_ex.h"
#include "ui/mail_write_window/mail_write_type.h"
#include "ui/main_window/unsaved_mails.h"

namespace ui {

// The window in which a mail is written; compose.h opens it. It owns the mail being written (MailWriteController) and
// the page of the editor (MailWriteView). Saving, sending and a change of the sender are steps that run one after the
// other. What was typed is on the disk within seconds, and goes only when the user says so or when the mail is sent.
class MailWriteWindow final : public WindowEx, public ComposeWindow {
 public:
  static constexpr char kName[] = "MailWriteWindow";

  // The client ends, or the session (see ComposeWindow).
  bool HasUnsavedChanges() const override;
  bool NeedsHugeAttachmentsAgain() const override;
  void SaveDraftAndClose(std::function<void(bool saved)> done) override;
  void CloseWithoutSaving() override;

  // For whoever opened it.
  void SetSendResultCallback(std::function<void(bool sent)> callback);
  void SetKeepAlive(std::shared_ptr<void> object);  // lives as long as the window
  void AddAttachments(const std::vector<std::string>& paths);
  void InsertClipboardPicture();  // a screenshot, at the caret

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "mail_write_window"; }
  std::string GetSkinFile() const override { return "mail_write_window.xml"; }
};

}  // namespace ui
