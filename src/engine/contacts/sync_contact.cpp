/*
 * Stores edited cards, deletes cards and reads stored ones back as the records that the cache
 * holds. Modify and Delele post their work to QX_DB; the replies update contacts and groups, ask
 * for a sync and call back. ReadStoredContact is the common way from a row to a record, for
 * contacts and groups alike. Failures end in one hook, which SetFailureHook installs.
 */
#include "engine/contacts/sync_contact.h"

#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact_flow.h"
#include "entity/vcard.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_factory.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

// The hook is made at the first call, so it may be set at any time during start. It is returned by
// reference so that SetFailureHook can replace it.
std::function<void()>& FailureHook() {
  static std::function<void()> hook;
  return hook;
}

// As an editor writes it, so that only what differs counts as changed.
std::string Rewrite(const std::string& text) {
  entity::ContactDetail detail;
  std::string card;
  // Text that cannot be parsed is compared as it stands.
  if (!vcard::ReadLines(text, &detail)) return text;
  vcard::WriteVCard(detail, &card);
  return card;
}

// 0: it was not stored.
int64_t SaveEditedCard(entity::VCard card, const std::string& original, StoredContacts* stored) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  entity::VCard old;
  if (!storage->vcard_provider()) return 0;
  if (card.CID > 0 && !storage->vcard_provider()->GetVCard(card.CID, &old)) {
    LOG(INFO) << "An edited contact has gone, and is stored anew, cid=" << card.CID;
    // With CID 0 it is saved as a new row. The old Etag belonged to the card under the old Href,
    // so both go.
    card.CID = 0;
    card.Etag.clear();
    card.Href = platform::NewGuid() + ".vcf";  // the old one may still have to be deleted there
  }
  if (card.CID > 0) {
    // `original` is the text that the editor began with. If the stored card still equals it, the
    // edited text can simply replace it. If the card has changed meanwhile, the edits are merged
    // into it, with `original` as the common base. Without an original there is no base, and the
    // edited text wins.
    if (!original.empty() && original != old.Raw) {
      card.Raw = vcard::MergeEdits(Rewrite(original), Rewrite(old.Raw), card.Raw);
    }
    // Taken from the stored row and not from the editor's card, since a sync may have renewed them
    // while the editor was open.
    card.Etag = old.Etag;
    card.Href = old.Href;
  }
  if (!storage->SaveContact(&card, true)) return 0;
  // The card is stored all the same, so its cid is returned; it is merely missing from the records
  // to show.
  if (!ReadStoredContact(card.CID, stored)) LOG(ERROR) << "Get contactex failed cid=" << card.CID << ".";
  return card.CID;
}

std::set<int64_t> GetSynchronisedBooks() {
  std::set<int64_t> books;
  if (cache::GetAppCloudCache()->HasAnyBinding()) books.insert(kLocalBook);
  for (const int64_t account : cache::GetAccountIds()) {
    if (cache::HasContactServer(account)) books.insert(account);
  }
  return books;
}

// A server may have a card of which it is not known, from an upload whose answer was lost: it is to be deleted there,
// too.
bool DeleteCards(const std::vector<int64_t>& cids, const std::set<int64_t>& books) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  return storage->ExecuteInTransaction([&] {
    std::vector<entity::VCard> doubtful;
    std::vector<int64_t> left_there;  // in the cloud account, to which the user is not logged in
    for (const int64_t cid : cids) {
      entity::VCard card;
      // Read before anything is deleted, because afterwards the row could no longer be found.
      const bool is_stored = storage->vcard_provider()->GetVCard(cid, &card);
      if (is_stored && card.AccountId == kLocalBook && !books.contains(kLocalBook)) left_there.push_back(cid);
      // A Href without an Etag means that no answer from the server has confirmed the upload.
      if (is_stored && card.Etag.empty() && !card.Href.empty() && books.contains(card.AccountId)) {
        card.Status = entity::kCardToBeDeleted;
        doubtful.push_back(std::move(card));
      }
    }
    // The doubtful cards must be saved after the deletion, or it would remove their rows again.
    // The first step that fails ends the chain, and the transaction reports failure.
    return storage->DeleteContacts(left_there, true) && storage->DeleteContacts(cids, false) &&
           std::ranges::all_of(doubtful, [&](entity::VCard& card) { return storage->vcard_provider()->Save(&card); });
  });
}

}  // namespace

// Appends one record to the groups or to the contacts, as the row's type demands. When it returns
// false, `stored` is unchanged. The members of a group come from its parsed card, so a group fails
// if that card cannot be read.
bool ReadStoredContact(int64_t cid, StoredContacts* stored) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  storage::ContactExProvider* const provider = storage->contact_ex_provider();
  const auto info = std::make_shared<ContactInfo>();
  entity::ContactEx& row = info->contact;
  if (!provider || !provider->GetByCid(cid, &row)) return false;
  if (row.ContactType == entity::kContactGroup) {
    entity::VCard card;
    if (!storage->vcard_provider()->GetVCard(cid, &card)) return false;
    const auto detail = storage->MakeContactDetail(&card);
    if (!detail) return false;
    stored->groups.push_back(
        std::make_shared<GroupInfo>(GroupInfo{row.Uid, row.Name, row.AccountId, cid, detail->GetMembers()}));
    return true;
  }
  if (!provider->GetEmailsByCid(cid, &info->emails)) return false;
  stored->contacts.push_back(info);
  return true;
}

void SyncContact::Delele(const std::vector<int64_t>& cids, std::function<void()> callback) {
  std::set<int64_t> accounts;
  for (const int64_t cid : cids) {
    const ContactInfoPtr contact = cache::GetContactsCache()->FindContactById(cid);
    const GroupInfoPtr group = cache::GetContactsCache()->GetGroup(cid);
    // The accounts are looked up now, while the cache still has the entries. A cid that it does
    // not know adds no account but is deleted all the same.
    if (contact || group) accounts.insert(contact ? contact->contact.AccountId : group->account_id);
  }
  shared::PostTaskForResult(
      shared::QX_DB, [cids, books = GetSynchronisedBooks()] { return DeleteCards(cids, books); },
      [cids, accounts, callback = std::move(callback)](bool deleted) {
        if (deleted) {
          SyncContactService::SyncLater(accounts);
          // The list may mix contacts and groups, so both updates get all of it.
          ContactFactory::UpdateContactViews(cids, {});
          ContactFactory::UpdateGroups(cids, {});
        } else {
          LOG(ERROR) << "Delete contacts failed.";
          TellFailure();
        }
        // Called after a failure as well, and not told which it was.
        if (callback) callback();
      });
}

void SyncContact::Modify(const entity::VCardPtr& vcard, std::function<void(int64_t cid)> callback,
                         const std::string& original) {
  // The task returns just the cid, so the records travel in this shared object. The reply reads
  // them after the task has ended, which needs no lock.
  const auto stored = std::make_shared<StoredContacts>();
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return SaveEditedCard(*vcard, original, stored.get()); },
      [stored, callback = std::move(callback)](int64_t cid) {
        if (!stored->contacts.empty()) ContactFactory::UpdateContactViews({}, stored->contacts);
        if (!stored->groups.empty()) ContactFactory::UpdateGroups({}, stored->groups);
        SyncContactService::SyncLater(*stored);
        if (callback) callback(cid);
        // After a failure the callback hears of it first, with 0, and then the hook.
        if (cid == 0) TellFailure();
      });
}

void SyncContact::SetFailureHook(std::function<void()> hook) {
  FailureHook() = std::move(hook);
}

void SyncContact::TellFailure() {
  if (FailureHook()) FailureHook()();
}

}  // namespace qx
