/*
 * Brings marks to the copy of a mail that has moved on the server. DidReplay keeps the marks that
 * were sent; DidLeave turns them, and those still queued, into an entry for the mail that is gone;
 * DidCome keeps the new mails. Departure and arrival may be reported in either order, as both end
 * in GiveMarks, which pairs them by message. DidList drops marks that have had their listing, so
 * DidLeave has to come before it.
 */
#include "engine/uplink/moved_marks.h"

#include <algorithm>

#include "engine/uplink/sync_mail.h"
#include "entity/message_identity.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_cache.h"

namespace qx {
namespace {

struct ByAccount {
  // A map, because its nodes stay where they are when accounts are added: callers get pointers
  // into it.
  std::map<int64_t, MovedMarks> accounts;
};

bool IsMark(const entity::SyncInfo& change) {
  // What has an opposite is a mark; for other changes the answer is 0.
  return storage::OppositeOf(change.Type) != 0;
}

// Its end: there is none.
template <class Entries>
auto FindMessage(const entity::MailMeta& mail, Entries* entries) {
  // Several mails can share a Message-ID, so IsSameMessage has the last word among them.
  const auto [begin, end] = entries->equal_range(mail.MessageId);
  const auto found =
      std::find_if(begin, end, [&](const auto& entry) { return IsSameMessage(*entry.second.mail, mail); });
  return found == end ? entries->end() : found;
}

template <class Entry>
void Remember(const Entry& entry, std::multimap<std::string, Entry>* entries) {
  // Without a Message-ID all such mails would fall under one key, the empty one.
  if (entry.mail->MessageId.empty()) return;
  const auto known = FindMessage(*entry.mail, entries);
  // The newer entry replaces that of the same message, so that each is found once.
  if (known != entries->end()) entries->erase(known);
  entries->emplace(entry.mail->MessageId, entry);
}

}  // namespace

MovedMarks* MovedMarks::Of(int64_t account) {
  return &platform::Lazy<ByAccount>::Get()->accounts.try_emplace(account, account).first->second;
}

// Both folders are listed within minutes. Thousands at once are not worth the memory.
void MovedMarks::ForgetOld() {
  constexpr size_t kMost = 1000;
  const auto forget = [begin = platform::TicksMs() - 300'000](auto* entries) {
    // The limit holds for each of the three maps by itself: 1000 entries stay, 1001 are all
    // dropped. What is left goes when it is older than 300,000 ms, which is five minutes.
    if (entries->size() > kMost) entries->clear();
    std::erase_if(*entries, [begin](const auto& entry) { return entry.second.time < begin; });
  };
  forget(&marks_);
  forget(&left_);
  forget(&come_);
}

void MovedMarks::DidReplay(const std::vector<entity::SyncInfo>& changes) {
  for (const entity::SyncInfo& change : changes) {
    if (IsMark(change)) marks_.insert({change.MailId, {change.Mailbox, change.Type, platform::TicksMs()}});
  }
  ForgetOld();
}

void MovedMarks::DidLeave(const entity::MailMetas& mails) {
  if (mails.empty()) return;
  storage::SyncCache::Changes queued;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->GetAll(&queued);
  std::multimap<int64_t, entity::SyncType> waiting;
  for (const entity::SyncInfo& change : queued) {
    if (IsMark(change)) waiting.insert({change.MailId, change.Type});
  }
  for (const entity::MailMetaPtr& mail : mails) {
    Left left{.mail = mail, .time = platform::TicksMs()};
    const auto add = [&left](entity::SyncType mark) {  // the user may have changed his mind
      // The last mark wins: one that was sent and then its opposite, still in the queue, leave
      // just the opposite. So those that were sent have to be added first.
      left.marks.erase(storage::OppositeOf(mark));
      left.marks.insert(mark);
    };
    for (auto [mark, end] = marks_.equal_range(mail->LocalId); mark != end; ++mark) add(mark->second.type);
    for (auto [mark, end] = waiting.equal_range(mail->LocalId); mark != end; ++mark) add(mark->second);
    marks_.erase(mail->LocalId);
    const auto come = FindMessage(*mail, &come_);
    // This very record came a short while ago and has left again. If it stayed, the mail would be
    // taken for its own copy.
    if (come != come_.end() && come->second.mail->LocalId == mail->LocalId) come_.erase(come);
    if (!left.marks.empty()) Remember(left, &left_);
  }
  GiveMarks();
}

void MovedMarks::DidCome(const entity::MailMetas& mails) {
  for (const entity::MailMetaPtr& mail : mails) Remember({mail, platform::TicksMs()}, &come_);
  GiveMarks();
}

void MovedMarks::DidList(const std::string& mailbox, int64_t begun) {
  // With a listing begun at 5000, a mark sent at 4990 goes and one sent at 5010 stays: the list
  // may be older than that mark.
  std::erase_if(marks_,
                [&](const auto& entry) { return entry.second.mailbox == mailbox && entry.second.time < begun; });
}

// The user may have moved or deleted the copy meanwhile, and lists that are just told of it read the store first.
void MovedMarks::GiveMarks() {
  ForgetOld();
  std::erase_if(left_, [this](const auto& entry) {
    const auto come = FindMessage(*entry.second.mail, &come_);
    // No copy yet: the entry waits for a later call, or until it is too old.
    if (come == come_.end()) return false;
    const auto read = [account = account_, id = come->second.mail->LocalId] {
      storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
      entity::MailMetas mails;
      if (provider) provider->GetMailMetasByIds({id}, &mails);
      return mails;
    };
    shared::PostTaskForResult(shared::QX_DB, read, [marks = entry.second.marks](const entity::MailMetas& mails) {
      // One id was asked for, so there is one mail at most, and the lookup can ignore the range
      // that it is given.
      for (const entity::SyncType mark : marks) SyncMail::Mark(mark, {mails.size(), [=](auto...) { return mails; }});
    });
    return true;
  });
}

}  // namespace qx
