#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/account.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/json.h"
#include "ui/mail_page/mail_folder_model.h"

namespace ui {

class MailFolderTreeView;

// Fills the folder tree: every account with its folders in the user's order, as they were open and selected. It logs
// the accounts in, and keeps the tree current. UI thread.
//
//   mail_folder_controller.cpp  accounts, logins, what it hears
//   mail_folder_order.cpp       which folders of an account show, and in which order
class MailFolderController final : public Controller<MailFolderTreeView, MailFolderModel, MailFolderObject> {
 public:
  using MailboxCallback = std::function<void(const entity::Mailbox& mailbox)>;

  MailFolderController(MailFolderTreeView* tree, std::shared_ptr<MailFolderModel> model);

  void SetMailboxSelectedCallback(MailboxCallback callback) { selected_ = std::move(callback); }
  void SetMailboxClickedCallback(MailboxCallback callback) { clicked_ = std::move(callback); }
  void Start();

  // For the tree.
  void AddAccount(const entity::AccountMeta& account);  // a new one
  static MailFolderObject BuildFolderObject(const entity::Mailbox& mailbox);
  void NotifyMailboxSelected(const MailFolderObject& item);
  void NotifyMailboxClicked(const MailFolderObject& item);
  void SetSuppressSelection(bool suppress) { suppress_selection_ = suppress; }  // while nodes are made anew
  void RefreshSortState(int64_t account, const std::string& state);             // the user has moved folders
  void ReloginAccount(int64_t account);

 private:
  struct SavedState;

  // The steps, in the order in which they run.
  void LoadAccounts();
  SavedState ReadSavedState();
  void AddAccountNode(const entity::AccountMeta& account);
  void LoadMailFolder(int64_t account);
  void DidLoadMailFolder(int64_t account);
  void DoLogin(int64_t account);
  void UpdateStatus(const SavedState& state, int64_t account);
  void DoAfterAllAccountLoaded();

  void BindNotifications();
  void OnMailboxesChanged(int64_t account, const std::vector<std::string>& added,
                          const std::vector<std::string>& removed);
  void ReadSortState(const shared::Json& account_state);

  using Positions = std::map<std::string, int>;  // by mailbox, from 1
  std::map<int64_t, Positions> saved_order_;
  std::map<int64_t, std::vector<std::function<void()>>> pending_;  // until the folders of the account show
  MailboxCallback selected_, clicked_;
  bool suppress_selection_ = false;
  notify::FolderNotificationDelegate folder_events_;
  notify::MailNotificationDelegate mail_events_;
  platform::Timer backup_timer_;
  platform::WeakBinder weak_;
};

}  // namespace ui
