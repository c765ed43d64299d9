#pragma once

#include <cstdint>
#include <string>

#include "ui/framework/tree_view.h"
#include "ui/mail_page/mail_folder_model.h"

namespace ui {

class RichEdit;

// One row of the folder tree: an account, or a folder. An account unfolds when it is clicked, a folder is selected. The
// right button opens the menu of the row that it is pressed on, selected or not. UI thread.
//
//   mail_folder_node.cpp  the row
//   mail_folder_menu.cpp  its menu, and what that does
class MailFolderNode final : public TreeNode {
 public:
  // Its item.
  void SetMode(const MailFolderObject& item);
  const MailFolderObject& GetItem() const { return item_; }
  const entity::Mailbox& mailbox() const { return item_.mailbox; }
  int64_t GetAccountId() const { return item_.mailbox.account_id; }
  bool IsAccountRow() const { return item_.kind == MailFolderObject::kAccount; }
  std::string GetDisplayText() const;
  void UpdateFolder(const std::string& mailbox, const std::string& parent, const std::string& name);
  void SetFolderName(const std::string& name);

  // Its looks.
  void SetUnreadCount(int64_t count);
  int64_t GetUnreadCount() const { return unread_; }
  void SetCountHighlight(bool on);  // new mail has come; until the row is selected
  void SetAccountInvalid(bool invalid);
  void SetSelectedBackground(bool on);  // something is dragged over it
  enum DropMark { kNoMark = 0, kMarkAbove, kMarkBelow };
  void SetDropMark(DropMark mark);
  void UpdateLooks();  // its selection, or what is below it, changed

  // Rows below it. A row that hides the selected one is selected in its place, and gives the selection back when it
  // opens; nobody is told of either.
  void ToggleExpand() { SetExpanded(!IsExpand()); }
  void SetExpanded(bool expanded);
  void ExpandOnDragHover();
  MailFolderNode* GetChild(int index) const { return static_cast<MailFolderNode*>(GetChildNode(index)); }
  MailFolderNode* GetParentFolder() const;  // null: it stands at the top
  MailFolderNode* FindSelectedDescendant() const;

  void StartRenameAccount();  // in place
  bool IsRenaming() const;

  bool Activate() override;
  void HandleMessage(const EventArgs& args) override;

 protected:
  void DoInit() override;
  // Mail files that are dropped go into the folder.
  bool DragEnter(const platform::DragEvent& event) override;
  bool DragOver(const platform::DragEvent&) override { return drop_accepted_; }
  bool DragLeave() override;
  bool Drop(const platform::DragEvent& event) override;

 private:
  void SelectQuietly();
  void ShowCount();
  void ShowWhenNeeded();
  bool FinishRenameAccount();

  void OnContextMenu();
  void ShowBatchDeletion();
  void ToggleRemind();
  void CreateFolder(bool below);
  void RenameFolder();
  void DeleteFolder();
  void AskToDelete(std::string_view question);
  void DeleteFolderWhenLeft();
  void DoDeleteFolder();
  void SyncLocalFolder();

  MailFolderObject item_;
  int64_t unread_ = 0;
  int64_t last_seen_ = 0;  // the newest mail of the account when the user was asked whether the folder is to go
  bool highlighted_ = false, invalid_ = false, drop_accepted_ = false;
  WeakReference<MailFolderNode> hidden_selection_;

  HBox* content_ = nullptr;
  CheckBox* arrow_ = nullptr;
  Control *filler_ = nullptr, *icon_ = nullptr, *count_box_ = nullptr, *invalid_icon_ = nullptr;
  Label *name_ = nullptr, *count_ = nullptr;
  RichEdit* edit_ = nullptr;
};

// The last row, which adds an account.
class MailFolderBtnNode final : public TreeNode {
 protected:
  void DoInit() override;
};

std::string GetAccountProviderIcon(int64_t account);  // the path of its picture

}  // namespace ui
