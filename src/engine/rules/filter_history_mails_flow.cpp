/*
 * Applies filter rules to stored mail in batches. A run gets its mail ids from the caller or
 * through ReadMailIds, then alternates between FilterMails, which posts a batch, and FilterBatch,
 * which works it off on QX_DB, until next_ reaches the end. FilterBatch splits a batch into filed
 * and thrown away mail and gives the second part just the rules that move nothing. A batch that
 * fails leaves an error for the end and does not stop the run. The scheduler holds the flows by
 * key and aborts those of an account when an account event comes.
 */
#include "engine/rules/filter_history_mails_flow.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "engine/rules/mail_filter.h"
#include "engine/rules/mail_filter_context.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FilterHistoryMailsFlow";
constexpr size_t kBatch = 100;

using shared::filter::Rule;

// Those of thrown away mail, with what lies below them.
std::set<std::string> FindBins(const entity::Mailboxes& mailboxes) {
  const std::map<std::string, std::string> paths = GetDisplayPaths(mailboxes);
  std::vector<std::string> tops;
  for (const entity::Mailbox& mailbox : mailboxes) {
    const bool is_bin =
        mailbox.Type == entity::kDeletedItems || mailbox.Type == entity::kSpam || mailbox.Type == entity::kVirus;
    // The slash keeps "Trash" from covering "Trash2", while "Trash/2023/" still starts with
    // "Trash/". The loop below adds one to the path it compares too, so that the bin itself
    // matches.
    if (is_bin && paths.contains(mailbox.Id)) tops.push_back(paths.at(mailbox.Id) + "/");
  }
  std::set<std::string> bins;
  for (const auto& [id, path] : paths) {
    if (std::ranges::any_of(tops, [&](const std::string& top) { return (path + "/").starts_with(top); }))
      bins.insert(id);
  }
  return bins;
}

// One such operation is enough, so for thrown away mail the whole rule is left out, with its read
// or star operation.
bool MovesMails(const Rule& rule) {
  return std::ranges::any_of(rule.operations, [](const auto& operation) {
    return operation.type == kRuleMove || operation.type == kRuleDelete;
  });
}

// Many rules name the inbox only because nobody chose another folder, and it is where new mails are. When such a rule
// has something else to do, what the user has filed stays where it is.
void KeepFiled(const entity::Mailboxes& mailboxes, FilterManager::Rules* rules) {
  const std::map<std::string, std::string> paths = GetDisplayPaths(mailboxes);
  const auto inbox = std::ranges::find(mailboxes, entity::kInbox, &entity::Mailbox::Type);
  if (inbox == mailboxes.end() || !paths.contains(inbox->Id)) return;
  for (Rule& rule : *rules) {
    // A rule whose single operation is the move to the inbox is taken at its word.
    if (rule.operations.size() < 2) continue;
    for (auto& [type, folder] : rule.operations) {
      // Without a folder the move finds no target, so a rule that moves to the inbox and stars
      // just stars the mail.
      if (type == kRuleMove && folder == paths.at(inbox->Id)) folder.clear();
    }
  }
}

std::optional<std::vector<int64_t>> ReadMailIds(int64_t account) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::Mailboxes mailboxes;
  if (!storage || !storage->mailbox_provider()->ReadMailboxes(&mailboxes)) return std::nullopt;
  std::vector<int64_t> all;
  for (const auto& [mailbox, path] : GetDisplayPaths(mailboxes)) {
    std::vector<int64_t> mails;
    // One folder that cannot be read fails the whole read; otherwise its mails would be left out
    // without an error.
    if (!storage->mailmeta_provider()->GetMailIdsOfMailbox(mailbox, &mails)) return std::nullopt;
    all.insert(all.end(), mails.begin(), mails.end());
  }
  // Larger ids count as newer.
  std::ranges::sort(all, std::greater());
  return all;
}

bool ApplyRules(storage::AccountStorage* storage, const FilterManager::Rules& rules, entity::MailMetas mails) {
  MailFilterContext context(storage, rules);
  if (!context.Apply(&mails, false)) return false;
  context.Commit();
  return true;
}

// Takes the rules by value, because it changes them twice: KeepFiled clears folders, and the
// moving rules are erased for the second part. The parts are committed separately, so false does
// not mean that nothing was stored.
bool FilterBatch(int64_t account, const std::vector<int64_t>& batch, FilterManager::Rules rules) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetas mails, thrown_away;
  entity::Mailboxes mailboxes;
  if (!storage || !storage->mailmeta_provider()->GetMailMetasByIds(batch, &mails) ||
      !storage->mailbox_provider()->ReadMailboxes(&mailboxes)) {
    return false;
  }
  const std::set<std::string> bins = FindBins(mailboxes);
  const auto is_thrown_away = [&](const entity::MailMetaPtr& mail) { return bins.contains(mail->Mailbox); };
  std::ranges::copy_if(mails, std::back_inserter(thrown_away), is_thrown_away);
  std::erase_if(mails, is_thrown_away);
  KeepFiled(mailboxes, &rules);
  if (!ApplyRules(storage, rules, std::move(mails))) return false;
  std::erase_if(rules, MovesMails);  // it does not come back
  return ApplyRules(storage, rules, std::move(thrown_away));
}

}  // namespace

FilterHistoryMailsFlow::FilterHistoryMailsFlow(int64_t account, std::vector<int64_t> mails, GetRules rules,
                                               DoneCallback done)
    : account_(account), mails_(std::move(mails)), get_rules_(std::move(rules)), done_(std::move(done)) {}

void FilterHistoryMailsFlow::Start() {
  LOG(INFO) << "Filter history mails start.";
  if (!cache::GetAccount(account_)) return Abort(MakeNoAccountError(kName));
  mails_.empty() ? GetMails() : FilterMails();
}

void FilterHistoryMailsFlow::Abort(const shared::ErrorPtr& error) {
  LOG(INFO) << "Filter history mails cancel.";
  Finish(error);
}

void FilterHistoryMailsFlow::GetMails() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_] { return ReadMailIds(account); },
      weak_.Bind([this](std::optional<std::vector<int64_t>> mails) { DidGetMails(std::move(mails)); }));
  // Without a task no answer comes, so the flow has to end here or it would wait for ever.
  if (!posted) Abort(MakeNoAccountError(kName));
}

void FilterHistoryMailsFlow::DidGetMails(std::optional<std::vector<int64_t>> mails) {
  if (!mails) return Abort(shared::MakeDatabaseError(0, kName, "Stored mails cannot be read."));
  mails_ = std::move(*mails);
  // An empty result is no error: FilterMails then finishes at once.
  FilterMails();
}

void FilterHistoryMailsFlow::FilterMails() {
  if (next_ == mails_.size()) {
    LOG(INFO) << "Filter history mails finish.";
    return Finish(error_);
  }
  // With 250 mails the batches are [0, 100), [100, 200) and [200, 250); next_ is then 250 and the
  // following call finishes. next_ moves on before the task is posted, so a failed batch is not
  // repeated.
  const size_t begin = std::exchange(next_, std::min(next_ + kBatch, mails_.size()));
  // The task gets copies and does not touch the flow, which may be gone by the time it runs.
  // get_rules is called inside it, so a run of FilterAccount sees changes that were made to its
  // rule while the task waited.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_, batch = std::vector(mails_.begin() + begin, mails_.begin() + next_),
       get_rules = get_rules_] { return FilterBatch(account, batch, get_rules()); },
      weak_.Bind([this](bool stored) { DidFilterMails(stored); }));
  if (!posted) Abort(MakeNoAccountError(kName));
}

void FilterHistoryMailsFlow::DidFilterMails(bool stored) {
  // Later batches that succeed do not clear it.
  if (!stored) error_ = shared::MakeDatabaseError(0, kName, "What the rules do cannot be stored.");
  FilterMails();
}

void FilterHistoryMailsFlow::Finish(const shared::ErrorPtr& error) {
  // done_ is emptied, so the caller is told once at most. The call is posted, so that it does not
  // run inside Start or Abort.
  if (done_) shared::PostTaskToMain([done = std::exchange(done_, nullptr), error] { done(error); });
  Complete();
}

void FilterHistoryMailsFlowScheduler::FilterAccount(int64_t account, const std::string& rule_id, DoneCallback done) {
  const Key key{account, rule_id, 0};
  // The new run has the same key, so the old one is ended before it is added.
  if (FilterHistoryMailsFlow* const running = flows_.Find(key)) {
    running->Abort(shared::MakeLogicError(0, kName, "Another run has taken over."));
  }
  const auto get_rule = [account, rule_id] {
    FilterManager::Rules rules = FilterManager::GetInstance()->GetRules(account);
    std::erase_if(rules, [&](const Rule& rule) { return rule.id != rule_id; });
    return rules;
  };
  Start(key, {}, get_rule, std::move(done));
}

// An empty list stands for the whole account here too, so a caller with nothing to filter must not
// call this.
void FilterHistoryMailsFlowScheduler::FilterMails(int64_t account, std::vector<int64_t> mails,
                                                  FilterManager::Rules rules, DoneCallback done) {
  // The numbers start at 1 and FilterAccount uses 0, so such a run takes no other's place.
  Start(
      {account, "", ++last_number_}, std::move(mails), [rules = std::move(rules)] { return rules; }, std::move(done));
}

void FilterHistoryMailsFlowScheduler::Start(const Key& key, std::vector<int64_t> mails,
                                            FilterHistoryMailsFlow::GetRules rules, DoneCallback done) {
  auto flow =
      std::make_shared<FilterHistoryMailsFlow>(key.account_id, std::move(mails), std::move(rules), std::move(done));
  // Added first, because Start may run through to Complete at once when the account is gone.
  flows_.Add(key, std::move(flow))->Start();
}

void FilterHistoryMailsFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError(kName));
}

}  // namespace qx
