#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/framework/tree_view.h"
#include "ui/mail_page/held_drag.h"
#include "ui/mail_page/mail_folder_model.h"

namespace ui {

class MailFolderBtnNode;
class MailFolderController;
class MailFolderNode;

// The accounts with their folders, at the left of the mail page. UI thread.
//
//   mail_folder_tree_view.cpp   nodes, their counts, and what it hears
//   mail_folder_selection.cpp   which one is selected, also after a removal
//   mail_folder_drag.cpp        accounts and folders are put into another order; mails are dragged over it
class MailFolderTreeView final : public TreeView, private HeldDrag {
 public:
  MailFolderTreeView();
  ~MailFolderTreeView() override;

  void SetController(std::shared_ptr<MailFolderController> controller);
  void Init();                  // once it is in its window
  void SetSearchMode(bool on);  // nothing can be dragged meanwhile

  // Nodes, for the controller.
  bool AddAccountNode(const MailFolderObject& item);
  bool AddFolderNode(const MailFolderObject& item, const std::string& parent, const std::string& after);
  void RemoveMailBox(int64_t account, const std::string& mailbox);
  void SetAccountExpanded(int64_t account, bool expanded);
  void SetUnreadCount(const entity::Mailbox& mailbox, int count);
  void HighlightCounts(const entity::Mailbox& mailbox);
  bool HasAccount(int64_t account) const;

  // What is selected.
  int64_t GetCurrentAccountId() const;  // 0: none
  const entity::Mailbox& GetCurrentMailbox() const { return current_; }
  void SelectMailbox(int64_t account, const std::string& mailbox, bool scroll);
  void SelectNodeAt(std::optional<int64_t> account, int index, bool forced);
  enum Place { kMailboxPlace = 2, kFirstFolderOfAccount, kFirstFolderOfCurrentAccount };
  void LocateAt(Place place, int64_t account, const std::string& mailbox);

  void GetFolderIds(int64_t account, std::vector<std::string>* mailboxes) const;  // from top to bottom
  entity::Mailboxes GetMailboxes() const;                                         // of all accounts
  std::string BuildStateJson() const;

  // While mails of `account` are dragged over it: `mailbox` has the folder that was lit last, and gets the new one.
  void UpdateMailDropTarget(Point point, int64_t account, std::string* mailbox);
  void ClearMailDropTarget(int64_t account, const std::string& mailbox);

  void HandleMessage(const EventArgs& args) override;

 private:
  bool PressAt(Point point) override;
  void DragTo(Point point) override;
  void EndDrag(bool drop) override;

  std::shared_ptr<MailFolderController> controller_;
  entity::Mailbox current_;
};

}  // namespace ui
