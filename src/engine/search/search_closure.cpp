/*
 * Spreads one search over several accounts and joins their answers into one result. Each Search
 * calls Begin first, which ends the former search and gives a token; every callback made by
 * Collect holds a copy of it. The caller is answered in a later task, once the last copy is gone.
 * So a search that asks nobody still answers, with an empty result, as soon as its local token
 * goes out of scope.
 */
#include "engine/search/search_closure.h"

#include <map>

#include "engine/search/search_account.h"
#include "engine/search/search_contact_flow.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

template <class Item>
void Append(std::vector<Item>* all, const std::vector<Item>& some) {
  all->insert(all->end(), some.begin(), some.end());
}

}  // namespace

void SearchMailIdsClosure::Search(const cache::SearchMailCondition& condition, Callback callback) {
  // The first answer is moved in whole, later ones are appended as they arrive. Each account keeps
  // its own order, but the joined list is not sorted.
  const auto take = [](std::vector<SearchMailId>* all, std::vector<SearchMailId> some) {
    if (all->empty()) return void(*all = std::move(some));
    all->insert(all->end(), std::move_iterator(some.begin()), std::move_iterator(some.end()));
  };
  const Token token = Begin(std::move(callback));
  // Nothing has copied the token yet, so returning releases it and the caller gets an empty list.
  if (!condition.expression) return;
  for (const int64_t account : cache::GetAccountIds()) {
    if (condition.range != cache::kAllAccounts && condition.account_id != account) continue;
    SearchAccountMailIds(account, condition, Collect(token, take));
  }
}

void SearchMailsClosure::Search(const cache::SearchMailCondition& condition, const std::vector<SearchMailId>& page,
                                Callback callback) {
  const Token token = Begin(std::move(callback));
  struct Mails {
    std::vector<int64_t> hits, others;
  };
  // Grouped so that each account is asked once, however its mails are scattered over the page.
  std::map<int64_t, Mails> accounts;
  for (const SearchMailId& mail : page) {
    Mails& mails = accounts[mail.account_id];
    (mail.from_server ? mails.others : mails.hits).push_back(mail.mail_id);
  }
  for (const auto& [account, mails] : accounts) {
    LoadSearchResults(account, condition, mails.hits, mails.others, Collect(token, Append<cache::SearchResultPtr>));
  }
}

void SearchMultipleFieldClosure::Search(const cache::SearchMailCondition& condition, Callback callback) {
  const Token token = Begin(std::move(callback));
  if (!condition.expression) return;
  Statistics::IncreaseCount(condition.keywords.size() == 1 ? "stat_search_single_keyword_count"
                                                           : "stat_search_multi_keywords_count");
  // `list` is copied into the merge, which runs after this function has returned.
  const auto into = [&](size_t list) {
    return Collect(token, [list](auto* lists, const cache::SearchResults& people) { Append(&(*lists)[list], people); });
  };
  for (const int64_t account : cache::GetAccountIds()) {
    const auto mails = std::make_shared<SearchMultipleFiledFlow>(account);
    // Nobody else holds the flow: without this it would be destroyed here and its answer dropped.
    Keep(mails);
    mails->Search(condition, into(1));
  }
  const auto contacts = std::make_shared<SearchContactFlow>(0);
  Keep(contacts);
  contacts->Start(true, condition, into(0));
}

}  // namespace qx
