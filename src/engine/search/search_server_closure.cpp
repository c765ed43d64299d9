#include "engine/search/search_server_closure.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/search/list_server_mails.h"
#include "engine/search/search_server_flow.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

std::vector<entity::AccountKey> GetSearchedAccounts(const cache::SearchMailCondition& condition) {
  if (condition.range == 0) return cache::GetAuthenticatedAccountKeys();
  const cache::AccountMetaPtr account = cache::GetAccountMeta(condition.account_id);
  if (!account) return {};
  return {account->key()};
}

// Null, for both: the server of this kind of account knows no search.
std::shared_ptr<SearchServerFlow> MakeSearchFlow(const entity::AccountKey& account,
                                                 const cache::SearchMailCondition& condition, int priority) {
  if (account.kind == entity::kWebmail) return std::make_shared<SearchServerFlowRorav>(account.id, condition);
  if (account.kind == entity::kImap) return std::make_shared<SearchServerFlowImap>(account.id, condition, priority);
  return nullptr;
}

std::shared_ptr<ListServerMails> MakeListFlow(const entity::AccountKey& account) {
  constexpr int kPriority = 2;
  if (account.kind == entity::kWebmail) return std::make_shared<ListServerMailsRorav>(account.id, kPriority);
  if (account.kind == entity::kImap) return std::make_shared<ListServerMailsImap>(account.id, kPriority);
  return nullptr;
}

template <class Callback>
auto Unpack(Callback callback) {
  return [callback = std::move(callback)](const auto& answer) {
    if (callback) callback(answer.error, answer.found);
  };
}

}  // namespace

void SearchServerClosure::SearchServer(const cache::SearchMailCondition& condition, Callback callback, int priority) {
  using OfAccount = ServerAnswer<SearchServerFlow::Hits>;
  const Token token = Begin(Unpack(std::move(callback)));
  for (const entity::AccountKey& account : GetSearchedAccounts(condition)) {
    const std::shared_ptr<SearchServerFlow> flow = MakeSearchFlow(account, condition, priority);
    if (!flow) continue;
    Keep(flow);
    auto reply = Collect(token, [id = account.id](ServerAnswer<ServerHits>* all, const OfAccount& answer) {
      if (!all->error) all->error = answer.error;
      if (!answer.found.empty()) all->found[id] = answer.found;
    });
    flow->Search([reply](const shared::ErrorPtr& error, const SearchServerFlow::Hits& hits) mutable {
      reply(OfAccount{error, hits});
    });
  }
}

void ListServerClosure::List(int64_t account, const std::string& mailbox, const std::vector<std::string>& remote_ids,
                             Callback callback) {
  using Answer = ServerAnswer<entity::MailMetas>;
  auto reply = Collect(Begin(Unpack(std::move(callback))), [](Answer* all, const Answer& answer) { *all = answer; });
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return reply(Answer{MakeNoAccountError("qx::ListServerClosure"), {}});
  const std::shared_ptr<ListServerMails> flow = MakeListFlow(meta->key());
  if (!flow) return;
  Keep(flow);
  flow->List(mailbox, remote_ids, [reply](const shared::ErrorPtr& error, const entity::MailMetas& mails) mutable {
    reply(Answer{error, mails});
  });
}

}  // namespace qx
