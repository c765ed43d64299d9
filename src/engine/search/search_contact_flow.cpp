/*
 * Finds people for a search text, in the address book or through the mail index of one account,
 * and turns them into result entities. Start chooses the source, and both ways end in Finish. The
 * index is searched on the database thread; its answer is posted back to the main thread, where
 * the weak binding drops it if the flow is gone.
 */
#include "engine/search/search_contact_flow.h"

#include "engine/contacts/contact_search.h"
#include "engine/search/search_result_util.h"
#include "shared/thread_manager.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

constexpr int kMostPeople = 50;

}  // namespace

void SearchContactFlow::Start(bool contacts, const cache::SearchMailCondition& condition, Callback callback) {
  condition_ = condition;
  callback_ = std::move(callback);
  contacts ? DoSearchContact() : DoSearchMail();
}

void SearchContactFlow::DoSearchContact() {
  ContactSearch::Search(kMostPeople, condition_.keyword,
                        weak_.Bind([this](const std::vector<MatchContactResult>& found) { DidSearchContact(found); }));
}

void SearchContactFlow::DidSearchContact(const std::vector<MatchContactResult>& contacts) {
  cache::SearchResults people;
  for (const MatchContactResult& contact : contacts) {
    // The address book was asked for the whole `keyword`, but the marks are sought for each of
    // `keywords`.
    const SearchContactResult hit = {contact.Name, contact.Email, FindKeywordHits(contact.Name, condition_.keywords),
                                     FindKeywordHits(contact.Email, condition_.keywords)};
    FillContactRuns(hit, people.emplace_back(std::make_shared<cache::SearchResultEntity>()).get());
  }
  Finish(people);
}

void SearchContactFlow::DoSearchMail() {
  using Hits = std::vector<SearchMailHit>;
  // The weak reply is bound here and only passed along by the database thread, so members are
  // touched on the main thread alone.
  const auto did_search = [reply = weak_.Bind([this](const Hits& hits) { DidSearchMail(hits); })](const Hits& hits) {
    shared::PostTaskToMain(std::bind_front(reply, hits));
  };
  shared::PostTaskToDb([did_search, account = account_, expression = condition_.expression] {
    storage::SearchProvider* const provider = storage::GetSearchProvider(account);
    // An empty answer is sent even so: without it the callback would stay pending.
    if (!provider || !expression) return did_search({});
    provider->Search(*expression, kMostPeople, 0, did_search);
  });
}

void SearchContactFlow::DidSearchMail(const std::vector<SearchMailHit>& hits) {
  cache::SearchResults people;
  for (const SearchMailHit& hit : hits) {
    auto result = std::make_shared<cache::SearchResultEntity>();
    result->account_id = account_;
    result->mail_id = hit.mail_id;
    result->rank = hit.rank;
    FillAddressRuns(hit, result.get());
    people.push_back(std::move(result));
  }
  Finish(people);
}

void SearchContactFlow::Finish(const cache::SearchResults& people) {
  // The callback is moved to a local first, so it outlives this flow and cannot be called twice.
  if (const Callback callback = std::exchange(callback_, nullptr)) callback(people);  // which may delete this
}

void SearchMultipleFiledFlow::Search(const cache::SearchMailCondition& condition,
                                     SearchContactFlow::Callback callback) {
  // The caller's condition stays as it is; only the copy gets an expression limited to people.
  cache::SearchMailCondition people = condition;
  people.expression =
      std::make_shared<storage::MatchExpression>(storage::MatchInScope(storage::kInPeople, {condition.keyword}));
  mails_.Start(false, people, std::move(callback));
}

}  // namespace qx
