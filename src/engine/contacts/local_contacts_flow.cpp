/*
 * Turns the people named in mails into rows for address completion. Insert queues a batch;
 * DoInsert writes all waiting batches in one transaction on QX_DB, and DidInsert goes on with what
 * has come since. When the queue is empty, the recent flow starts a timer that trims its table.
 * MakeRows cleans, sorts and reduces each batch before it is written. The two Remember functions
 * feed both flows.
 */
#include "engine/contacts/local_contacts_flow.h"

#include <algorithm>
#include <tuple>

#include "engine/frame/flow_manager.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "shared/pinyin.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"
#include "storage/app/main_storage.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace qx {
namespace {

using Contacts = std::vector<MatchContactResult>;

constexpr int kMostRecentContacts = 50;

storage::ContactAddressProvider* GetProvider(bool recent) {
  const storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  if (recent) return storage->recent_contact_provider();
  return storage->local_contact_provider();
}

bool CanBeWrittenTo(const std::string& address) {
  constexpr size_t kLongestAddress = 254;  // that SMTP carries
  // An address that KeepVisible would alter is refused and not repaired, since the repaired one
  // would be a different address.
  return address.contains('@') && address.size() <= kLongestAddress && shared::KeepVisible(address) == address;
}

// The row stays for good, is searched at each key and goes into the user's own mails, but a stranger has chosen its
// name, and its date, which would keep it on top of the proposals.
void Tame(MatchContactResult* contact, int64_t now) {
  constexpr int kLongestName = 200;
  // Cut first, so that the cleaning works on a bounded text however long the name was.
  contact->Name = shared::KeepVisibleLine(shared::Utf16Prefix(contact->Name, kLongestName));
  // Whoever types that address would be offered this one.
  if (shared::NamesOtherAddress(contact->Name, contact->Email)) contact->Name.clear();
  // With now = 1000, a date of 5000 or 0 becomes 1000, while 900 stays.
  if (contact->Date <= 0 || contact->Date > now) contact->Date = now;
}

// Each contact once, with its latest date and its pinyin. QX_DB.
void MakeRows(Contacts* contacts) {
  std::erase_if(*contacts, [](const MatchContactResult& contact) {
    // The rows of an account that was deleted meanwhile would stay for ever.
    return !CanBeWrittenTo(contact.Email) || !storage::GetAccountStorage(contact.AccountId);
  });
  const int64_t now = platform::NowSeconds();
  // Must come before the sorting, because it changes names and dates, and both are compared there.
  for (MatchContactResult& contact : *contacts) Tame(&contact, now);
  const auto key = [](const MatchContactResult& contact) {
    return std::tie(contact.AccountId, contact.Email, contact.Name);
  };
  // Within one account, address and name the newest comes first, and unique keeps the first of
  // equals: of the dates 30 and 70, the row with 70 remains.
  std::ranges::sort(*contacts, [&](const MatchContactResult& a, const MatchContactResult& b) {
    return key(a) != key(b) ? key(a) < key(b) : a.Date > b.Date;
  });
  contacts->erase(std::ranges::unique(*contacts, {}, key).begin(), contacts->end());
  // Spelled last, so that dropped duplicates cost nothing.
  for (MatchContactResult& contact : *contacts) {
    shared::NameSpelling spelling = shared::SpellName(contact.Name);
    contact.Pinyin = std::move(spelling.full);
    contact.Initial = std::move(spelling.initials);
  }
}

void LimitContact() {
  if (storage::ContactAddressProvider* provider = GetProvider(true)) provider->KeepNewest(kMostRecentContacts);
}

entity::MailMetas SelectMails(int64_t account, int mailbox_type, const entity::MailMetas& mails) {
  return MailUtil::FilterMailsByMailbox(mails, {cache::GetMailboxByType(account, mailbox_type).Id}, true);
}

}  // namespace

void LocalContactsFlow::Insert(Contacts contacts, bool touch) {
  // An empty list starts neither a write nor the limit timer.
  if (contacts.empty()) return;
  pending_.push_back({touch, std::move(contacts)});
  DoNext();
}

void LocalContactsFlow::DoNext() {
  // While a write runs, batches stay in pending_; DidInsert comes back here for them.
  if (busy_) return;
  pending_.empty() ? DoLimit() : DoInsert();
}

void LocalContactsFlow::DoInsert() {
  // The task owns the batches and a copy of recent_ and does not touch the flow, so it can finish
  // even if the flow is gone. The exchange leaves the queue empty for new arrivals.
  auto write = [recent = recent_, batches = std::exchange(pending_, {})]() mutable {
    storage::ContactsStorage::GetInstance()->ExecuteInTransaction([&] {
      // Stops at the first batch that fails, and the whole transaction then reports failure.
      return std::ranges::all_of(batches, [&](Batch& batch) {
        MakeRows(&batch.contacts);
        // The current time goes along for a touched batch; without it, a known row keeps the later
        // of the two dates.
        return GetProvider(recent)->InsertAll(batch.contacts,
                                              batch.touch ? std::optional(platform::NowSeconds()) : std::nullopt);
      });
    });
  };
  // busy_ takes the result of posting, so the flow does not wait for a reply to a task that was
  // not accepted.
  busy_ = shared::PostTaskAndReply(shared::QX_DB, std::move(write), weak_.Bind([this] { DidInsert(); }));
}

void LocalContactsFlow::DidInsert() {
  busy_ = false;
  DoNext();
}

void LocalContactsFlow::DoLimit() {
  // Reached when no batch is waiting. The general flow has recent_ false and is not trimmed.
  if (recent_) limit_timer_.Start(limit_delay_ms_, [] { shared::PostTaskToDb(LimitContact); });
}

void RememberContactsOfListedMails(int64_t account, const entity::MailMetas& mails) {
  Contacts contacts;
  CollectMailAddresses(SelectMails(account, entity::kSent, mails), true, &contacts);
  // Passed as a copy, because the list is still needed: the senders from the inbox are added to it
  // below, and LocalContactsFlow gets both. The recent flow must see it before that, as it holds
  // just those whom the user wrote to.
  FlowManager::GetInstance()->Get<RecentContactsFlow>()->Insert(contacts, false);
  CollectMailAddresses(SelectMails(account, entity::kInbox, mails), false, &contacts);
  FlowManager::GetInstance()->Get<LocalContactsFlow>()->Insert(std::move(contacts), false);
}

void RememberContactsOfSentMails(const entity::MailMetas& mails) {
  Contacts contacts;
  CollectMailAddresses(mails, true, &contacts);
  FlowManager::GetInstance()->Get<RecentContactsFlow>()->Insert(contacts, true);
  FlowManager::GetInstance()->Get<LocalContactsFlow>()->Insert(std::move(contacts), true);
}

}  // namespace qx
