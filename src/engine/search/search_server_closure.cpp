/*
 * Asks mail servers, either those of the searched accounts for matching ids or that of one account
 * for the mails of given ids. MailServer makes the flow for the account's kind, and the closure
 * keeps it until the search ends. A refusal in place of a flow takes the same way as an answer, so
 * the caller learns of it like of any other error.
 */
#include "engine/search/search_server_closure.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mail_server.h"
#include "engine/search/list_server_mails.h"
#include "engine/search/search_server_flow.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

// Only the search over all accounts filters by can_search. A single account is taken as it is, and
// an unknown one gives no keys, so that search ends empty without an error.
std::vector<entity::AccountKey> GetSearchedAccounts(const cache::SearchMailCondition& condition) {
  if (condition.range == cache::kAllAccounts) {
    std::vector<entity::AccountKey> accounts = cache::GetAuthenticatedAccountKeys();
    std::erase_if(accounts, [](const entity::AccountKey& key) { return !entity::TraitsOf(key.kind).can_search; });
    return accounts;
  }
  const cache::AccountMetaPtr account = cache::GetAccountMeta(condition.account_id);
  if (!account) return {};
  return {account->key()};
}

template <class Callback>
auto Unpack(Callback callback) {
  // This wrapper is never null itself, so SearchClosure's own test cannot notice a missing
  // callback.
  return [callback = std::move(callback)](const auto& answer) {
    if (callback) callback(answer.error, answer.found);
  };
}

}  // namespace

void SearchServerClosure::SearchServer(const cache::SearchMailCondition& condition, Callback callback, int priority) {
  using OfAccount = ServerAnswer<SearchServerFlow::Hits>;
  const Token token = Begin(Unpack(std::move(callback)));
  for (const entity::AccountKey& account : GetSearchedAccounts(condition)) {
    const auto made = MailServer::Of(account.kind)->MakeSearchFlow(account.id, condition, priority);
    if (!made.flow && !made.refusal) continue;
    auto reply = Collect(token, [id = account.id](ServerAnswer<ServerHits>* all, const OfAccount& answer) {
      // The first error to arrive stays, and hits are taken even beside an error. So one failing
      // account does not hide what the others found.
      if (!all->error) all->error = answer.error;
      if (!answer.found.empty()) all->found[id] = answer.found;
    });
    if (!made.flow) {
      reply(OfAccount{made.refusal, {}});
      continue;
    }
    Keep(made.flow);
    // The callback holds `reply` and with it the token: the search ends once each flow has let go
    // of its callback.
    made.flow->Search([reply](const shared::ErrorPtr& error, const SearchServerFlow::Hits& hits) mutable {
      reply(OfAccount{error, hits});
    });
  }
}

void ListServerClosure::List(int64_t account, const std::string& mailbox, const std::vector<std::string>& remote_ids,
                             Callback callback) {
  using Answer = ServerAnswer<entity::MailMetas>;
  // `reply` holds the only token, so each early return below also completes the search. There is
  // just one answer, hence it is assigned, not merged.
  auto reply = Collect(Begin(Unpack(std::move(callback))), [](Answer* all, const Answer& answer) { *all = answer; });
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return reply(Answer{MakeNoAccountError("qx::ListServerClosure"), {}});
  constexpr int kPriority = 2;
  const auto made = MailServer::Of(meta->type)->MakeListFoundFlow(account, kPriority);
  if (!made.flow) return reply(Answer{made.refusal, {}});
  Keep(made.flow);
  made.flow->List(mailbox, remote_ids, [reply](const shared::ErrorPtr& error, const entity::MailMetas& mails) mutable {
    reply(Answer{error, mails});
  });
}

}  // namespace qx
