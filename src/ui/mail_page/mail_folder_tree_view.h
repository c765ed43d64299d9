#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/weak.h"
#include "ui/framework/drag_image.h"
#include "ui/framework/tree_view.h"
#include "ui/mail_page/held_drag.h"
#include "ui/mail_page/mail_folder_node.h"

namespace ui {

class MailFolderController;

// The accounts with their folders, at the left of the mail page. Keys move only the focus; Return selects. UI thread.
//
//   mail_folder_tree_view.cpp  nodes, their counts, and what it hears
//   mail_folder_selection.cpp  which one is selected, also after a removal
//   mail_folder_drag.cpp       accounts and folders are put into another order; mails are dragged over it
class MailFolderTreeView final : public TreeView, private HeldDrag {
 public:
  MailFolderTreeView();
  ~MailFolderTreeView() override;

  void SetController(std::shared_ptr<MailFolderController> controller);
  void Init();                                       // once it is in its window
  void SetMailList(Control* list) { list_ = list; }  // of the selected folder: the Tab key leads there

  // What the menu of a folder leaves to the page; one that is not set is missing there.
  struct FolderCommands {
    using Command = std::function<void(const entity::Mailbox& mailbox)>;
    Command receive_account, mark_all_read, empty;
  };
  void SetFolderCommands(FolderCommands commands) { folder_commands_ = std::move(commands); }
  const FolderCommands& folder_commands() const { return folder_commands_; }

  // Nodes, for the controller.
  void AddAccountNode(const MailFolderObject& item);
  bool HasAccount(int64_t account) const { return FindNode(account, "") != nullptr; }
  // All folders of an account, each with the parent that it has here. Nodes that stay keep what they show.
  void SetFolders(int64_t account, const std::vector<MailFolderObject>& folders);
  void SetAccountExpanded(int64_t account, bool expanded);
  void SetUnreadCount(const entity::Mailbox& mailbox, int count);
  void HighlightCounts(const entity::Mailbox& mailbox);

  // What is selected.
  int64_t GetCurrentAccountId() const { return current_.account_id; }  // 0: none
  const entity::Mailbox& GetCurrentMailbox() const { return current_; }
  void SelectMailbox(int64_t account, const std::string& mailbox);  // one that is not there: the first one
  void SelectFirstFolder(int64_t account);                          // 0: of the first account

  std::vector<entity::Mailbox> GetMailboxes() const;  // of all accounts, from top to bottom
  std::string BuildStateJson() const;                 // see MailTabPage::GetTreeState

  // While mails of `account` are dragged over it: `mailbox` has the folder that was lit last, and gets the new one.
  void UpdateMailDropTarget(Point point, int64_t account, std::string* mailbox);
  void ClearMailDropTarget(int64_t account, const std::string& mailbox);
  bool ScrollAtEdge(Point point);  // a little; false: it is not there, or there is no more

  void HandleMessage(const EventArgs& args) override;

 private:
  using Key = std::pair<int64_t, std::string>;  // account and mailbox; an account has ""
  MailFolderNode* FindNode(int64_t account, const std::string& mailbox) const;  // null
  std::vector<MailFolderNode*> GetAccountNodes() const;
  MailFolderNode* InsertNode(TreeNode* parent, const MailFolderObject& item, int index);
  void PlaceFolders(TreeNode* parent, const std::string& id,
                    const std::multimap<std::string, const MailFolderObject*>& by_parent);
  void RemoveNode(MailFolderNode* node);
  void RecountAccount(int64_t account);

  // Selection.
  void OnNodeSelected(const MailFolderNode* node);
  void SelectNode(MailFolderNode* node);
  // Who is selected when it goes; null. Not one of those that go as well.
  MailFolderNode* FindHeir(const MailFolderNode* node, const std::set<std::string>& gone = {}) const;
  void MoveFocus(int key);

  // What it hears.
  void BindNotifications();
  void OnAccountRemoved(int64_t account);
  void OnCreateFolder(int64_t account, const qx::FolderOperationInfo& reference,
                      const qx::FolderOperationInfo& created);
  void OnFolderUpdated(int64_t account, const qx::FolderOperationInfo& before, const qx::FolderOperationInfo& after);
  void UpdateAddAccountRow();

  // Dragging.
  MailFolderNode* FindNodeAt(Point point) const;
  bool CanDropOn(const MailFolderNode* target, bool above) const;
  platform::ImagePtr BuildDragImage(const MailFolderNode& node);
  void SetDropTarget(MailFolderNode* target, bool above);
  bool PressAt(Point point) override;
  void DragTo(Point point) override;
  void EndDrag(bool drop) override;

  std::shared_ptr<MailFolderController> controller_;
  FolderCommands folder_commands_;
  std::map<Key, MailFolderNode*> nodes_;
  MailFolderBtnNode* add_row_ = nullptr;
  entity::Mailbox current_;
  WeakReference<Control> list_;

  WeakReference<MailFolderNode> dragged_, drop_target_;
  bool drop_above_ = false;
  DragImage drag_image_;

  notify::AccountNotificationDelegate account_events_;
  notify::CloudNotificationDelegate cloud_events_;
  notify::FolderNotificationDelegate folder_events_;
  platform::WeakBinder weak_;
};

}  // namespace ui
