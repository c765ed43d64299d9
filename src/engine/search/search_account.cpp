/*
 * Searches one account in two stages. SearchAccountMailIds finds the ids of the mails that fit,
 * with their ranks and flags; LoadSearchResults reads the records for a given part of them and
 * marks the found text. Both start on the database thread and reply on the main thread, and
 * without a provider or an expression they still reply, with no hits. AreIndexesBehind asks
 * separately whether the search provider of some account is behind.
 */
#include "engine/search/search_account.h"

#include <set>
#include <unordered_map>

#include "engine/search/search_result_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

using Hits = std::vector<SearchMailHit>;
using IdsAndRanks = std::vector<std::pair<int64_t, int64_t>>;

// Hidden folders are excluded whatever their type. Drafts and the outbox are left out only when
// the purpose is correspondence.
std::set<std::string> GetExcludedMailboxes(int64_t account, int purpose) {
  std::set<int> types = {entity::kDeletedItems, entity::kLocalDrafts, entity::kLocalTemporary,
                         entity::kLocalRecycleBin};
  if (purpose == cache::kCorrespondence) types.insert({entity::kDrafts, entity::kOutbox});
  std::set<std::string> excluded;
  for (const entity::Mailbox& mailbox : cache::GetMailboxes(account)) {
    if (mailbox.SyncState == entity::kHidden || types.contains(mailbox.Type)) excluded.insert(mailbox.Id);
  }
  return excluded;
}

std::vector<SearchMailId> ReadMailIds(int64_t account, const IdsAndRanks& found) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  std::vector<int64_t> ids;
  for (const auto& [id, rank] : found) ids.push_back(id);
  std::vector<entity::MailSearchFlags> flags;
  // A failed read gives the same empty list as a search without hits.
  if (!provider || !provider->GetSearchFlagsByIds(ids, &flags)) return {};
  std::unordered_map<int64_t, const entity::MailSearchFlags*> by_id;
  // The pointers stay valid because flags is not changed after it has been read.
  for (const entity::MailSearchFlags& mail : flags) by_id[mail.LocalId] = &mail;
  std::vector<SearchMailId> mails;
  // Goes through found, not flags, to keep the order and the ranks of the search.
  for (const auto& [id, rank] : found) {
    const auto mail = by_id.find(id);
    if (mail == by_id.end()) continue;  // deleted since it was indexed
    const entity::MailSearchFlags& stored = *mail->second;
    mails.push_back({account, id, rank, stored.HasAttachments, stored.Unread, stored.Starred, stored.Mailbox});
  }
  return mails;
}

void KeepSearchedMailboxes(const std::set<std::string>& excluded, const cache::SearchMailCondition& condition,
                           std::vector<SearchMailId>* mails) {
  const bool starred = storage::IsStarredMailbox(condition.mailbox_id);
  std::erase_if(*mails, [&](const SearchMailId& mail) {
    // Tested first, so a starred mail in an excluded folder does not show up among the starred
    // ones either.
    if (excluded.contains(mail.mailbox_id)) return true;
    if (condition.range != cache::kOneMailbox) return false;
    // Starred mails keep the id of the folder they lie in, so that mailbox is matched by the flag.
    return starred ? !mail.starred : mail.mailbox_id != condition.mailbox_id;
  });
}

entity::MailMetas ReadMetas(int64_t account, const Hits& hits, std::vector<int64_t> ids) {
  for (const SearchMailHit& hit : hits) ids.push_back(hit.mail_id);
  // unique removes only neighbours, so the ids are sorted first: hits 4 and 9 with others 9 and 2
  // become 2, 4, 9.
  std::ranges::sort(ids);
  const auto repeated = std::ranges::unique(ids);
  ids.erase(repeated.begin(), repeated.end());
  entity::MailMetas metas;
  if (storage::MailMetaProvider* provider = storage::GetMailMetaProvider(account)) {
    provider->GetMailMetasByIds(ids, &metas);
  }
  return metas;
}

cache::SearchResults MakeResults(int64_t account, int purpose, const Hits& hits, const entity::MailMetas& metas) {
  std::unordered_map<int64_t, const SearchMailHit*> by_id;
  for (const SearchMailHit& hit : hits) by_id[hit.mail_id] = &hit;
  const std::set<std::string> excluded = GetExcludedMailboxes(account, purpose);
  cache::SearchResults results;
  for (const entity::MailMetaPtr& meta : metas) {
    // Goes by the folder in the fresh record, so a mail that was moved to an excluded folder since
    // its id was found drops out.
    if (excluded.contains(meta->Mailbox)) continue;
    auto result = std::make_shared<cache::SearchResultEntity>();
    result->account_id = account;
    result->mail_id = meta->LocalId;
    result->rank = meta->ReceivedDate;
    result->meta = meta;
    const auto hit = by_id.find(meta->LocalId);
    // A mail that comes only from the other ids has no hit and so no marked text; correspondence
    // gets none at all.
    if (hit != by_id.end() && purpose != cache::kCorrespondence) {
      const bool outgoing = MailboxUtil::IsOutgoingMailboxType(MailboxUtil::GetMailboxType(account, meta->Mailbox));
      FillTextRuns(*hit->second, result.get());
      FillListAddressRuns(*hit->second, outgoing, result.get());
    }
    results.push_back(std::move(result));
  }
  return results;
}

}  // namespace

void SearchAccountMailIds(int64_t account, const cache::SearchMailCondition& condition,
                          std::function<void(std::vector<SearchMailId> ids)> reply) {
  const std::set<std::string> excluded = GetExcludedMailboxes(account, condition.purpose);
  const auto did_search = [=](const IdsAndRanks& found) {  // there may be many: the UI thread only takes them over
    std::vector<SearchMailId> mails = ReadMailIds(account, found);
    KeepSearchedMailboxes(excluded, condition, &mails);
    shared::PostTaskToMain([reply, mails = std::move(mails)]() mutable { reply(std::move(mails)); });
  };
  shared::PostTaskToDb([=] {
    storage::SearchProvider* const provider = storage::GetSearchProvider(account);
    if (!provider || !condition.expression) return did_search({});
    provider->SearchMailIds(*condition.expression, did_search);
  });
}

void LoadSearchResults(int64_t account, const cache::SearchMailCondition& condition, const std::vector<int64_t>& hits,
                       const std::vector<int64_t>& others, std::function<void(const cache::SearchResults&)> reply) {
  const auto did_search = [=, purpose = condition.purpose](const Hits& found) {
    // The capture is evaluated before posting, so the records are read here and the main thread
    // only builds the results.
    shared::PostTaskToMain(
        [=, metas = ReadMetas(account, found, others)] { reply(MakeResults(account, purpose, found, metas)); });
  };
  shared::PostTaskToDb([=, expression = condition.expression] {
    storage::SearchProvider* const provider = storage::GetSearchProvider(account);
    // Without hits the search is skipped, but did_search still loads the records of the other ids.
    if (!provider || !expression || hits.empty()) return did_search({});
    provider->SearchInScope(*expression, {hits.begin(), hits.end()}, did_search);
  });
}

void AreIndexesBehind(const std::vector<int64_t>& accounts, std::function<void(bool behind)> reply) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [accounts] {
        // An account without a provider does not count as behind, and an empty list gives false.
        return std::ranges::any_of(accounts, [](int64_t account) {
          const storage::SearchProvider* const provider = storage::GetSearchProvider(account);
          return provider && provider->IsBehind();
        });
      },
      std::move(reply));
}

}  // namespace qx
