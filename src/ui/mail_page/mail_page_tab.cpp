/*
 * Passes what is asked of the mail page on to its parts: the folder tree, the list with its
 * controller, the tool bar, the search and the reading view. Keys and closing go through these
 * parts in a fixed order with the search first, and the first part that takes a request ends it.
 * The reading view may not exist yet, since it can be made as late as when the pointer reaches the
 * list; code that uses it has to check for that.
 */
#include <algorithm>

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_page.h"
#include "ui/mail_page/mail_page_search.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_write_window/compose.h"

namespace ui {

void MailPage::OnEnter() {
  UpdateReadPane();
}

void MailPage::OnLeave() {
  ClosePopups();
}

void MailPage::TakeFocus() {
  list_->SetFocus();
}

// The tree.

int64_t MailPage::GetCurrentAccountId() const {
  return tree_->GetCurrentAccountId();
}

entity::Mailbox MailPage::GetCurrentMailbox() const {
  return tree_->GetCurrentMailbox();
}

void MailPage::SelectMailbox(int64_t account, const std::string& mailbox, int64_t mail) {
  tree_->SelectMailbox(account, mailbox);
  // 0 stands for no particular mail: just the folder is selected then. Otherwise the controller is
  // told which mail to select once it is listed.
  if (mail != 0) controller_->SelectWhenListed({account, mail});
}

// One after the other is shown; the last one stays.
void MailPage::SelectMailboxes(const entity::Mailboxes& mailboxes) {
  // Selecting the last one directly has the same result as going through them all. An empty list
  // leaves the selection alone.
  if (!mailboxes.empty()) tree_->SelectMailbox(mailboxes.back().account_id, mailboxes.back().Id);
}

entity::Mailboxes MailPage::GetTreeMailboxes() const {
  return tree_->GetMailboxes();
}

std::string MailPage::GetTreeState() const {
  return tree_->BuildStateJson();
}

// The list.

MailTabPage::ListState MailPage::GetListState() const {
  // Both ends can be true at once: with a scroll range of 0 the position 0 is the top and the end.
  const int at = list_->GetScrollPos().height;
  return {.rect = list_->GetPos(),
          .count = controller_->GetModel()->GetCount(),
          .at_top = at <= 0,
          .at_end = at >= list_->GetScrollRange().height};
}

void MailPage::LoadingTop() {
  controller_->LoadingTop();
}

void MailPage::LoadingMore() {
  controller_->LoadingMore(true);
}

void MailPage::RefreshCurrentMailbox() {
  RefreshMailbox(GetCurrentMailbox());
}

void MailPage::RefreshMailbox(const entity::Mailbox& mailbox) {
  controller_->SyncMailbox(mailbox);
}

void MailPage::OnMailsListed(int64_t account, const std::string& mailbox, const std::vector<int64_t>& mails) {
  const cache::MailListCache* const listed = cache::GetMailListCache(account);
  entity::MailMetas metas;
  for (const int64_t id : mails) {
    // Ids that the account's list cache does not know are dropped, and all of them if there is no
    // such cache. The controller is still called, then with fewer mails or none.
    if (const entity::MailMetaPtr mail = listed ? listed->GetMail(id) : nullptr) metas.push_back(mail);
  }
  controller_->OnNewMails(account, metas);
}

void MailPage::ShowNewMailTips(const entity::MailMetas& mails) {
  const MailListKey& key = controller_->GetListKey();
  // New mails are announced just above a plain folder list. A search or a filter shows a selection
  // of mails to which they may not belong.
  if (key.mode == MailListKey::kMailbox && key.filter == MailListKey::kAll) controller_->AddNewMailTips(mails);
}

void MailPage::SetConversationMode(bool) {
  controller_->ReloadForConversationMode();
}

void MailPage::ReloadList() {
  controller_->ReloadList();
}

void MailPage::Clear() {
  tool_bar_->Forget();
  ShowSelectBox(false);
  controller_->ClearList();
  UpdateReadPane();
}

// Keys.

void MailPage::WriteMail() {
  const int64_t account = GetCurrentAccountId();
  // The qualifier is needed: inside the class the plain name finds this method, not the function
  // that takes an account. Without a valid account nothing is opened.
  if (account > 0) ui::WriteMail(account);
}

entity::MailMetaPtr MailPage::GetAnsweredMail() {
  list_->EndMove();
  return GetSelection().answered();
}

// Who is among the folders does not mean a mail, nor who has come to a button above the list by the keys.
void MailPage::DeleteSelectedMails() {
  // Climbs from the focused control through its parents until it meets the tree or the list, or
  // runs out of parents. The kind of focus is noted before, as the climb loses the control it
  // began with.
  const Control* focused = GetWindow()->GetFocusControl();
  const bool is_button = focused && focused->GetFocusRing() == FocusRing::kButton;
  while (focused && focused != tree_ && focused != list_) focused = focused->GetParent();
  // Inside the list the key deletes, inside the tree it does not. With the focus elsewhere or
  // nowhere, it deletes unless the focus was on a button.
  if (focused ? focused == list_ : !is_button) tool_bar_->DeleteByKey();
}

void MailPage::MarkAllRead() {
  controller_->MarkAllRead();
}

void MailPage::Undo() {
  UndoByKey(GetWindow()->GetHandle());
}

bool MailPage::IsSearchFocused() const {
  return search_->IsFocused();
}

void MailPage::FocusSearch() {
  if (!search_->IsEnabled()) return;
  // The box belongs to the folder column, so a collapsed column is opened before the box gets the
  // focus.
  if (!columns_->IsExpanded()) columns_->ExpandFolderColumn();
  search_->SetFocus();
}

bool MailPage::HandleKey(const platform::KeyEvent& event) {
  // Comes first, so that a blank in the search box ends a word there and does not turn a page.
  if (searching_->OnKey(event)) return true;
  // From the list the text is near: Space turns its pages, Tab leads there, past the buttons above it.
  const auto [ctrl, shift, alt] = event.modifiers;
  // The list itself must have the focus, and a valid selection and a reading view must exist;
  // otherwise both keys keep their usual meaning.
  const bool reads = read_view_ && GetSelection().IsValid() && GetWindow()->GetFocusControl() == list_;
  if (!reads || ctrl || alt) return false;
  // Shift turns the page back. Shift with Tab is not taken, so the focus can still move backwards.
  if (event.key == platform::kKeySpace) read_view_->TurnPage(!shift);
  if (event.key == platform::kKeyTab && !shift) read_view_->EnterText();
  return event.key == platform::kKeySpace || (event.key == platform::kKeyTab && !shift);
}

bool MailPage::ClosePopups() {
  // One call closes one thing, and true means that something was closed: the proposals, else the
  // find bar, else the search with its text. With proposals open above a typed word, the first
  // call hides them and the next one empties the box.
  if (searching_->CloseProposals() || (read_view_ && read_view_->CloseFindBar())) return true;
  if (search_->GetTextLength() == 0) return false;
  searching_->Leave();
  return true;
}

void MailPage::KeepFiles(const std::vector<std::string>& paths, bool as_attachments) {
  // Each call stays a group of its own, because the flag holds for its paths together.
  kept_files_.push_back({paths, as_attachments});
}

// Lines of text do not become as long as a large screen is wide.
void MailPage::SetMaximizedLayout(bool maximized) {
  if (read_view_) read_view_->GetController()->NotifyFullScreen(maximized);
}

void MailPage::OnPointerAt(Point position, bool) {
  columns_->CheckPinHover(position);
  // Made ahead of the click, so that the click need not wait for it; later moves of the pointer
  // find it there.
  if (!read_view_ && list_->GetPos().Contains(position)) MakeReadView();  // a click will follow
}

}  // namespace ui
