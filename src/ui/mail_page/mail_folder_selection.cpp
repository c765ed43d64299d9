/*
 * Keeps one folder of the tree selected and moves the keyboard focus through it. SelectMailbox and
 * SelectFirstFolder choose a node, SelectNode opens the folders above it and selects its row, and
 * OnNodeSelected, which InsertNode ties to the row's select event, copies the mailbox to current_
 * and tells the controller. FindHeir picks the successor before a selected folder is taken out.
 */
#include "platform/base/log.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_folder_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"

namespace ui {
namespace {

bool IsSelectable(const MailFolderNode* node) {
  return node && node->mailbox().Selectable && !node->IsAccountRow();
}

}  // namespace

void MailFolderTreeView::OnNodeSelected(const MailFolderNode* node) {
  if (!IsSelectable(node)) return;
  current_ = node->mailbox();
  controller_->NotifyMailboxSelected(node->GetItem());
}

void MailFolderTreeView::SelectNode(MailFolderNode* node) {
  if (!node) return;
  for (MailFolderNode* above = node->GetParentFolder(); above; above = above->GetParentFolder()) {
    above->SetExpanded(true);
  }
  SelectItem(node->GetIndex());
}

void MailFolderTreeView::SelectMailbox(int64_t account, const std::string& mailbox) {
  // An empty id is the key of the account's own row, so it is not looked up.
  MailFolderNode* const node = mailbox.empty() ? nullptr : FindNode(account, mailbox);
  IsSelectable(node) ? SelectNode(node) : SelectFirstFolder(account);
}

void MailFolderTreeView::SelectFirstFolder(int64_t account) {
  for (MailFolderNode* top : GetAccountNodes()) {
    // With 0 the first account that has a selectable folder at its top level wins; deeper folders
    // are not tried.
    if (account != 0 && top->GetAccountId() != account) continue;
    for (int i = 0; i < top->GetChildNodeCount(); ++i) {
      if (IsSelectable(top->GetChild(i))) return SelectNode(top->GetChild(i));
    }
  }
  if (account != 0) LOG(WARNING) << "DoSelectNode: select node failed.";
}

// The next one beside it, else the one before, else the same around the folder that it is in.
MailFolderNode* MailFolderTreeView::FindHeir(const MailFolderNode* node, const std::set<std::string>& gone) const {
  const auto stays = [&](const MailFolderNode* other) {
    return IsSelectable(other) && !gone.contains(other->mailbox().Id);
  };
  // Of the siblings A, B, C, D with B and C gone, B's heir is D; were D gone too, A. What lies
  // below node is not tried, so RemoveNode can do without a set. An account row does not pass
  // stays(), so the climb ends there with null.
  for (; node && !node->IsAccountRow(); node = node->GetParentFolder()) {
    const MailFolderNode* const parent = node->GetParentFolder();
    const int index = parent->GetChildNodeIndex(node);
    for (int i = index + 1; i < parent->GetChildNodeCount(); ++i) {
      if (stays(parent->GetChild(i))) return parent->GetChild(i);
    }
    for (int i = index - 1; i >= 0; --i) {
      if (stays(parent->GetChild(i))) return parent->GetChild(i);
    }
    if (stays(parent)) return const_cast<MailFolderNode*>(parent);
  }
  return nullptr;
}

// Keys. A folder opens when the user says so, not on the way to another one.

void MailFolderTreeView::HandleMessage(const EventArgs& args) {
  constexpr int kMoves[] = {platform::kKeyUp, platform::kKeyDown, platform::kKeyHome, platform::kKeyEnd};
  if (args.type == kEventKeyDown && std::ranges::count(kMoves, args.key) > 0) return MoveFocus(args.key);
  const bool is_tab = args.type == kEventKeyDown && args.key == platform::kKeyTab;
  if (is_tab && !(args.key_state & (kHeldShift | kHeldCtrl)) && list_ && list_->IsVisible()) {
    return list_->SetFocusByKey();  // past the buttons above it
  }
  TreeView::HandleMessage(args);
}

void MailFolderTreeView::MoveFocus(int key) {
  const auto* const focused = dynamic_cast<TreeNode*>(GetWindow()->GetFocusControl());
  const int current = focused ? focused->GetIndex() : GetCurSel();
  // The row for adding an account is the last one: with it at 12, End searches back from 11 and a
  // hit beyond 11 is dropped.
  const int last = add_row_->GetIndex() - 1;
  int next = key == platform::kKeyHome  ? FindSelectable(*this, 0, true)
             : key == platform::kKeyEnd ? FindSelectable(*this, last, false)
             : key == platform::kKeyUp  ? FindSelectable(*this, current - 1, false)
                                        : FindSelectable(*this, current + 1, true);
  if (next < 0 || next > last) return;
  Control* const row = GetItemAt(next);
  row->SetFocus();
  EnsureVisible(row->GetPos());
}

}  // namespace ui
