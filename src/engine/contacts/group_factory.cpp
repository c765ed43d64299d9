/*
 * Changes the groups and contacts of the address book by posting work to QX_DB and showing what
 * that work has stored. The work functions fill a StoredContacts, which ShowStored hands to the
 * views, the observers and the sync service; an empty one counts as failure. Reading the whole
 * book goes another way: ReadAddressBook builds it from the tables, and the reply replaces the
 * cached groups and contacts without a sync. AccountWatch remembers that a reading was asked for,
 * and repeats it when accounts come or go.
 */
#include "engine/contacts/group_factory.h"

#include <map>
#include <memory>
#include <utility>

#include "engine/contacts/enterprise_book.h"
#include "engine/contacts/group_card.h"
#include "engine/contacts/sync_contact_flow.h"
#include "entity/vcard.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_factory.h"
#include "model/lookup/contact_order.h"
#include "model/notify/delegates.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

using entity::ContactDetail;
using Edit = std::function<void(ContactDetail* card)>;

void TellContactsChanged() {
  notify::ContactsNotification::GetList()->Notify(&notify::ContactsNotification::Observer::OnContactsChanged);
}

// What the user has changed shows, and goes to its server.
void ShowStored(const StoredContacts& stored) {
  // The first argument takes the cids of deleted cards, the second the records that were stored;
  // nothing is deleted on this path.
  if (!stored.contacts.empty()) ContactFactory::UpdateContactViews({}, stored.contacts);
  if (!stored.groups.empty()) ContactFactory::UpdateGroups({}, stored.groups);
  // The work functions return no error of their own, so two empty lists stand for failure. Work
  // that has nothing to do must therefore not be posted, or the user is told of a failure.
  if (stored.contacts.empty() && stored.groups.empty()) return SyncContact::TellFailure();
  TellContactsChanged();
  SyncContactService::SyncLater(stored);
}

// All edits run in one task, in the order of their cids, but each stands alone: a group that fails
// is logged and the next one is still tried. ShowStored tells of a failure when nothing at all was
// stored.
void EditGroups(std::map<int64_t, Edit> edits) {
  const auto work = [edits = std::move(edits)] {
    StoredContacts stored;
    for (const auto& [cid, edit] : edits) {
      if (!EditGroupCard(cid, edit, &stored)) LOG(ERROR) << "Group was not changed, cid=" << cid;
    }
    return stored;
  };
  shared::PostTaskForResult(shared::QX_DB, work, ShowStored);
}

// Reading the address book.

class AccountWatch {
 public:
  AccountWatch() {
    // Adding and removing share one handler. Before the first reading it does nothing, as that
    // reading will take the accounts that are active by then.
    accounts_.OnAccountAdded = accounts_.OnAccountRemoved = [this](const entity::AccountMeta&) {
      if (is_read) GroupFactory::CreateGroupAndContact();
    };
  }
  // Set when a reading starts, not when it ends, so that EnsureGroupAndContact does not start a
  // second one while the first is under way.
  bool is_read = false;

 private:
  notify::AccountNotificationDelegate accounts_;
};

StoredContacts ReadAddressBook(const std::set<int64_t>& accounts) {
  StoredContacts book;
  storage::ContactExProvider* const provider = storage::ContactsStorage::GetInstance()->contact_ex_provider();
  std::vector<entity::ContactEx> groups, contacts;
  std::vector<std::pair<int64_t, std::string>> addresses;
  if (!provider || !provider->GetContactsByType(entity::kContactGroup, &groups) ||
      !provider->GetAllContacts(&contacts) || !provider->GetContactEmails(&addresses)) {
    LOG(ERROR) << "Read address book failed.";
    return book;
  }
  // Groups of all accounts are read here and sorted out at the end, because whether one stays can
  // depend on the contacts. The member list stands in the card, so each group needs
  // ReadStoredContact; one whose card cannot be read is left out.
  for (const entity::ContactEx& group : groups) {
    if (!group.Uid.empty()) ReadStoredContact(group.CID, &book);
  }
  // One query brings the addresses of all contacts, and they are joined by cid in memory instead
  // of being asked for contact by contact.
  std::map<int64_t, std::vector<std::string>> emails;
  for (auto& [cid, address] : addresses) emails[cid].push_back(std::move(address));
  for (entity::ContactEx& row : contacts) {
    if (!accounts.contains(row.AccountId)) continue;
    const auto info = std::make_shared<ContactInfo>();
    // Name and CID must be used before the row is moved into the record below.
    info->pinyin = GetNamePinyin(row.Name);
    info->emails = std::move(emails[row.CID]);
    info->contact = std::move(row);
    book.contacts.push_back(info);
  }
  // These are views into the strings that book.contacts holds, so the contacts must stay unchanged
  // while the set is in use.
  std::set<std::string_view> uids;
  for (const ContactInfoPtr& info : book.contacts) uids.insert(info->contact.Uid);
  // A group stays if its account is in the set or at least one member was read. Say account 7 is
  // not in the set and its group has members a and b: with b read from account 3 it stays, with
  // neither read it goes. A group without members goes with its account.
  std::erase_if(book.groups, [&](const GroupInfoPtr& group) {  // gone with its account
    return !accounts.contains(group->account_id) &&
           std::ranges::none_of(group->members, [&](const std::string& uid) { return uids.contains(uid); });
  });
  return book;
}

// New cards.

StoredContacts StoreNewGroup(const std::string& name, const std::set<std::string>& members, int64_t book) {
  StoredContacts stored;
  // Failure is seen by stored.groups staying empty, which the reply in CreateGroup checks.
  CreateGroupCard(name, members, &stored, book);
  return stored;
}

// False: the copy was not stored. One that cannot be read, or has no name, is left out.
bool CopyContact(storage::ContactsStorage* storage, int64_t cid, StoredContacts* stored) {
  entity::VCard row;
  // True, since one bad card must not undo the copies of the others.
  if (!storage->vcard_provider()->GetVCard(cid, &row)) return true;
  const auto card = storage->MakeContactDetail(&row);
  if (!card || card->fn.value.empty()) return true;
  // Groups name their members by UID, so a copy with the old one could not be told from its
  // source.
  const std::string uid = platform::NewGuid();
  card->SetUid(uid);
  card->grouping = {};
  card->others.clear();  // they are the other book's
  // The right side is built before it is assigned, so AccountId still comes from the source.
  // Fields that are not named, such as CID and Etag, get their defaults, and the row no longer
  // refers to the source card. Raw is among them, so it has to be written afterwards.
  row = {.AccountId = row.AccountId,
         .Status = entity::kCardToBeUploaded,
         .Type = entity::kPersonalContact,
         .Href = uid + ".vcf"};
  vcard::WriteVCard(*card, &row.Raw);
  // The new row has its CID from SaveContact, so it can be read back only after that.
  return storage->SaveContact(&row, false) && ReadStoredContact(row.CID, stored);
}

StoredContacts CopyAll(const std::set<int64_t>& cids, int64_t group) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  StoredContacts stored;
  // The copies and the change of the group share one transaction. `stored` fills up while it runs
  // and may name rows that are then rolled back; that is why a failure returns an empty result and
  // not `stored`.
  const bool copied = storage->vcard_provider() && storage->ExecuteInTransaction([&] {
    for (const int64_t cid : cids) {
      if (!CopyContact(storage, cid, &stored)) return false;
    }
    if (group <= 0 || stored.contacts.empty()) return true;
    // EditGroupCard gets `stored` as its output, so the edit walks over a list of its own.
    const ContactInfos copies = stored.contacts;
    return EditGroupCard(
        group,
        [&](ContactDetail* card) {
          for (const ContactInfoPtr& copy : copies) card->AddMember(copy->contact.Uid);
        },
        &stored);
  });
  if (copied) return stored;
  LOG(ERROR) << "Copy contacts failed, group " << group;
  return {};
}

}  // namespace

void GroupFactory::EnsureGroupAndContact() {
  if (!platform::Lazy<AccountWatch>::Get()->is_read) CreateGroupAndContact();
}

void GroupFactory::CreateGroupAndContact(std::function<void()> done) {
  platform::Lazy<AccountWatch>::Get()->is_read = true;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (account->config.Enterprise) LoadEnterpriseBook(account->meta.id);
  }
  // The account ids are taken while the lambda is made, on the calling thread, so the database
  // task works on a fixed set.
  shared::PostTaskForResult(
      shared::QX_DB, [accounts = cache::GetActiveAccountIds(true)] { return ReadAddressBook(accounts); },
      [done = std::move(done)](const StoredContacts& book) {
        // Groups and contacts are both replaced before the observers hear of it, and `done` comes
        // last, so whoever is called finds the new book in the cache.
        cache::GetContactsCache()->ResetGroups(book.groups);
        cache::GetContactsCache()->ResetContacts(book.contacts);
        TellContactsChanged();
        if (done) done();
      });
}

void GroupFactory::CreateGroup(const std::string& name, std::set<std::string> members, CreatedCallback created,
                               int64_t book) {
  shared::PostTaskForResult(
      shared::QX_DB, [name, members = std::move(members), book] { return StoreNewGroup(name, members, book); },
      [created = std::move(created)](const StoredContacts& stored) {
        const GroupInfoPtr group = stored.groups.empty() ? nullptr : stored.groups.front();
        if (!group) LOG(ERROR) << "Create group failed.";
        // Shown before the callback runs, so that its receiver can already look the group up.
        // After a failure the hook is told here, and the callback then gets 0 and null.
        ShowStored(stored);
        if (created) created(group ? group->cid : 0, group);
      });
}

void GroupFactory::ModifyGroup(int64_t cid, const std::string& name) {
  EditGroups({{cid, [name](ContactDetail* card) {
                 card->SetFormattedName(name);
                 card->SetName(name);
               }}});
}

void GroupFactory::RemoveGroup(int64_t cid) {
  SyncContact::Delele({cid}, {});
}

void GroupFactory::AddContacts(int64_t cid, std::set<int64_t> contacts) {
  const auto add = [cid, contacts = std::move(contacts)] {
    StoredContacts stored;
    std::set<std::string> uids;
    // EnsureContactUid gets `stored` too, so a contact that receives its UID here is shown and
    // synchronised together with the group. The UIDs must exist before the group's card can name
    // them.
    for (const int64_t contact : contacts) uids.insert(EnsureContactUid(contact, &stored));
    const bool added = EditGroupCard(
        cid, [&uids](ContactDetail* card) { AddGroupMembers(uids, card); }, &stored);
    if (!added) LOG(ERROR) << "Group was not changed, cid=" << cid;
    return stored;
  };
  shared::PostTaskForResult(shared::QX_DB, add, ShowStored);
}

void GroupFactory::DelMembers(int64_t cid, std::set<std::string> members) {
  EditGroups({{cid, [members = std::move(members)](ContactDetail* card) {
                 for (const std::string& member : members) RemoveGroupMember(member, card);
               }}});
}

// Applies the difference between `before` and `members` to the card as it is now. Say the user saw
// {a, b} and chose {b, c}, while d has joined: a is erased, c is added, d stays, which gives {b,
// c, d}. Had b been removed meanwhile, it would stay away, because the user did not add it.
void GroupFactory::SetMembers(int64_t cid, std::set<std::string> before, std::set<std::string> members) {
  EditGroups({{cid, [before = std::move(before), members = std::move(members)](ContactDetail* card) {
                 std::erase_if(card->members, [&](const entity::ContactDetailItem& member) {
                   return before.contains(member.value) && !members.contains(member.value);
                 });
                 // Read after the erasing, so that a member who was added elsewhere in the
                 // meantime is not entered twice.
                 const std::set<std::string> stored = card->GetMembers();
                 for (const std::string& member : members) {
                   if (!before.contains(member) && !stored.contains(member)) card->AddMember(member);
                 }
               }}});
}

void GroupFactory::MemberChange(const std::string& member, std::set<int64_t> joined, std::set<int64_t> left) {
  std::map<int64_t, Edit> edits;
  for (const int64_t cid : joined) edits[cid] = [member](ContactDetail* card) { AddGroupMembers({member}, card); };
  // Comes second and overwrites: with joined {4, 5} and left {5}, the member is added to 4 and
  // removed from 5.
  for (const int64_t cid : left) edits[cid] = [member](ContactDetail* card) { RemoveGroupMember(member, card); };
  // Without edits the result would be empty, and ShowStored would take that for a failure.
  if (!edits.empty()) EditGroups(std::move(edits));
}

void GroupFactory::CopyContacts(std::set<int64_t> cids, int64_t group) {
  if (cids.empty()) return;
  shared::PostTaskForResult(
      shared::QX_DB, [cids = std::move(cids), group] { return CopyAll(cids, group); }, ShowStored);
}

}  // namespace qx
