/*
 * Shows one row of the folder tree and handles its mouse, keys, drops and renaming in place.
 * DoInit finds the controls and attaches the events, so it must run before SetMode, which fills
 * the row with an account or a folder. From then on UpdateLooks derives the looks from the
 * selection, the rows below and the item, and ends in ShowCount and ShowWhenNeeded, which the
 * unread count also uses. Folding goes through SetExpanded, which moves the selection to the
 * folding row and keeps a weak reference to give it back.
 */
#include "ui/mail_page/mail_folder_node.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/account_config_util.h"
#include "model/lookup/mail_provider_icons.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/mail_domains.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/reverify_util.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

// The count stands right behind the name. When there is no room for both, the name is cut.
class NameLayout final : public Layout {
 public:
  Size ArrangeChild(const std::vector<Control*>& items, const Rect& rect) override {
    // The box in the XML must hold the name first and the count second; their order is all that
    // tells them apart.
    Control *const name = items[0], *const count = items[1];
    const Size room{rect.width(), rect.height()};
    const int count_width = count->IsVisible() ? count->EstimateSize(room).width : 0;
    // In a room of 100 with a count of 20, a name of 30 ends at 30 and the count follows up to 50;
    // a name of 95 is cut at 80. The inner max keeps the upper bound of the clamp from falling
    // below 0 when the count alone is too wide.
    const int end = rect.left + std::clamp(name->EstimateSize(room).width, 0, std::max(room.width - count_width, 0));
    name->SetPos({rect.left, rect.top, end, rect.bottom});
    if (count->IsVisible()) count->SetPos({end, rect.top, end + count_width, rect.bottom});
    return room;
  }
};

}  // namespace

void MailFolderNode::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/mail_folder/mail_folder.xml");
  content_ = static_cast<HBox*>(FindSubControl("mail_box"));
  arrow_ = static_cast<CheckBox*>(FindSubControl("folder_status_front"));
  filler_ = FindSubControl("control_filler_front");
  icon_ = FindSubControl("folder_icon");
  name_ = static_cast<Label*>(FindSubControl("mail_folder_name"));
  count_box_ = FindSubControl("box_unread_num");
  count_ = static_cast<Label*>(FindSubControl("mailnum"));
  invalid_icon_ = FindSubControl("icon_account_invalid");
  edit_ = static_cast<RichEdit*>(FindSubControl("folder_name_edit"));
  static_cast<Box*>(FindSubControl("box_folder_name"))->ReSetLayout(std::make_unique<NameLayout>());

  for (const EventType type : {kEventSelect, kEventUnSelect}) {
    arrow_->AttachEvent(type, [this](const EventArgs& args) {
      SetExpanded(args.type == kEventSelect);
      return false;  // it is no selection of this row
    });
    AttachEvent(type, [this](const EventArgs& args) {
      // Selecting the row means that its new mail has been noticed. Losing the selection leaves
      // the highlight alone.
      if (args.type == kEventSelect) SetCountHighlight(false);
      UpdateLooks();
      return true;
    });
  }
  invalid_icon_->AttachClick([this](const EventArgs&) {
    ShowVerifyFailedMsgBox(GetAccountId());
    return false;
  });
  AttachEvent(kEventMouseHover, [this](const EventArgs&) {
    // The width of 9999 stands for unlimited room, so the estimate is what the name would like to
    // have. If it wants 140 and has 80, it is cut and the tooltip shows it whole.
    const bool is_cut = name_->EstimateSize({9999, name_->GetHeight()}).width > name_->GetWidth();
    // Account rows keep the tooltip with the email that SetMode gave them.
    if (!IsAccountRow()) SetToolTipText(is_cut ? GetDisplayText() : "");
    return true;
  });
  // Return hides the edit, which can cost it the focus and raise the second event.
  // FinishRenameAccount then finds no renaming under way and does nothing.
  for (const EventType type : {kEventReturn, kEventKillFocus}) {
    edit_->AttachEvent(type, [this](const EventArgs&) { return FinishRenameAccount(); });
  }
}

// Its item.

void MailFolderNode::SetMode(const MailFolderObject& item) {
  // Stored first, because IsAccountRow, GetAccountId and GetDisplayText below read it.
  item_ = item;
  SetClass(IsAccountRow() ? "account_node" : "folder_node");
  // Only accounts are renamed in place, and there may be hundreds of folders.
  if (!IsAccountRow() && edit_) Remove(std::exchange(edit_, nullptr));
  // A folder at depth 1 is indented by 6, at depth 2 by 22, at depth 3 by 38. The depth is that of
  // this moment, so the row must already have its place in the tree.
  const int indent = IsAccountRow() ? 8 : 6 + 16 * (GetDepth() - 1);
  content_->GetLayout()->SetPadding(indent, 0, 10, 0);
  for (size_t i = 0; i < item.icons.size(); ++i) {
    // An empty entry leaves the image of that state as it was.
    if (!item.icons[i].empty()) icon_->SetStateImage(static_cast<ControlState>(i), item.icons[i]);
  }
  name_->SetText(GetDisplayText());
  if (const auto account = cache::GetAccountMeta(GetAccountId()); account && IsAccountRow()) {
    SetToolTipText(account->email);
  }
  UpdateLooks();
}

std::string MailFolderNode::GetDisplayText() const {
  // A text_id wins over the name, so a new DisplayName does not show on a folder that has our own
  // text.
  return item_.text_id.empty() ? item_.mailbox.DisplayName : GetStringById(item_.text_id);
}

void MailFolderNode::UpdateFolder(const std::string& mailbox, const std::string& parent, const std::string& name) {
  item_.mailbox.Id = mailbox;
  item_.mailbox.Parent = parent;
  // Looked up under the new id, so the cache must know the folder by it before this is called.
  // UpdateLooks then shows or hides the flag of a local folder.
  item_.mailbox.SyncState = cache::GetMailboxById(GetAccountId(), mailbox).SyncState;
  SetFolderName(name);
  UpdateLooks();
}

void MailFolderNode::SetFolderName(const std::string& name) {
  item_.mailbox.DisplayName = name;
  name_->SetText(GetDisplayText());
}

// Its looks.

void MailFolderNode::UpdateLooks() {
  const bool selected = IsSelected(), has_children = GetChildNodeCount() > 0;
  // Either the arrow or the filler is visible, so that names at one depth start at the same place
  // with and without rows below.
  arrow_->SetVisible(has_children);
  arrow_->Selected(IsExpand());
  filler_->SetVisible(!has_children);
  FindSubControl("local_mailbox_flag")->SetVisible(!IsAccountRow() && mailbox().SyncState == entity::kNotOnServer);
  icon_->SetState(selected ? kStatePushed : kStateNormal);
  // An account without folders has not told us of them yet.
  name_->SetState(selected ? kStatePushed : IsAccountRow() && !has_children ? kStateDisabled : kStateNormal);
  if (IsAccountRow()) name_->SetStateTextColor(kStateNormal, "summary");
  name_->SetFont(IsAccountRow() ? (selected ? 1 : 0) : (selected ? 3 : 2));
  ShowCount();
  ShowWhenNeeded();
}

void MailFolderNode::SetUnreadCount(int64_t count) {
  // A smaller count means that mail was read or went away, which ends the highlight: 5 to 3 clears
  // it, 3 to 4 keeps it. The comparison needs the old count, so it comes before the assignment.
  if (count < unread_) highlighted_ = false;
  unread_ = std::max<int64_t>(count, 0);
  ShowCount();
  ShowWhenNeeded();
}

void MailFolderNode::ShowCount() {
  constexpr int kOwnTypes[] = {entity::kDrafts, entity::kOutbox, entity::kSent, entity::kStarred};
  // In these types the count is not of mail that came in, so it does not get the state that stands
  // out.
  const bool is_news = IsAccountRow() || std::ranges::count(kOwnTypes, mailbox().Type) == 0;
  count_->SetText(unread_ > 0 ? "(" + std::to_string(unread_) + ")" : "");
  count_->SetState(is_news ? kStateHot : kStateNormal);
  const bool bold = highlighted_ || IsSelected();
  // The fonts are those of the name in UpdateLooks, but a highlighted count is bold also while the
  // name is not.
  count_->SetFont(IsAccountRow() ? (bold ? 1 : 0) : (bold ? 3 : 2));
  // An account that is invalid shows its icon in place of the count. The number is kept, and
  // returns when the account is valid again.
  count_box_->SetVisible(unread_ > 0 && !invalid_);
}

// The outbox shows only while there is something in it, or the user looks at it.
void MailFolderNode::ShowWhenNeeded() {
  if (!IsAccountRow() && mailbox().Type == entity::kOutbox) SetVisible(unread_ > 0 || IsSelected());
}

void MailFolderNode::SetCountHighlight(bool on) {
  // An open account leaves the highlight to its folders, and a selected folder is being looked at
  // already. Switching off is never refused.
  if (on && (IsAccountRow() ? IsExpand() : IsSelected())) return;
  // Without unread mail there is nothing to highlight, so SetUnreadCount has to come before this
  // call.
  highlighted_ = on && unread_ > 0;
  ShowCount();
}

void MailFolderNode::SetAccountInvalid(bool invalid) {
  invalid_ = invalid;
  invalid_icon_->SetVisible(invalid);
  ShowCount();
}

void MailFolderNode::SetSelectedBackground(bool on) {
  // A selected row has its own background, which neither a menu nor a drag may replace.
  if (!IsSelected()) SetBkImage(on ? "file='../public/item/sk_fold.svg' corner='8,8,8,8'" : "");
}

void MailFolderNode::SetDropMark(DropMark mark) {
  FindSubControl("up_line")->SetVisible(mark == kMarkAbove);
  FindSubControl("down_line")->SetVisible(mark == kMarkBelow);
}

// Rows below it.

MailFolderNode* MailFolderNode::GetParentFolder() const {
  return dynamic_cast<MailFolderNode*>(GetParentNode());
}

MailFolderNode* MailFolderNode::FindSelectedDescendant() const {
  // Goes depth first and does not look at this row itself.
  for (int i = 0; i < GetChildNodeCount(); ++i) {
    MailFolderNode* const child = GetChild(i);
    if (child->IsSelected()) return child;
    if (MailFolderNode* found = child->FindSelectedDescendant()) return found;
  }
  return nullptr;
}

void MailFolderNode::SelectQuietly() {
  // No select event is counted on here, so the two calls below do by hand what the handler in
  // DoInit does on a selection.
  if (GetOwner()) GetOwner()->SelectItem(GetIndex(), false, false);
  SetCountHighlight(false);
  UpdateLooks();
}

void MailFolderNode::SetExpanded(bool expanded) {
  // Also ends the circle with the arrow: UpdateLooks sets it, and an event from that comes back
  // here with the state already reached.
  if (IsExpand() == expanded) return;
  // Found before folding. If B in A is selected and A folds, A is selected and remembers B. If the
  // account folds next, it remembers A, and opening both again leads back to B.
  MailFolderNode* const selected = expanded ? nullptr : FindSelectedDescendant();
  SetExpand(expanded);
  if (selected) {
    SelectQuietly();
    hidden_selection_ = selected;
  } else if (MailFolderNode* hidden = hidden_selection_.get(); hidden && expanded && IsSelected()) {
    hidden->SelectQuietly();
  }
  if (expanded) hidden_selection_ = {};
  UpdateLooks();
}

void MailFolderNode::ExpandOnDragHover() {
  if (GetChildNodeCount() > 0) SetExpanded(true);
}

// Input.

bool MailFolderNode::Activate() {
  // While the name is being edited, the row must not unfold or be selected beneath the edit.
  if (!IsActivatable() || IsRenaming()) return false;
  // Accounts, and folders that cannot hold a selection, fold or unfold instead.
  if (!IsAccountRow() && mailbox().Selectable) return TreeNode::Activate();
  ToggleExpand();
  return true;
}

void MailFolderNode::HandleMessage(const EventArgs& args) {
  // Other events get 0 here, so that their key field is not taken for a pressed key.
  const int key = args.type == kEventKeyDown ? args.key : 0;
  if (args.type == kEventContextMenu) {
    OnContextMenu();
  } else if (key == platform::kKeyReturn || key == platform::kKeySpace) {
    if (!args.lparam) Activate();
  } else if (key == platform::kKeyRight || key == platform::kKeyLeft) {
    // Right opens and left closes. Both keys end here even when there is nothing below the row.
    if (GetChildNodeCount() > 0) SetExpanded(key == platform::kKeyRight);
  } else {
    TreeNode::HandleMessage(args);
  }
}

bool MailFolderNode::DragEnter(const platform::DragEvent& event) {
  // The answer is kept, as DragOver repeats it and Drop depends on it.
  drop_accepted_ = !IsAccountRow() && CanDropMailFiles(mailbox(), event);
  SetSelectedBackground(drop_accepted_);
  return drop_accepted_;
}

bool MailFolderNode::DragLeave() {
  SetSelectedBackground(false);
  return std::exchange(drop_accepted_, false);
}

bool MailFolderNode::Drop(const platform::DragEvent& event) {
  // DragLeave takes the mark away and tells whether the drag had been accepted; if not, the files
  // are not touched.
  return DragLeave() && DropMailFiles(mailbox(), event);
}

// The name of an account.

bool MailFolderNode::IsRenaming() const {
  return edit_ && edit_->IsVisible();
}

void MailFolderNode::StartRenameAccount() {
  // The edit exists on account rows only, since SetMode removes it from folders, so this must not
  // be called for a folder.
  edit_->SetText(GetDisplayText());
  edit_->SetVisible(true);
  edit_->SetFocus();
  edit_->SetSelAll();
}

bool MailFolderNode::FinishRenameAccount() {
  const auto account = cache::GetAccountMeta(GetAccountId());
  if (!IsRenaming() || !account) return true;
  std::string name(Trim(edit_->GetText()));
  // An emptied name falls back to the email, so an account is not left nameless.
  if (name.empty()) name = account->email;
  edit_->SetVisible(false);
  storage::AccountConfigUtil::UpdateAccountName(
      GetAccountId(), name, {.mark_cloud = true, .notify = true}, [window = GetWindow()->GetHandle()](bool stored) {
        if (!stored) ShowToast(window, ToastWindow::kIconError, "STRID_ACCOUNT_NAME_NOT_STORED");
      });
  // The row takes the name at once and does not wait for the callback, which reports a failure by
  // a toast.
  SetFolderName(name);
  return true;
}

// The last row.

void MailFolderBtnNode::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/mail_folder/mail_folder_btn.xml");
}

std::string GetAccountProviderIcon(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return qx::GetMailProviderIcon("");
  // The icon of the account type comes first. Without one, the domain behind the last @ decides;
  // with no @ in the text, npos + 1 is 0 and the whole text is used.
  const std::string_view icon = entity::TraitsOf(info->meta.type).icon;
  if (!icon.empty()) return qx::GetMailProviderIcon(icon);
  const std::string& address = info->meta.email;
  return qx::GetMailProviderIcon(std::string_view(address).substr(address.rfind('@') + 1));
}

}  // namespace ui
