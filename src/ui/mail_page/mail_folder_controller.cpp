/*
 * Fills the folder tree from the cache and the stored state, then keeps it in step with
 * notifications. Start subscribes and calls LoadAccounts, which adds a node for each account,
 * shows its folders and restores the selection; logins and background work are posted to run
 * later. ShowFolders is the shared path for the first fill and for later changes. Two pieces of
 * state steer it: saved_order_, read from the stored JSON, gives the folder order, and
 * new_account_ names the account whose first folder is to be selected when folders arrive.
 */
#include "ui/mail_page/mail_folder_controller.h"

#include <algorithm>
#include <charconv>

#include "engine/accounts/log_in.h"
#include "engine/care/mail_backup_manager.h"
#include "engine/cloud/qun_flows.h"
#include "engine/folders/folder_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/rules/automator_cache.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_types.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "ui/folders/move_to_menu.h"
#include "ui/login_window/reverify_util.h"
#include "ui/mail_page/folder_tree_state.h"
#include "ui/mail_page/mail_folder_tree_view.h"

namespace ui {
namespace {

constexpr int kPriority = 2;

// Returns the normal icon, an empty second entry and the pressed icon. Sent mail, for example,
// gives mail_folder/accountlist_send.svg and mail_folder/accountlist_send_pressed.svg; a type that
// isn't in the table falls back to "file".
std::vector<std::string> GetIcons(int type) {
  constexpr std::pair<int, const char*> kIcons[] = {{entity::kInbox, "inbox"},
                                                    {entity::kDrafts, "draft"},
                                                    {entity::kStarred, "flag"},
                                                    {entity::kSent, "send"},
                                                    {entity::kSpam, "spam"},
                                                    {entity::kDeletedItems, "delete"},
                                                    {entity::kAdvertisements, "advertising"},
                                                    {entity::kSubscriptions, "subscribe"},
                                                    {entity::kOutbox, "outbox"}};
  const auto* const found = std::ranges::find(kIcons, type, [](const auto& icon) { return icon.first; });
  const std::string path =
      std::string("mail_folder/accountlist_") + (found == std::end(kIcons) ? "file" : found->second);
  return {path + ".svg", "", path + "_pressed.svg"};
}

bool HasInbox(const entity::Mailboxes& mailboxes) {
  return std::ranges::count(mailboxes, entity::kInbox, &entity::Mailbox::Type) > 0;
}

// An account that the cache doesn't know counts as not imported, which is what AddAccount relies
// on when new_account_ is 0.
bool IsImported(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  return info && info->config.MigrationContext;
}

}  // namespace

MailFolderController::MailFolderController(MailFolderTreeView* tree, std::shared_ptr<MailFolderModel> model)
    : Controller(tree, std::move(model)) {}

void MailFolderController::Start() {
  // The handlers are set before the accounts are loaded, so a change that arrives from then on
  // reaches the tree. ShowFolders ignores accounts that have no node yet.
  folder_events_.OnMailboxesChanged = [this](int64_t account, const auto&, const auto&) { ShowFolders(account); };
  mail_events_.OnNewMails = [this](const entity::Mailbox& mailbox, const auto&) { view_->HighlightCounts(mailbox); };
  mail_events_.OnUnreadCountChanged = [this](const entity::Mailbox& mailbox, int count) {
    view_->SetUnreadCount(mailbox, count);
  };
  LoadAccounts();
}

void MailFolderController::LoadAccounts() {
  const SavedState state = ReadSavedState();
  for (const int64_t id : state.accounts) {
    // The dereference relies on ReadSavedState, which drops stored ids without a meta and adds ids
    // that come from the cache itself.
    AddAccountNode(*cache::GetAccountMeta(id));
    ShowFolders(id);
    const auto expanded = state.expanded.find(id);
    // The selected account is passed over, so a stored collapse can't hide the folder that
    // SelectMailbox is about to select.
    if (expanded != state.expanded.end() && id != state.account) view_->SetAccountExpanded(id, expanded->second);
  }
  view_->SelectMailbox(state.account, state.mailbox);
  if (state.account == 0 && !state.accounts.empty() && !HasInbox(cache::GetMailboxes(state.accounts.front()))) {
    new_account_ = state.accounts.front();  // it is being imported
  }
  // The logins and all that follows are not for the first paint to wait for.
  shared::PostTaskToMain(weak_.Bind([this, accounts = state.accounts] {
    // Runs after this method has returned, and not at all if the controller is gone by then.
    for (const int64_t id : accounts) ReloginAccount(id);
    DoAfterAllAccountLoaded();
  }));
}

// What was stored.

MailFolderController::SavedState MailFolderController::ReadSavedState() {
  SavedState state;
  const shared::Json saved = GetAccountListStatus().empty() ? shared::Json() : shared::JsonRead(GetAccountListStatus());
  saved.Get("selected_account", &state.account);
  saved.Get("selected_mailbox", &state.mailbox);
  // An account that no longer exists becomes 0, meaning that nothing was selected.
  if (!cache::GetAccountMeta(state.account)) state.account = 0;
  ReadSortState(saved);
  const shared::Json* const accounts = saved.Find("accounts_status");
  for (const shared::Json& one : accounts ? accounts->items() : shared::Json::Array()) {
    int64_t id = 0;
    // Entries without an id, with an unknown account or with an id already taken are skipped.
    if (!one.Get("account_id", &id) || !cache::GetAccountMeta(id) || std::ranges::count(state.accounts, id) > 0)
      continue;
    state.accounts.push_back(id);
    state.expanded[id] = one.Get("is_expand", true);
    const shared::Json* const stamps = one.Find("poll_time");
    for (const auto& [mailbox, stamp] : stamps ? stamps->members() : shared::Json::Object()) {
      if (int64_t ms = 0; stamp.Read(&ms)) qx::SetNotifiedStamp(id, mailbox, ms);
    }
  }
  // Accounts missing from the stored state go to the end. Stored ids 7, 3, 7 with 3, 5 and 7 in
  // the cache give the order 7, 3, 5; account 5 has no entry in expanded.
  for (const int64_t id : cache::GetAccountIds()) {
    if (std::ranges::count(state.accounts, id) == 0) state.accounts.push_back(id);
  }
  return state;
}

void MailFolderController::ReadSortState(const shared::Json& state) {
  const shared::Json* const accounts = state.Find("accounts_status");
  for (const shared::Json& one : accounts ? accounts->items() : shared::Json::Array()) {
    int64_t id = 0;
    std::vector<std::string> order;
    if (!one.Get("account_id", &id) || !one.Get("mbox_sort", &order)) continue;
    int position = 0;
    for (const std::string& mailbox : order) {
      // Positions start at 1, and an empty name uses none up: "a", "", "b" gives a = 1 and b = 2.
      if (!mailbox.empty()) saved_order_[id][mailbox] = ++position;
    }
  }
}

void MailFolderController::RefreshSortState(const std::string& state) {
  SetAccountListStatus(state);
  shared::PostTaskToDb(MakeAccountListStatusSaver());  // now: not every end is an orderly one
  // ReadSortState only adds and overwrites, so without this a folder missing from the new state
  // would keep its old position.
  saved_order_.clear();
  ReadSortState(shared::JsonRead(state));
}

// Accounts.

void MailFolderController::AddAccountNode(const entity::AccountMeta& account) {
  MailFolderObject item{.kind = MailFolderObject::kAccount, .icons = {GetAccountProviderIcon(account.id)}};
  item.mailbox.account_id = account.id;
  item.mailbox.account_kind = account.type;
  // The address stands in for an account without a name.
  item.mailbox.DisplayName = account.name.empty() ? account.email : account.name;
  view_->AddAccountNode(item);
}

void MailFolderController::AddAccount(const entity::AccountMeta& account) {
  AddAccountNode(account);
  // Of those that an import brings at once the first is shown.
  if (!IsImported(new_account_) || !IsImported(account.id)) new_account_ = account.id;
  // Comes after new_account_ is set, because folders that are already cached get their first one
  // selected right here.
  ShowFolders(account.id);
  ReloginAccount(account.id);
}

// Rebuilds one account's folders from the cache. While the account is new_account_, each call that
// finds folders selects the first one again. If local folders come first, one of them is selected;
// when the inbox arrives the selection moves on and new_account_ is cleared, so later changes
// leave the selection alone.
void MailFolderController::ShowFolders(int64_t account) {
  if (!view_->HasAccount(account)) return;
  std::vector<MailFolderObject> folders;
  for (const entity::Mailbox& mailbox :
       ArrangeFolders(cache::GetMailboxes(account), saved_order_[account], IsGmailAccount(account))) {
    folders.push_back(BuildFolderObject(mailbox));
  }
  view_->SetFolders(account, folders);
  // With no folders yet new_account_ stays set, and a later call makes the selection.
  if (folders.empty()) return;
  qx::MailboxUtil::GetMailboxUnreads(account);
  if (account != new_account_) return;
  // The inbox comes from the server, later than the folders that are only here.
  if (HasInbox(cache::GetMailboxes(account))) new_account_ = 0;
  view_->SelectFirstFolder(account);
}

MailFolderObject MailFolderController::BuildFolderObject(const entity::Mailbox& mailbox) {
  return {.mailbox = mailbox,
          .text_id = std::string(qx::GetMailboxTypeTextId(mailbox.Type)),
          .icons = GetIcons(mailbox.Type)};
}

void MailFolderController::ReloginAccount(int64_t account) {
  DoLogin(account);
  qx::AutomatorCache::Kick(account);
}

void MailFolderController::DoLogin(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  // An account without a user name has nothing to log in with, so it stays in the tree without an
  // attempt.
  if (!info || info->config.GetUserName().empty()) return;
  // The key is copied into the callback because the login ends later; weak_ drops the callback if
  // the controller is destroyed first.
  qx::LogIn(account, kPriority, weak_.Bind([key = info->meta.key()](const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << "DoLogin: " << LogAccountKey(key) << " " << error;
    OnAccountVerifyResult(key, error);
  }));
}

void MailFolderController::DoAfterAllAccountLoaded() {
  constexpr int64_t kBackupMs = 30'000, kSpreadMs = 30'000;
  int reminding = 0;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    // The reminder setting of the account outranks that of its folders: with it off, none of them
    // is counted.
    if (!account->config.RemindNewMails) continue;
    reminding +=
        static_cast<int>(std::ranges::count_if(cache::GetMailboxes(account->meta.id), &entity::Mailbox::IsRemindOn));
  }
  qx::Statistics::SetValue("stat_mailbox_remind_count", reminding);
  qx::RefreshMailQuns(false);
  // The delay is 30 seconds plus a random part below 30 seconds; a remainder of 12,345 gives
  // 42,345 ms.
  backup_timer_.Start(kBackupMs + static_cast<int64_t>(platform::Random64() % kSpreadMs),
                      [] { qx::MailBackupManager::GetInstance()->Check(); });
}

// What the tree tells.

void MailFolderController::NotifyMailboxSelected(const MailFolderObject& item) {
  // Done before the Selectable test, so choosing a row of another account ends the wait even if
  // that row opens nothing.
  if (item.mailbox.account_id != new_account_) new_account_ = 0;  // the user has gone elsewhere
  if (selected_ && item.mailbox.Selectable) selected_(item.mailbox);
}

void MailFolderController::NotifyMailboxClicked(const MailFolderObject& item) {
  // Unlike a selection, a click is passed on for folders that can't be selected too.
  if (clicked_) clicked_(item.mailbox);
}

}  // namespace ui
