#pragma once

#include <map>
#include <memory>
#include <string>

#include "shared/error.h"
#include "ui/base/dialog_window.h"
#include "ui/editor/recipients/contact_edit.h"

namespace ui {

// Asks whom to invite to a mail group. The service writes the mails.
class SendInviteMailWindow final : public DialogWindow, private ContactEditDelegate {
 public:
  static constexpr char kName[] = "SendInviteMailWindow";

  // Who invites: the user, as the group knows him.
  SendInviteMailWindow(std::string address, std::string sender, std::string sender_name);

 private:
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnClick(const std::string& name) override;
  void OnContactCountChanged(int count, RichEdit* edit) override;
  std::map<std::string, std::string> GetInvitees() const;  // address to name
  void Send();
  void DidSend(const shared::ErrorPtr& error);
  void UpdateButton();
  void SetBusy(bool busy);

  const std::string address_, sender_, sender_name_;
  std::unique_ptr<ContactEdit> contacts_;
  RichEdit* invitees_ = nullptr;
  bool busy_ = false;
};

void ShowSendInviteMailWindow(WindowId owner,
                              const std::string& address);  // nothing for a group that the user is not in

}  // namespace ui
