#pragma once

#include <cstdint>
#include <string>

#include "ui/framework/tree_view.h"
#include "ui/mail_page/mail_folder_model.h"

namespace ui {

class RichEdit;

// One row of the folder tree: an account, or a folder. Its right button opens the menu of the folder. UI thread.
//
//   mail_folder_node.cpp  the row
//   mail_folder_menu.cpp  its menu, and what that does
class MailFolderNode final : public TreeNode {
 public:
  // Its item.
  void SetMode(const MailFolderObject& item);
  const MailFolderObject& GetItem() const { return item_; }
  int64_t GetAccountId() const { return item_.mailbox.account_id; }
  bool IsAccountRow() const { return item_.kind == MailFolderObject::kAccount; }
  std::string GetDisplayText() const;
  void UpdateFolder(const std::string& mailbox, const std::string& parent, const std::string& name);
  void SetFolderName(const std::string& name);

  // Its looks.
  void SetUnreadCount(int64_t count);
  int64_t GetUnreadCount() const { return unread_; }
  void SetCountHighlight(bool on);  // new mail has come
  void SetAccountInvalid(bool invalid);
  void SetHasChildren(bool has);
  void SetSelectedBackground(bool on);  // something is dragged over it
  enum DropMark { kNoMark = 0, kMarkAbove, kMarkBelow };
  void SetDropMark(DropMark mark);
  DropMark GetDropMark() const { return drop_mark_; }

  // Folders below it. A collapsed row shows the selection of what it hides, and gives it back.
  void ToggleExpand(bool force);
  void ExpandOnDragHover();
  WeakReference<MailFolderNode> FindSelectedDescendant() const;

  void StartRenameAccount();  // in place
  bool IsRenaming() const;

  void SetVisible(bool visible) override;
  void Selected(bool selected, bool send_event = false) override;

 protected:
  void DoInit() override;
  bool DragEnter(const platform::DragEvent& event) override;
  bool DragOver(const platform::DragEvent& event) override;
  bool DragLeave() override;
  bool Drop(const platform::DragEvent& event) override;

 private:
  void OnContextMenu();
  void MenuButtonUpCallback(const std::string& command);

  MailFolderObject item_;
  int64_t unread_ = 0;
  DropMark drop_mark_ = kNoMark;
};

// The last row, which adds an account.
class MailFolderBtnNode final : public TreeNode {
 protected:
  void DoInit() override;
};

std::string GetAccountProviderIcon(int64_t account);  // the path of its picture

}  // namespace ui
