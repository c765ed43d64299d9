/*
 * Searches mailboxes on the server and gathers the matching UIDs of each as text ids, the newest
 * first. DoSearchFromServer fills a queue, Continue starts searches from it while places are free,
 * and DidSearch records a result and calls Continue again. When nothing runs or waits, Finish gets
 * the hits together with the first error, so one failed mailbox does not cost the results of the
 * others. The UIDVALIDITY that goes with the hits is kept outside the flow.
 */
#include "engine/imap/search_server_flow_imap.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/imap/imap_search_key.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SearchServerFlowImap";
constexpr int kMailboxesAtOnce = 2;

// Shared by all searches and outlives them: an entry stays until a later search with hits in the
// same mailbox overwrites it.
struct SearchedMailboxes {
  static SearchedMailboxes* GetInstance() { return platform::Lazy<SearchedMailboxes>::Get(); }
  std::map<MailboxKey, uint32_t> uid_validities;
};

// The messages that match, but for those that the user has deleted or moved away.
class MatchingUIDGetter final : public IMAPUnloadRemoteIDGetter {
 public:
  MatchingUIDGetter(const entity::Mailbox& mailbox, const mail::IMAPSearchExpression& key,
                    mail::RunOperationProxy* proxy)
      : IMAPUnloadRemoteIDGetter(mailbox, 0, proxy) {
    key_ = key;
  }
  void Next(Callback callback) override {
    callback_ = std::move(callback);
    GetRemoteUIDs();
  }

 private:
  void OnRemoteUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) override {
    if (error) return callback_(error, {});
    // The account may have been removed while the server was searching.
    if (!cache::GetAccountMeta(mailbox_.account_id)) return callback_(MakeNoAccountError(kName), {});
    UnloadedPage found{.uid_validity = messages.uid_validity, .records = messages.uids};
    // If the server finds 3, 5 and 9 while 5 is about to leave, 3 and 9 are passed on.
    found.records.RemoveIndexSet(GetLeavingUIDs());
    callback_(nullptr, found);
  }

  Callback callback_;
};

entity::Mailboxes GetSearchedMailboxes(int64_t account, const cache::SearchMailCondition& condition) {
  const bool all = condition.range != cache::kOneMailbox;
  entity::Mailboxes mailboxes = all ? cache::SelectMailboxes(account, {entity::kDeletedItems, entity::kStarred}, false)
                                    : entity::Mailboxes{cache::GetMailboxById(account, condition.mailbox_id)};
  // Applies to a single chosen mailbox as well, so the list may end up empty; the flow then
  // finishes without a search.
  std::erase_if(mailboxes,
                [](const entity::Mailbox& each) { return !each.Selectable || !IsListableRemoteMailbox(each); });
  return mailboxes;
}

// A server may claim billions of messages in a few bytes.
std::vector<std::string> ToRemoteIds(const shared::IndexSet& uids) {
  constexpr uint64_t kMostHits = 100'000;
  // Cut before any string is made: a range of billions is small as a set, but not as a list of
  // ids.
  const shared::IndexSet newest = uids.GetHighest(kMostHits);
  std::vector<std::string> ids;
  for (shared::IndexSetIterator uid(newest); uid.Next();) ids.push_back(std::to_string(uid.value()));
  // The set is walked upwards, so 4, 7, 9 becomes "9", "7", "4".
  std::ranges::reverse(ids);
  return ids;
}

}  // namespace

uint32_t SearchServerFlowImap::GetSearchedUidValidity(const MailboxKey& mailbox) {
  const auto& validities = SearchedMailboxes::GetInstance()->uid_validities;
  const auto found = validities.find(mailbox);
  return found == validities.end() ? 0 : found->second;
}

void SearchServerFlowImap::DoSearchFromServer() {
  // Without a key nothing is queued, and Continue finishes at once with what is in error_.
  if (const auto key = MakeIMAPSearchKey(condition_, &error_)) {
    key_ = *key;
    std::ranges::move(GetSearchedMailboxes(account_, condition_), std::back_inserter(waiting_));
  }
  Continue();
}

void SearchServerFlowImap::Continue() {
  while (running_ < kMailboxesAtOnce && !waiting_.empty()) {
    const entity::Mailbox mailbox = std::move(waiting_.front());
    waiting_.pop_front();
    DoSearch(mailbox);
  }
  // Only the last search to return gets past this line, so Finish is not called while another
  // could still add hits.
  if (running_ > 0) return;
  cache::GetAccountMeta(account_) ? Finish(error_, std::move(hits_)) : Finish(MakeNoAccountError(kName), {});
}

void SearchServerFlowImap::DoSearch(const entity::Mailbox& mailbox) {
  // Counted before the search starts, so that the decrement in DidSearch always has its
  // counterpart.
  ++running_;
  // Getters stay in the list after they have answered: DidSearch runs inside a getter's own
  // callback, where it must not be destroyed.
  searches_.push_back(std::make_unique<MatchingUIDGetter>(mailbox, key_, &proxy_));
  searches_.back()->Next([this, key = MailboxKey(mailbox)](const shared::ErrorPtr& error, const UnloadedPage& found) {
    DidSearch(key, error, found);
  });
}

void SearchServerFlowImap::DidSearch(const MailboxKey& mailbox, const shared::ErrorPtr& error,
                                     const UnloadedPage& found) {
  --running_;
  // Some servers go on listing a folder that was deleted. It holds nothing that could be found.
  const bool is_gone = mail::CodeOf(error) == mail::ErrorCode::NonExistantFolder;
  if (!error_ && !is_gone) error_ = error;
  // Each further mailbox would wait for the same server, or try the same password.
  if (mail::CodeOf(error) == mail::ErrorCode::Connection || shared::IsSignInError(error)) waiting_.clear();
  // A search without hits leaves both the hits and the stored UIDVALIDITY untouched.
  if (!found.records.IsEmpty()) {
    SearchedMailboxes::GetInstance()->uid_validities[mailbox] = found.uid_validity;
    const std::vector<std::string>& ids = hits_[mailbox.mailbox_id] = ToRemoteIds(found.records);
    LOG(INFO) << "DidSearch: mbox=" << mailbox.mailbox_id << ", count=" << ids.size();
  }
  Continue();
}

}  // namespace qx
