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
#include "ui/mail_commands/list_model.h"
#include "ui/mail_page/mail_folder_model.h"
#include "ui/mail_page/mail_folder_order.h"

namespace ui {

class MailFolderTreeView;

// Fills the folder tree: every account with its folders in the user's order, as they were open and selected. It logs
// the accounts in, and keeps the tree current. UI thread.
class MailFolderController final : public Controller<MailFolderTreeView, MailFolderModel, MailFolderObject> {
 public:
  using MailboxCallback = std::function<void(const entity::Mailbox& mailbox)>;

  MailFolderController(MailFolderTreeView* tree, std::shared_ptr<MailFolderModel> model);

  void SetMailboxSelectedCallback(MailboxCallback callback) { selected_ = std::move(callback); }
  void SetMailboxClickedCallback(MailboxCallback callback) { clicked_ = std::move(callback); }
  void Start();

  // For the tree.
  void AddAccount(const entity::AccountMeta& account);  // a new one; its first folder is selected once it has any
  void ShowFolders(int64_t account);
  void NotifyMailboxSelected(const MailFolderObject& item);
  void NotifyMailboxClicked(const MailFolderObject& item);
  void RefreshSortState(const std::string& state);  // the user has moved something
  void ReloginAccount(int64_t account);

  static MailFolderObject BuildFolderObject(const entity::Mailbox& mailbox);

 private:
  struct SavedState {
    int64_t account = 0;  // what was selected
    std::string mailbox;
    std::vector<int64_t> accounts;     // in their order
    std::map<int64_t, bool> expanded;  // where it is known
  };

  // The steps, in the order in which they run.
  void LoadAccounts();
  SavedState ReadSavedState();
  void AddAccountNode(const entity::AccountMeta& account);
  void DoLogin(int64_t account);
  void DoAfterAllAccountLoaded();

  void ReadSortState(const shared::Json& state);

  std::map<int64_t, FolderPositions> saved_order_;
  int64_t new_account_ = 0;  // waits for its folders
  MailboxCallback selected_, clicked_;
  notify::FolderNotificationDelegate folder_events_;
  notify::MailNotificationDelegate mail_events_;
  platform::Timer backup_timer_;
  platform::WeakBinder weak_;
};

}  // namespace ui
