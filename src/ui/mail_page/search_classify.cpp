/*
 * Runs the panel of a search: which parts of a mail are searched, in which accounts, and which
 * folder's results are shown. A choice of fields or folder is written into the condition of the
 * search cache first and then told through callbacks_, so that listeners find it there.
 * SetSearchCounts rebuilds the folder rows for new results and settles scope_ before it adds them,
 * because AddRow marks the row that equals scope_. DoInit creates the controls that the other
 * methods look up by name, and has to run before them.
 */
#include "ui/mail_page/search_classify.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/search/match_expression.h"
#include "ui/base/main_window_base.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_page/found_mails.h"
#include "ui/mail_page/mail_folder_node.h"
#include "ui/utils/mailbox_names.h"

namespace ui {
namespace {

// The name is given to the option as its control name, by which ShowFields finds it again.
struct Field {
  int fields;
  const char *name, *text_id;
};
constexpr Field kFields[] = {{storage::kInAll, "op_mail", "STRID_SEARCH_SCOPE_MAIL"},
                             {storage::kInSenders, "op_from", "STRID_SEARCH_SCOPE_FROM"},
                             {storage::kInRecipients, "op_tos", "STRID_SEARCH_SCOPE_TOS"},
                             {storage::kInSubject, "op_subject", "STRID_SEARCH_SCOPE_SUBJECT"},
                             {storage::kInBody, "op_content", "STRID_SEARCH_SCOPE_CONTENT"},
                             {storage::kInAttachmentNames, "op_attachment", "STRID_SEARCH_SCOPE_ATTACHMENT"}};

// Folders of other types have no row. -1: none.
int GetPosition(int type) {
  // The index is also the rank by which AddAccount sorts: the inbox is 0, sent mails 3, spam 7.
  // Moving an entry moves its rows.
  constexpr int kTypes[] = {entity::kInbox,      entity::kDrafts,        entity::kOutbox,         entity::kSent,
                            entity::kUserFolder, entity::kSubscriptions, entity::kAdvertisements, entity::kSpam};
  const auto* const found = std::ranges::find(kTypes, type);
  return found == std::end(kTypes) ? -1 : static_cast<int>(found - kTypes);
}

// With what it lies in.
std::string GetPath(const entity::Mailbox& mailbox) {
  std::string path = GetMailboxDisplayName(mailbox);
  if (mailbox.Type != entity::kUserFolder) return path;
  std::set<std::string> seen{mailbox.Id};  // servers can make parents of each other
  // For C in B in A this gives A/B/C: each round puts the parent's name in front. It ends at the
  // top level, at a parent that was seen before, or at one that is not in the cache; then the path
  // so far is used.
  for (entity::Mailbox at = mailbox; !at.IsTopLevel() && seen.insert(at.Parent).second;) {
    at = cache::GetMailboxById(mailbox.account_id, at.Parent);
    if (at.Id.empty()) break;
    // Gmail's container for its system folders would only lengthen the path, so it is left out of
    // it.
    if (at.Id != "[Gmail]") path = at.DisplayName + "/" + path;
  }
  return path;
}

}  // namespace

// The expression is made from fields and keywords together, so it has to be renewed whenever
// either changes; setting scope alone would leave the old one in force. Without keywords it is
// null.
void SetSearchFields(cache::SearchMailCondition* condition, int fields) {
  condition->scope = fields;
  condition->expression =
      condition->keywords.empty()
          ? nullptr
          : std::make_shared<storage::MatchExpression>(storage::MatchInScope(fields, condition->keywords));
}

void SearchClassify::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/search/classify.xml");
  rows_ = static_cast<Box*>(FindSubControl("accounts"));
  list_ = static_cast<ScrollableBox*>(FindSubControl("search_list"));
  AddFields();
  for (const bool current_only : {true, false}) {
    FindSubControl(current_only ? "ob_current" : "ob_range_all")->AttachSelect([this, current_only](const EventArgs&) {
      ShowRange(current_only);
      if (callbacks_.range_changed) callbacks_.range_changed(current_only);
      return true;
    });
  }
  FindSubControl("btn_search_server")->AttachClick([this](const EventArgs&) {
    qx::Statistics::IncreaseCount("stat_search_server_click_count");
    // The callback runs as a task of its own, after the click has been handled, and is dropped if
    // the panel is gone by then.
    shared::PostTaskToMain(ToWeakCallback([this] {
      if (callbacks_.search_server) callbacks_.search_server();
    }));
    return true;
  });
}

void SearchClassify::AddFields() {
  for (const Field& field : kFields) {
    // The flag's number picks the line of the panel: below 4 the first, from 4 on the second.
    // Other values in storage would move the options.
    auto* const box = static_cast<Box*>(FindSubControl(field.fields < 4 ? "first_scopes" : "second_scopes"));
    auto* const option = new OptionBox;
    box->Add(option);
    BuildBoxFromXmlCached(option, "main_window/search/scope_box.xml");
    option->SetName(field.name);
    option->SetGroup("op_scope");
    static_cast<Label*>(option->FindSubControl("text"))->SetTextId(field.text_id);
    option->AttachSelect([this, fields = field.fields](const EventArgs&) {
      // A copy is changed and put back, so keywords, account and folder of the search stay as they
      // are.
      cache::SearchMailCondition condition = cache::GetSearchMailCache()->GetCondition();
      SetSearchFields(&condition, fields);
      cache::GetSearchMailCache()->SetCondition(condition);
      if (callbacks_.fields_changed) callbacks_.fields_changed();
      return true;
    });
  }
}

void SearchClassify::ShowFields(int fields) {
  for (const Field& field : kFields) {
    // The value must equal one entry exactly: a combination of flags selects nothing and leaves
    // the earlier option as it is.
    if (field.fields == fields) static_cast<OptionBox*>(FindSubControl(field.name))->Selected(true);
  }
}

// The range.

void SearchClassify::ShowRangeChoice() {
  // With one account both ranges would mean the same.
  FindSubControl("box_account_range")->SetVisible(cache::GetAccountCount() > 1);
}

void SearchClassify::ResetRange() {
  static_cast<OptionBox*>(FindSubControl("ob_current"))->Selected(true);
  // The lines are set here directly, without relying on the select handler.
  ShowRange(true);
}

void SearchClassify::ShowRange(bool current_only) {
  FindSubControl("line_left")->SetVisible(current_only);
  FindSubControl("line_right")->SetVisible(!current_only);
}

// The folders of the results.

void SearchClassify::SetSearchCounts(const Counts& counts, bool force_apply, bool prefer_current_folder) {
  rows_->RemoveAll();
  FindSubControl("search_result")->SetVisible(!counts.empty());
  if (counts.empty()) {
    // The scope is forgotten without StoreScope: the stored condition stays, and nobody is told.
    scope_ = {};
    list_->SetScrollPosY(0);
    return;
  }
  const Scope before = std::exchange(scope_, ChooseScope(counts, prefer_current_folder));
  // Two accounts with 3 and 4 mails in the one and 5 in the other give a first row with (12). With
  // one account its own row already stands for everything.
  if (counts.size() > 1) {
    int all = 0;
    for (const auto& [account, mailboxes] : counts) {
      for (const auto& [mailbox, count] : mailboxes) all += count;
    }
    AddRow({}, "mbox.xml", "text", GetStringById("STRID_SEARCH_CLASSIFY_FOLDER_ALL"), all);
  }
  // Accounts come in the order of the folder tree, then those that the tree lacks. With 7, 3, 7 in
  // the tree and results in 3, 5 and 7, the rows are 7, 3, 5: added keeps out repeats, and
  // accounts without results are passed over.
  std::vector<int64_t> accounts;
  const MailTabPage* const page = GetMainWindow() ? GetMainWindow()->GetMailPage() : nullptr;
  if (page) {
    for (const entity::Mailbox& mailbox : page->GetTreeMailboxes()) accounts.push_back(mailbox.account_id);
  }
  for (const auto& [account, mailboxes] : counts) accounts.push_back(account);
  std::set<int64_t> added;
  for (const int64_t account : accounts) {
    const auto found = counts.find(account);
    if (found != counts.end() && added.insert(account).second) AddAccount(account, found->second);
  }
  if (force_apply) {
    StoreScope(true);
  } else if (scope_ != before) {
    // A changed scope is stored in any case, but told only if it was narrower than all accounts
    // before.
    StoreScope(before.range != cache::kAllAccounts);
  }
}

// The one that is chosen, as long as it has results; else everything.
SearchClassify::Scope SearchClassify::ChooseScope(const Counts& counts, bool prefer_current_folder) const {
  Scope scope = scope_;
  const bool wants_all = static_cast<const OptionBox*>(FindSubControl("ob_range_all"))->IsSelected();
  // The current folder is preferred only while no account or folder has been chosen and the range
  // is not set to all. Its type must have a row, or nothing could be marked.
  if (prefer_current_folder && !wants_all && scope.range == cache::kAllAccounts && GetMainWindow()) {
    const entity::Mailbox current = GetMainWindow()->GetCurrentMailbox();
    if (!current.Id.empty() && GetPosition(current.Type) >= 0)
      scope = {cache::kOneMailbox, current.account_id, current.Id};
  }
  const auto account = counts.find(scope.account);
  const bool is_there = scope.range != cache::kAllAccounts && account != counts.end() &&
                        (scope.range == cache::kOneAccount || account->second.contains(scope.mailbox));
  if (is_there) return scope;
  // Counts must not be empty here, which SetSearchCounts has made sure of. With a single account
  // there is no row for everything, so the account's row takes its place.
  return counts.size() > 1 ? Scope{} : Scope{cache::kOneAccount, counts.begin()->first, ""};
}

void SearchClassify::AddAccount(int64_t account, const std::map<std::string, int>& mailboxes) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  AddRow({cache::kOneAccount, account, ""}, "account.xml", "account", meta->email, 0);
  // AddRow returns nothing, so the new row is fetched as the last one.
  auto* const row = static_cast<Box*>(rows_->GetItemAt(rows_->GetCount() - 1));
  row->FindSubControl("icon")->SetBkImage(GetAccountProviderIcon(account));
  // Tuples compare from left to right: by position, then path. User folders share position 4 and
  // so stand in the order of their paths, with subfolders near their parents.
  std::vector<std::tuple<int, std::string, std::string, int>> folders;
  for (const auto& [id, count] : mailboxes) {
    const entity::Mailbox mailbox = cache::GetMailboxById(account, id);
    // Folders that the cache does not know, and those of types without a position, get no row.
    const int position = mailbox.Id.empty() ? -1 : GetPosition(mailbox.Type);
    if (position >= 0) folders.emplace_back(position, GetPath(mailbox), id, count);
  }
  std::ranges::sort(folders);
  for (const auto& [position, path, id, count] : folders)
    AddRow({cache::kOneMailbox, account, id}, "mbox.xml", "text", path, count);
}

void SearchClassify::AddRow(const Scope& scope, const std::string& skin, const std::string& label,
                            const std::string& text, int count) {
  auto* const row = new OptionBox;
  rows_->Add(row);
  BuildBoxFromXmlCached(row, "main_window/search/" + skin);
  row->SetGroup("search_group_mbox");
  row->SetToolTipText(text);
  static_cast<Label*>(row->FindSubControl(label))->SetText(text);
  // Account rows pass 0 and thus show no number.
  if (count > 0) static_cast<Label*>(row->FindSubControl("count"))->SetText(FormatString("(%d)", count));
  // This comes before the handler is attached, so marking the row while the list is built does not
  // store the scope or call anyone back.
  if (scope == scope_) row->Selected(true);
  row->AttachSelect([this, scope](const EventArgs&) {
    scope_ = scope;
    StoreScope(true);
    return true;
  });
}

// With tell false the condition is updated silently.
void SearchClassify::StoreScope(bool tell) {
  cache::SearchMailCondition condition = cache::GetSearchMailCache()->GetCondition();
  condition.range = scope_.range;
  condition.account_id = scope_.account;
  condition.mailbox_id = scope_.mailbox;
  cache::GetSearchMailCache()->SetCondition(condition);
  if (tell && callbacks_.scope_changed) callbacks_.scope_changed();
}

// The servers.

void SearchClassify::SetServerSearchState(int state) {
  const bool failed = state == FoundMails::kServerSearchFailed;
  // After a failure the offer is visible beside the message, so that the user can try again. When
  // disabled it stays visible but cannot be used.
  const bool offers = failed || state == FoundMails::kServerSearchOffered || state == FoundMails::kServerSearchDisabled;
  FindSubControl("search_failed")->SetVisible(failed);
  FindSubControl("search_prepare")->SetVisible(offers);
  FindSubControl("search_prepare")->SetEnabled(state != FoundMails::kServerSearchDisabled);
  FindSubControl("search_begin")->SetVisible(state == FoundMails::kServerSearching);
  FindSubControl("search_no_result")->SetVisible(state == FoundMails::kServerFoundNothing);
  FindSubControl("search_server")->SetVisible(state != FoundMails::kServerSearchHidden);
}

void SearchClassify::ShowIndexing(bool show) {
  FindSubControl("search_indexing")->SetVisible(show);
}

}  // namespace ui
