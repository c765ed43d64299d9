#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "model/notify/delegates.h"
#include "ui/base/window_ex.h"

namespace ui {

class MemoryImage;
class RichEdit;

struct SendMailError {
  std::string subject;
  std::string details;  // not shown
  std::string text;     // the server's or the program's explanation
  int64_t account = 0, mail = 0;
  bool leaves_later = false;  // by itself, unless the user cancels it
};

// Tells why a mail was not sent and offers what helps: to send it again, to edit it, to look at the server's settings,
// to appeal. It goes with its mail and with its account.
class SendMailErrorWindow final : public WindowEx {
 public:
  static constexpr int kNetworkBroke = 1;  // the other types are the pages of qx::SendFailure

  SendMailErrorWindow(int type, SendMailError error);
  // In place of sending the stored mail again: for a read receipt.
  void SetRetryCallback(std::function<void(const std::string& verify_code)> retry) { retry_ = std::move(retry); }

  std::string GetWindowClassName() const override { return "SendMailErrorWindow"; }
  std::string GetSkinFolder() const override { return "send_mail_error_window"; }
  std::string GetSkinFile() const override { return "template.xml"; }
  bool OnKey(const platform::KeyEvent& event) override;

 private:
  void InitWindow() override;
  void ShowButtons();
  void ShowExplanation();
  void ShowErrorDetail(std::string_view text);
  void ShowVerifyCode();
  void ReloadVerifyCode();
  void DidLoadVerifyCode(const shared::ErrorPtr& error, const std::string& picture);
  void EnableRetry();

  void Act(const std::string& button);
  void Resend();

  const int type_;
  const SendMailError error_;
  std::function<void(const std::string&)> retry_;
  RichEdit* code_ = nullptr;
  MemoryImage* code_image_ = nullptr;
  bool acted_ = false;  // it is closing
  notify::MailNotificationDelegate mail_events_;
};

// Above the main window, in place of one that tells of an earlier failure of the mail. Null: the account is gone.
SendMailErrorWindow* ShowSendMailErrorWindow(int type, const SendMailError& error,
                                             platform::Show how = platform::Show::kNormal);

std::string GetComplaintUrl(
    const std::string& address);  // where a sender appeals who was taken for a spammer; "": nowhere

}  // namespace ui
