/*
 * Merges contacts that are stored more than once, in the database first and then in the contacts
 * cache. The sets come from the caller or from FindDuplicates. BatchMerge takes a batch of them at
 * a time to QX_DB, where MergeAll runs, and returns to the UI thread for DidMerge, until none
 * waits. Each person has a transaction of his own, so a failure costs only that person his merge.
 * Within it the kept card is saved before the others are deleted, and the groups come last, since
 * they need its UID.
 */
#include "engine/contacts/contact_merger.h"

#include <deque>
#include <map>

#include "engine/contacts/address_books.h"
#include "engine/contacts/contact_import.h"
#include "entity/vcard.h"
#include "model/lookup/contact_factory.h"
#include "model/lookup/contact_order.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace storage {
namespace {

struct Card {
  entity::VCard row;
  std::unique_ptr<entity::ContactDetail> detail;  // null: it is gone, or cannot be read
};

// The groups that name a UID, by its account and the UID.
using Memberships = std::map<std::pair<int64_t, std::string>, std::set<int64_t>>;

struct Merged {
  std::vector<int64_t> removed;
  qx::ContactInfos contacts;
  std::map<int64_t, qx::GroupInfoPtr> groups;  // by contact id
};

Card ReadCard(ContactsStorage* storage, int64_t cid) {
  Card card;
  if (storage->vcard_provider()->GetVCard(cid, &card.row)) card.detail = storage->MakeContactDetail(&card.row);
  return card;
}

// Parses the new text before it is stored: what cannot be read back gives false, and nothing is
// written. Afterwards row and detail say the same.
bool SaveCard(ContactsStorage* storage, std::string text, Card* card) {
  card->row.Raw = std::move(text);
  card->row.Status = entity::kCardToBeUploaded;
  card->detail = storage->MakeContactDetail(&card->row);
  return card->detail && storage->SaveContact(&card->row, false);
}

// Who asks knows the contacts from the cache, and may be behind.
std::vector<Card> ReadMergeableCards(ContactsStorage* storage, const std::vector<int64_t>& cids) {
  std::vector<Card> cards;
  // The set drops ids given twice; else a card would be merged with itself and then deleted. It
  // also sorts: of 9, 3 and 7, card 3 is read first, and if it is usable its account decides. If 9
  // is in another account, it is left out.
  for (const int64_t cid : std::set(cids.begin(), cids.end())) {
    Card card = ReadCard(storage, cid);
    if (!card.detail || card.row.Type != entity::kPersonalContact) continue;
    if (cards.empty() || card.row.AccountId == cards.front().row.AccountId) cards.push_back(std::move(card));
  }
  // Other clients merge the same cards. If each kept another one, both would be deleted. They do not know one that was
  // never on the server.
  std::ranges::stable_sort(cards, {}, [](const Card& card) { return std::pair(card.row.Etag.empty(), card.row.Href); });
  // Whom an import has brought before the server was known may have another number there. Where there are more of that
  // name, their numbers tell who is who.
  const bool may_have_changed = cards.size() == 2 && !cards[0].row.Etag.empty() && cards[1].row.Etag.empty() &&
                                cards[1].row.MergeTag == qx::kBrought;
  // Each is compared with all others. What is too much for once waits for the next time.
  constexpr size_t kMostTraits = 200;
  // The first card gets in, since there is nobody yet to differ from, so the front of the result
  // is the front of the sorted cards. A card that is left out stays as it is: MergeContacts
  // deletes only from what is returned here.
  std::vector<Card> person;
  std::set<vcard::Traits> known;
  for (Card& card : cards) {
    vcard::Traits traits(card.row.Raw);
    if (may_have_changed) traits.telephones().clear();
    const auto is_other = [&](const vcard::Traits& one) { return vcard::AreOfTwo(one, traits); };
    // Known traits were compared when they came in, so a card that has the same ones passes, even
    // when known is full.
    if (!known.contains(traits) && (known.size() == kMostTraits || std::ranges::any_of(known, is_other))) continue;
    known.insert(traits);
    person.push_back(std::move(card));
  }
  return person;
}

// The cache need not have all groups, and one that is overlooked would lose its member.
Memberships ReadMemberships(ContactsStorage* storage) {
  std::map<int64_t, std::string> groups;
  if (storage->contact_ex_provider()) storage->contact_ex_provider()->GetUidsByType(true, &groups);
  Memberships memberships;
  for (const auto& [cid, uid] : groups) {
    const Card group = ReadCard(storage, cid);
    if (!group.detail) continue;
    for (const auto& member : group.detail->members) memberships[{group.row.AccountId, member.value}].insert(cid);
  }
  return memberships;
}

// Puts uid in the place of old_uids in one group. It reads the group anew, as the memberships were
// read before the batch began: when two people of a batch are in one group, the second must work
// on the text that the first has left. A group that has gone is no failure, and one without an old
// member is not written.
bool ReplaceMembers(ContactsStorage* storage, int64_t cid, const std::set<std::string>& old_uids,
                    const std::string& uid, Merged* merged) {
  Card group = ReadCard(storage, cid);
  if (!group.detail || group.row.Type != entity::kContactGroup) return true;
  const auto is_replaced = [&](const entity::ContactDetailItem& member) { return old_uids.contains(member.value); };
  if (std::ranges::none_of(group.detail->members, is_replaced)) return true;
  entity::ContactEx row;
  if (!SaveCard(storage, vcard::ReplaceMembers(group.row.Raw, old_uids, uid), &group) ||
      !storage->contact_ex_provider()->GetByCid(cid, &row)) {
    return false;
  }
  merged->groups[cid] =
      std::make_shared<qx::GroupInfo>(qx::GroupInfo{row.Uid, row.Name, row.AccountId, cid, group.detail->GetMembers()});
  return true;
}

// Merges one person; false makes the transaction fail. merged must come in empty, because its
// removed is the very list that is deleted.
bool MergeContacts(ContactsStorage* storage, const DuplicateContacts& person, const Memberships& memberships,
                   Merged* merged) {
  std::vector<Card> cards = ReadMergeableCards(storage, person.contacts);
  if (cards.size() < 2) return true;
  Card& kept = cards.front();
  // These are views into cards, which must not change before MergeCards has run.
  std::vector<std::string_view> texts;
  std::set<std::string> old_uids;
  std::set<int64_t> groups = person.groups;
  for (size_t i = 1; i < cards.size(); ++i) {
    texts.push_back(cards[i].row.Raw);
    old_uids.insert(cards[i].detail->uid.value);
    merged->removed.push_back(cards[i].row.CID);
    for (const int64_t account : {kept.row.AccountId, qx::kLocalBook}) {  // its groups hold contacts of all accounts
      const auto named = memberships.find({account, cards[i].detail->uid.value});
      if (named != memberships.end()) groups.insert(named->second.begin(), named->second.end());
    }
  }
  const auto info = std::make_shared<qx::ContactInfo>();
  merged->contacts.push_back(info);
  std::string text = vcard::MergeCards(kept.row.Raw, texts);
  // Both texts come from MergeCards, so what it does to a card on its own does not count as a
  // difference. If the others add nothing, the kept card is neither saved nor marked for upload.
  const bool lacks_nothing = text == vcard::MergeCards(kept.row.Raw, {});
  // The chain stops at the first failure, and its order matters: info is read after the save, so
  // that the cache gets the merged contact, and the groups come after info, whose Uid they take.
  return (lacks_nothing || SaveCard(storage, std::move(text), &kept)) &&
         storage->DeleteContacts(merged->removed, false) &&
         storage->contact_ex_provider()->GetByCid(kept.row.CID, &info->contact) &&
         storage->contact_ex_provider()->GetEmailsByCid(kept.row.CID, &info->emails) &&
         std::ranges::all_of(groups, [&](int64_t group) {
           return ReplaceMembers(storage, group, old_uids, info->contact.Uid, merged);
         });
}

Merged MergeAll(const std::vector<DuplicateContacts>& duplicates) {
  ContactsStorage* const storage = ContactsStorage::GetInstance();
  const Memberships memberships = ReadMemberships(storage);
  Merged all;
  for (const DuplicateContacts& person : duplicates) {
    // A new one for each person: what a failed transaction has listed must not reach the cache,
    // nor be deleted along with the next person.
    Merged one;
    if (!storage->ExecuteInTransaction([&] { return MergeContacts(storage, person, memberships, &one); })) {
      LOG(ERROR) << "Merge contacts failed.";
      continue;
    }
    all.removed.insert(all.removed.end(), one.removed.begin(), one.removed.end());
    all.contacts.insert(all.contacts.end(), one.contacts.begin(), one.contacts.end());
    // A later entry replaces an earlier one and holds its changes too, as ReplaceMembers starts
    // from the stored group. Two people in group 40 give one entry with both.
    for (const auto& [cid, group] : one.groups) all.groups[cid] = group;
  }
  return all;
}

// A set, so that neither order nor repetition counts; the numbers must be equal as strings. Having
// no number is a key as well, and matches others without one. The card must have its detail.
std::set<std::string> GetTelephones(const Card& card) {
  std::set<std::string> telephones;
  for (const auto& tel : card.detail->tels) telephones.insert(tel.value);
  return telephones;
}

// Without an address a name says little. But who was brought here while the server was away, and says nothing that one
// of his name and telephones there does not, is that one.
void FindNamesakes(ContactsStorage* storage, const qx::ContactInfos& people, std::vector<DuplicateContacts>* found) {
  std::map<std::pair<int64_t, std::string>, std::vector<int64_t>> names;
  for (const qx::ContactInfoPtr& person : people) {
    if (person->emails.empty()) names[{person->contact.AccountId, person->contact.Name}].push_back(person->contact.CID);
  }
  for (const auto& [name, cids] : names) {
    if (cids.size() < 2 || name.second.empty()) continue;
    std::vector<Card> fresh;
    std::map<std::set<std::string>, std::vector<Card>> there;
    for (const int64_t cid : cids) {
      Card card = ReadCard(storage, cid);
      if (!card.detail) continue;
      card.row.Etag.empty() ? fresh.push_back(std::move(card)) : there[GetTelephones(card)].push_back(std::move(card));
    }
    for (const Card& card : fresh) {
      const std::vector<Card>& known = there[GetTelephones(card)];
      const auto same = std::ranges::find_if(known, [&](const Card& one) {
        return vcard::MergeCards(one.row.Raw, {card.row.Raw}) == vcard::MergeCards(one.row.Raw, {});
      });
      // Two fresh cards may match the same known one, as 12 with 30 and 12 with 31. Both sets then
      // keep 12, since ReadMergeableCards puts cards with an Etag first.
      if (same != known.end()) found->push_back({{same->row.CID, card.row.CID}, {}});
    }
  }
}

// In the cache are only those that a window has listed. On QX_DB.
std::vector<DuplicateContacts> FindDuplicates() {
  ContactsStorage* const storage = ContactsStorage::GetInstance();
  ContactExProvider* const provider = storage->contact_ex_provider();
  std::vector<entity::ContactEx> contacts;
  if (provider) provider->GetContactsByType(entity::kPersonalContact, &contacts);
  qx::ContactInfos people;
  for (const entity::ContactEx& contact : contacts) {
    const auto person = std::make_shared<qx::ContactInfo>();
    person->contact = contact;
    provider->GetEmailsByCid(contact.CID, &person->emails);
    people.push_back(person);
  }
  std::vector<DuplicateContacts> duplicates;
  for (std::vector<int64_t>& cids : qx::FindDuplicateContacts(people)) duplicates.emplace_back(std::move(cids));
  // This may name a contact that is in a set already. MergeContacts reads the cards again, so one
  // that is gone by then drops out.
  FindNamesakes(storage, people, &duplicates);
  return duplicates;
}

// Merges a few sets at a time: an address book that was imported twice must keep neither the mail nor the end of the
// program waiting. UI thread.
class BatchMerge : public std::enable_shared_from_this<BatchMerge> {
 public:
  BatchMerge(const std::vector<DuplicateContacts>& duplicates, ContactMerger::MergeCallback callback)
      : waiting_(duplicates.begin(), duplicates.end()), callback_(std::move(callback)) {}

  // 45 sets run as 20, 20 and 5. An empty list takes one round too, so that the callback is still
  // called.
  void DoMerge() {
    constexpr size_t kAtOnce = 20;
    const auto end = waiting_.begin() + std::min(kAtOnce, waiting_.size());
    std::vector<DuplicateContacts> some(waiting_.begin(), end);
    waiting_.erase(waiting_.begin(), end);
    // Between rounds only the task's reply holds the object, which therefore lives until a round
    // posts no further one.
    shared::PostTaskForResult(
        shared::QX_DB, [some = std::move(some)] { return MergeAll(some); },
        [self = shared_from_this()](const Merged& merged) { self->DidMerge(merged); });
  }

 private:
  void DidMerge(const Merged& merged) {
    removed_.insert(removed_.end(), merged.removed.begin(), merged.removed.end());
    for (const qx::ContactInfoPtr& info : merged.contacts) kept_.push_back(info->contact.CID);
    qx::GroupInfos groups;
    for (const auto& [cid, group] : merged.groups) {
      groups_.insert(cid);
      groups.push_back(group);
    }
    qx::ContactFactory::UpdateContactViews(merged.removed, merged.contacts);
    qx::ContactFactory::UpdateGroups({}, groups);
    if (!waiting_.empty()) return DoMerge();
    if (callback_) callback_(removed_, kept_, {groups_.begin(), groups_.end()});
  }

  std::deque<DuplicateContacts> waiting_;
  const ContactMerger::MergeCallback callback_;
  std::vector<int64_t> removed_, kept_;
  std::set<int64_t> groups_;
};

}  // namespace

void ForgetCollectedAddress(const std::string& address, bool from_local, bool from_recent, std::function<void()> done) {
  const auto remove = [=] {
    if (address.empty() || !(from_local || from_recent)) return;
    ContactsStorage* const storage = ContactsStorage::GetInstance();
    // Both or neither: if the second deletion fails, the first does not stay. The caller's done is
    // called after a failure too, and does not learn of it.
    const bool deleted = storage->ExecuteInTransaction([&] {
      return (!from_local || storage->local_contact_provider()->Delete(address, std::nullopt)) &&
             (!from_recent || storage->recent_contact_provider()->Delete(address, std::nullopt));
    });
    if (!deleted) LOG(ERROR) << "Delete collected contact failed.";
  };
  shared::PostTaskAndReply(shared::QX_DB, remove, [done = std::move(done)] {
    if (done) done();
  });
}

void ContactMerger::BatchMergeContacts(const std::vector<DuplicateContacts>& duplicates, MergeCallback callback) {
  std::make_shared<BatchMerge>(duplicates, std::move(callback))->DoMerge();
}

void ContactMerger::MergeContacts(MergeCallback callback) {
  struct Waiters {
    std::vector<MergeCallback> callbacks;  // none: no merge runs
  };
  Waiters* const waiters = platform::Lazy<Waiters>::Get();
  // Even an empty callback is queued, because the length of the list says whether a merge runs.
  // Only the first in it starts one.
  waiters->callbacks.push_back(std::move(callback));
  if (waiters->callbacks.size() > 1) return;
  using Ids = std::vector<int64_t>;
  const auto tell = [](const Ids& removed, const Ids& merged, const Ids& groups) {
    // The list is emptied before anybody is told. A waiter that asks for a merge from within its
    // callback then starts a new one, rather than joining one that is over.
    for (const MergeCallback& waiter : std::exchange(platform::Lazy<Waiters>::Get()->callbacks, {})) {
      if (waiter) waiter(removed, merged, groups);
    }
  };
  shared::PostTaskForResult(shared::QX_DB, FindDuplicates, [tell](const std::vector<DuplicateContacts>& duplicates) {
    BatchMergeContacts(duplicates, tell);
  });
}

}  // namespace storage
