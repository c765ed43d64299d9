/*
 * Edits, account by account, whether new mail is announced and for which folders. InitWindow
 * connects the controls, then LoadAccounts adds the account rows and reads the stored settings
 * into two equal maps: one stays as the state at opening, the other takes the edits. Selecting an
 * account leads to ShowAccount, which first takes over the ticks of the rows on screen and then
 * builds rows for the new account. Save collects the last rows in the same way and stores just
 * what differs between the two maps.
 */
#include "ui/remind/mailbox_remind_window.h"

#include <algorithm>
#include <limits>

#include "engine/folders/mailbox_util.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_types.h"
#include "model/settings/services.h"
#include "ui/base/main_window_base.h"
#include "ui/remind/remind_items.h"

namespace ui {
namespace {

// The folder itself, then what it lies in. Parents come from a server, and may run in a circle.
entity::Mailboxes GetAncestry(const entity::Mailbox& mailbox) {
  entity::Mailboxes line{mailbox};
  while (!line.back().IsTopLevel()) {
    entity::Mailbox parent = cache::GetMailboxById(mailbox.account_id, line.back().Parent);
    // An empty id means that the parent is not cached; the line then ends at the last folder
    // known. If A lies in B and B in A, the line is A, B: the next parent is A again, which is
    // already in it.
    if (parent.Id.empty() || std::ranges::count(line, parent.Id, &entity::Mailbox::Id) > 0) break;
    line.push_back(std::move(parent));
  }
  return line;
}

// Counts the folders above, without the folder itself. "[Gmail]" adds no level: a folder in "Work"
// in "[Gmail]" has depth 1.
int GetDepth(const entity::Mailbox& mailbox) {
  const entity::Mailboxes line = GetAncestry(mailbox);
  return static_cast<int>(std::count_if(line.begin() + 1, line.end(),
                                        [](const entity::Mailbox& above) { return above.DisplayName != "[Gmail]"; }));
}

// The folders that servers have: system folders first, the others by name, each followed by those in it.
entity::Mailboxes ListCachedMailboxes() {
  using Place = std::vector<std::tuple<int, std::string, std::string>>;
  // The key sorts by account, then by the path from the top folder down. A path is less than any
  // longer one that begins with it, so a folder comes directly before those in it. The id in each
  // step keeps folders of the same name apart.
  std::map<std::pair<int64_t, Place>, entity::Mailbox> sorted;
  for (const int64_t account : cache::GetAccountIds()) {
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(account)) {
      if (mailbox.Type < 0 || mailbox.SyncState == entity::kHidden) continue;
      Place place;
      for (const entity::Mailbox& step : GetAncestry(mailbox)) {
        // Types without a position get the largest number, and so come after the system folders
        // and are ordered by name. Each step goes in at the front, since the ancestry starts at
        // the folder and the key has to start at the top.
        const int position = qx::GetMailboxTypePosition(step.Type);
        place.emplace(place.begin(), position < 0 ? std::numeric_limits<int>::max() : position, step.DisplayName,
                      step.Id);
      }
      sorted.emplace(std::pair(account, std::move(place)), mailbox);
    }
  }
  entity::Mailboxes mailboxes;
  for (auto& [place, mailbox] : sorted) mailboxes.push_back(std::move(mailbox));
  return mailboxes;
}

}  // namespace

MailboxRemindWindow::MailboxRemindWindow(entity::Mailboxes tree, int64_t selected_account)
    : DialogWindow(kName, "mailbox_remind_window", "mailbox_remind_window.xml"),
      tree_(tree.empty() ? ListCachedMailboxes() : std::move(tree)),
      selected_account_(selected_account) {}

void MailboxRemindWindow::InitWindow() {
  account_list_ = FindControl<ListBox>("account_list");
  mailbox_list_ = FindControl<ListBox>("mailbox_list");
  open_remind_ = FindControl<CheckBox>("open_remind");
  account_list_->AttachSelect([this](const EventArgs&) {
    // Without a selected account row the folders on screen stay.
    const auto* const row = dynamic_cast<AccountRemindItem*>(account_list_->GetItemAt(account_list_->GetCurSel()));
    if (row) ShowAccount(row->GetAccountId());
    return true;
  });
  for (const EventType type : {kEventSelect, kEventUnSelect}) {
    open_remind_->AttachEvent(type, [this](const EventArgs& args) {
      EnableFolders(args.type == kEventSelect);
      return true;
    });
  }
  // The Tab key can move the focus to a row that is scrolled out of view; the list follows it.
  // Focus on the list itself scrolls nothing.
  mailbox_list_->AttachBubbledEvent(kEventSetFocus, [this](const EventArgs& args) {
    if (args.sender != mailbox_list_) mailbox_list_->EnsureVisible(args.sender->GetPos());
    return true;
  });
  LoadAccounts();
}

// Adds a row for each account at its first folder in the tree. Later folders of that account are
// skipped because choices_ already contains it, as are accounts that the cache does not return.
void MailboxRemindWindow::LoadAccounts() {
  int selected_row = 0;
  for (const entity::Mailbox& node : tree_) {
    const int64_t id = node.account_id;
    const cache::AccountInfoPtr account = choices_.contains(id) ? nullptr : cache::GetAccount(id);
    if (!account) continue;
    if (id == selected_account_) selected_row = account_list_->GetCount();
    auto* const row = new AccountRemindItem;
    account_list_->Add(row);
    row->SetAccount(id, account->meta.email);
    Choices& choices = choices_[id];
    choices.on = account->config.RemindNewMails;
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(id)) {
      choices.folders[mailbox.Id] = cache::CanRemind(mailbox) && mailbox.IsRemindOn();
    }
  }
  // Taken before the user can change anything; Save compares with it.
  shown_ = choices_;
  account_list_->SetVisible(choices_.size() > 1);
  FindControl("splitline")->SetVisible(choices_.size() > 1);
  open_remind_->SetEnabled(!choices_.empty());
  account_list_->SelectItem(selected_row);
}

void MailboxRemindWindow::ShowAccount(int64_t account) {
  // Has to come before current_account_ changes and the rows go, or the old ticks would be stored
  // under the new account or be lost.
  KeepChoices();
  current_account_ = account;
  Choices& choices = choices_[account];
  const WindowPaintLock lock(this);
  mailbox_list_->RemoveAll();
  mailbox_list_->SetScrollPosY(0);
  open_remind_->Selected(choices.on);
  // Called directly, so that the mask fits the account even if setting the check box raises no
  // event.
  EnableFolders(choices.on);
  for (const entity::Mailbox& node : tree_) {
    if (node.account_id != account) continue;
    const entity::Mailbox mailbox = cache::GetMailboxById(account, node.Id);
    // The tree dates from the opening of the window; a folder that has left the cache since gets
    // no row.
    if (mailbox.Id.empty()) continue;
    auto* const row = new MailboxRemindItem;
    mailbox_list_->Add(row);
    row->SetMailbox(mailbox, choices.folders[mailbox.Id]);
    row->SetIndent(GetDepth(mailbox));
  }
}

// The ticks stay as they are. What the pointer cannot reach, the Tab key does not either.
void MailboxRemindWindow::EnableFolders(bool on) {
  mailbox_list_->SetMouseEnabled(on);
  mailbox_list_->SetMouseChildEnabled(on);
  FindControl("fade_mask")->SetVisible(!on);
}

// Copies the controls into choices_. Before the first account is shown current_account_ is 0 and
// there is nothing to copy.
void MailboxRemindWindow::KeepChoices() {
  if (current_account_ <= 0) return;
  Choices& choices = choices_[current_account_];
  choices.on = open_remind_->IsSelected();
  for (int i = 0; i < mailbox_list_->GetCount(); ++i) {
    const entity::Mailbox mailbox = static_cast<MailboxRemindItem*>(mailbox_list_->GetItemAt(i))->GetMailbox();
    choices.folders[mailbox.Id] = mailbox.IsRemindOn();
  }
}

// Another computer may have changed the rest since the window opened.
void MailboxRemindWindow::Save() {
  KeepChoices();
  for (auto& [account, choices] : choices_) {
    Choices& shown = shown_[account];
    // Drops folders whose tick is as it was. With Inbox on and Work off at the start, and Work
    // ticked now, only Work remains. A folder missing from the first state counts as off.
    std::erase_if(choices.folders, [&](const auto& folder) { return shown.folders[folder.first] == folder.second; });
    // No value means that the switch of the account was not touched, so the stored one is left
    // alone.
    const std::optional<bool> on = choices.on == shown.on ? std::nullopt : std::optional(choices.on);
    if (!on && choices.folders.empty()) continue;
    storage::MailboxUtil::SetRemind(account, on, choices.folders);
    if (cache::AccountCloudCache* cloud = cache::GetAccountCloudCache(account)) {
      cloud->MarkChanged(cache::AccountCloudCache::kNoticeFolders);
    }
  }
  qx::GetServices().cloud->SyncSettings();
}

void MailboxRemindWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") Save();
  if (name == "btn_ok" || name == "btn_cancel") Close(1);
}

// An open window is brought forward instead of a second one. Without a mail page the empty tree
// makes the constructor list the cached folders, and account 0 matches none, so the first row is
// selected.
void ShowMailboxRemindWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(MailboxRemindWindow::kName)) return;
  const MailTabPage* const page = GetMainWindow() ? GetMainWindow()->GetMailPage() : nullptr;
  auto* const window = page ? new MailboxRemindWindow(page->GetTreeMailboxes(), page->GetCurrentAccountId())
                            : new MailboxRemindWindow({}, 0);
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
