/*
 * Starts the server flows for a search or for a page of found mails and gathers their answers.
 * Both calls get a token from Begin, choose a flow by the kind of account, keep it and collect its
 * answer under the token. A search may run several flows, one for each account, while a listing
 * has just one.
 */
#include "qx/search/search_server_closure.h"

#include "quorvane/cache/accounts.h"
#include "quorvane/flow/flow_scheduler.h"
#include "qx/search/list_server_mails.h"
#include "qx/search/search_server_flow.h"
#include "storage/mail/account_kind.h"

namespace qx {
namespace {

std::vector<entity::AccountKey> GetSearchedAccounts(const cache::SearchMailCondition& condition) {
  // Range 0 means all authenticated accounts. Otherwise it is the condition's own account, and
  // none if that is not known.
  if (condition.range == 0) return cache::GetAuthenticatedAccountKeys();
  const cache::AccountMetaPtr account = cache::GetAccountMeta(condition.account_id);
  if (!account) return {};
  return {account->key()};
}

// Null, for both: the server of this kind of account knows no search.
std::shared_ptr<SearchServerFlow> MakeSearchFlow(const entity::AccountKey& account,
                                                 const cache::SearchMailCondition& condition, int priority) {
  if (account.kind == storage::kWebmail) return std::make_shared<SearchServerFlowRorav>(account.id, condition);
  if (account.kind == storage::kImap) return std::make_shared<SearchServerFlowImap>(account.id, condition, priority);
  return nullptr;
}

// Listing has a fixed priority, unlike an IMAP search, whose caller chooses it.
std::shared_ptr<ListServerMails> MakeListFlow(const entity::AccountKey& account) {
  constexpr int kPriority = 2;
  if (account.kind == storage::kWebmail) return std::make_shared<ListServerMailsRorav>(account.id, kPriority);
  if (account.kind == storage::kImap) return std::make_shared<ListServerMailsImap>(account.id, kPriority);
  return nullptr;
}

// The flow has logged its error.
template <class Reply>
auto WithoutError(Reply reply) {
  // The answer is passed on even after an error, so what a flow did find still counts.
  return [reply](const shared::ErrorPtr&, const auto& answer) mutable { reply(answer); };
}

}  // namespace

void SearchServerClosure::SearchServer(const cache::SearchMailCondition& condition, Callback callback, int priority) {
  const Token token = Begin(std::move(callback));
  for (const entity::AccountKey& account : GetSearchedAccounts(condition)) {
    const std::shared_ptr<SearchServerFlow> flow = MakeSearchFlow(account, condition, priority);
    // Skips only this account; the others are still searched. The flow is tested first, so a
    // migration matters only for an account that could be searched.
    if (!flow || RefuseWhileMigrating(account.id, "Migration is running, can't search new mails")) continue;
    // The local pointer ends with this round of the loop, but the answer may come later.
    Keep(flow);
    flow->Search(WithoutError(Collect(token, [id = account.id](ServerHits* all, const SearchServerFlow::Hits& hits) {
      // An account without hits gets no entry. If account 1 finds mails and account 2 none, the
      // map holds only 1.
      if (!hits.empty()) (*all)[id] = hits;
    })));
  }
}

void ListServerClosure::List(int64_t account, const std::string& mailbox, const std::vector<std::string>& remote_ids,
                             Callback callback) {
  const Token token = Begin(std::move(callback));
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const std::shared_ptr<ListServerMails> flow = meta ? MakeListFlow(meta->key()) : nullptr;
  // An unknown account, or one of a kind without a list flow, starts nothing.
  if (!flow) return;
  Keep(flow);
  // There is a single flow, so its mails can replace the whole answer.
  flow->List(
      mailbox, remote_ids,
      WithoutError(Collect(token, [](entity::MailMetas* all, const entity::MailMetas& mails) { *all = mails; })));
}

}  // namespace qx
