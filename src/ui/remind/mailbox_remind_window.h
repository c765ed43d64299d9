#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "entity/mailbox.h"
#include "ui/base/dialog_window.h"
#include "ui/framework/list_box.h"

namespace ui {

// Lets the user choose for each account whether new mail is announced, and for which folders. Only OK stores anything.
class MailboxRemindWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "MailboxRemindWindow";

  // `tree`: the folders of all accounts as the folder tree shows them; empty when there is no tree.
  MailboxRemindWindow(entity::Mailboxes tree, int64_t selected_account);

 private:
  struct Choices {
    bool on = true;
    std::map<std::string, bool> folders;  // by id
  };

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void LoadAccounts();
  void ShowAccount(int64_t account);
  void EnableFolders(bool on);
  void KeepChoices();
  void Save();

  entity::Mailboxes tree_;
  const int64_t selected_account_;
  ListBox *account_list_ = nullptr, *mailbox_list_ = nullptr;
  CheckBox* open_remind_ = nullptr;
  std::map<int64_t, Choices> shown_, choices_;  // as it was, and as the user wants it
  int64_t current_account_ = 0;
};

void ShowMailboxRemindWindow(WindowId owner);

}  // namespace ui
