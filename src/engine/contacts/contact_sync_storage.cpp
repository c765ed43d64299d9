/*
 * Brings the cards in the database and those of a CardDAV server together, and reports the outcome
 * on the way back from QX_DB. Changes to cards go through Change, so one call is one transaction
 * that succeeds or fails as a whole. The state of a card lies in three things: its status, its
 * etag, which is empty while the server is not known to have it, and its base, the server's text
 * that the user's pending edits are compared with. WillUpload belongs before an upload and
 * DidUpload after it. SaveConfig stands apart: it keeps the path and ctag of the book.
 */
#include "engine/contacts/contact_sync_context.h"
#include "engine/contacts/group_card.h"
#include "entity/vcard.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

constexpr char kErrorDomain[] = "CardDAV Error Domain";

using storage::ContactsStorage;

// Runs `work` on QX_DB in one transaction. `description`: what the error says.
void Change(std::function<bool(ContactsStorage*)> work, uint32_t code, const char* description, DoneCallback done) {
  // Without a vCard provider `work` is not run and the change counts as failed, so the functions
  // passed in use vcard_provider() without a check of their own.
  const auto run = [work = std::move(work)] {
    ContactsStorage* const storage = ContactsStorage::GetInstance();
    return storage->vcard_provider() && storage->ExecuteInTransaction([&] { return work(storage); });
  };
  // Only the pointer `description` is copied into the callback, not its text, so it has to be a
  // literal or something else that outlives the task.
  shared::PostTaskForResult(shared::QX_DB, run, [=](bool changed) {
    done(changed ? nullptr : shared::MakeDatabaseError(code, kErrorDomain, description));
  });
}

// The server's card with what the user has done to ours since both were alike. When it has that already they are in
// step.
void JoinEdits(const std::string& base, const std::string& edited, entity::VCard* card) {
  // With a base, the user's edits can be told from the server's. Without one there is nothing to
  // compare with, and both cards are merged as they stand.
  std::string joined =
      base.empty() ? vcard::MergeCards(card->Raw, {edited}) : vcard::MergeEdits(base, card->Raw, edited);
  // The server's card is put through MergeCards with nothing to add before it is compared, so that
  // a difference which MergeCards itself makes in the text does not count as an edit and cause an
  // upload.
  if (joined == vcard::MergeCards(card->Raw, {})) return;
  card->Raw = std::move(joined);
  card->Status = entity::kCardToBeUploaded;
}

// The copy starts as a person, so kContactGroup can only come from the text of the card. The Type
// that `card` has is not asked.
bool IsGroup(const ContactsStorage* storage, const entity::VCard& card) {
  entity::VCard read = {.Type = entity::kPersonalContact, .Raw = card.Raw};
  return storage->MakeContactDetail(&read) && read.Type == entity::kContactGroup;
}

// `card` is new here. When it is a group, and one of the same name was made here that has never been there, the user
// means one of both.
void JoinNewGroup(const ContactsStorage* storage, entity::VCard* card) {
  if (card->Type == entity::kEnterpriseContact) return;
  entity::VCard group = *card;
  const auto there = storage->MakeContactDetail(&group);
  if (!there || group.Type != entity::kContactGroup) return;
  std::vector<entity::VCard> ours;
  storage->vcard_provider()->GetVCardsOfAccount(card->AccountId, false, entity::kCardToBeUploaded, true, &ours);
  for (entity::VCard& one : ours) {
    // A group with an etag has its own counterpart on the server already and must not be joined
    // with another one.
    if (one.Type != entity::kContactGroup || !one.Etag.empty()) continue;
    const auto here = storage->MakeContactDetail(&one);
    if (!here || here->fn.value != there->fn.value) continue;
    // With the CID of our group the save replaces that row instead of adding a second group. The
    // members are united: {a, b} here and {b, c} there give b, c and a, and the result has to be
    // uploaded.
    card->CID = one.CID;
    card->Status = entity::kCardToBeUploaded;
    AddGroupMembers(here->GetMembers(), there.get());
    return vcard::WriteVCard(*there, &card->Raw);
  }
}

// CID is 0 for a card that is new here. False makes the whole transaction fail, so a card that
// needs nothing more returns true.
bool TakeServerCard(ContactsStorage* storage, entity::VCard card, StoredContacts* stored) {
  storage::VCardSyncProvider* const provider = storage->vcard_provider();
  std::string etag;
  entity::VCard old;
  if (card.CID > 0 && !provider->GetEtag(card.CID, &etag)) return true;  // its account has just gone
  card.Status = entity::kCardInStep;
  // Taken before the merges below change card.Raw, since the base has to be the text as the server
  // has it.
  const std::string there = card.Raw;
  const bool is_here = card.CID > 0 && provider->GetVCard(card.CID, &old);
  // Deleted before it was known that the server has it: it still has to go there.
  if (card.CID > 0 && !is_here && etag.empty()) return provider->SetEtag(card.CID, card.Etag);
  if (is_here) {
    // A telephone that takes the group for a person may have stored it as one.
    const bool lost_members = old.Type == entity::kContactGroup && !IsGroup(storage, card);
    // A group that lost its members is merged even when nothing was edited here. It is merged
    // without a base, because compared with one the missing lines would look like a deletion made
    // on the server.
    if (lost_members || old.Status == entity::kCardToBeUploaded) {
      JoinEdits(lost_members ? "" : provider->GetBase(card.CID), old.Raw, &card);
    }
  }
  if (card.CID == 0) JoinNewGroup(storage, &card);
  if (!storage->SaveContact(&card, false)) return false;
  // A base is needed only while edits wait for upload. It comes after SaveContact, which gives a
  // new card its CID.
  if (card.Status == entity::kCardToBeUploaded && !provider->SetBase(card.CID, there)) return false;
  ReadStoredContact(card.CID, stored);  // one that cannot be read is kept, and not shown
  return true;
}

// Some servers drop the lines that they do not know, and the group has become a person without members there. That card
// is deleted again.
bool KeepGroupHere(ContactsStorage* storage, entity::VCard refused, entity::VCard group) {
  // One row becomes two. The refused card gets CID 0, hence a row of its own, and keeps its etag
  // and href for the deletion on the server. The group keeps its CID and moves to the local book;
  // kStaysHere stops EditGroupCard from sending it to an account again.
  LOG(WARNING) << "The server of account " << refused.AccountId << " keeps no groups";
  refused.CID = 0;
  refused.Status = entity::kCardToBeDeleted;
  refused.Type = entity::kPersonalContact;
  group.AccountId = kLocalBook;
  group.Etag.clear();
  group.MergeTag = kStaysHere;
  return storage->vcard_provider()->Save(&refused) && storage->SaveContact(&group, false);
}

// `card` is what the server has after the upload. `edited`, compared with the row as it is now,
// tells whether the user has changed the card in the meantime.
bool NoteUpload(ContactsStorage* storage, entity::VCard card, const std::string& edited) {
  storage::VCardSyncProvider* const provider = storage->vcard_provider();
  entity::VCard now;
  if (!provider->GetVCard(card.CID, &now)) {  // deleted meanwhile: it still has to go there
    card.Status = entity::kCardToBeDeleted;
    return provider->Save(&card);
  }
  if (now.Type == entity::kContactGroup && !IsGroup(storage, card))
    return KeepGroupHere(storage, std::move(card), std::move(now));
  // Say B was uploaded and the user has typed C since. The row keeps C and its status, takes the
  // new etag, and the server's form of B becomes the base, so that the next merge sees only the
  // step from B to C.
  if (now.Raw != edited) {
    now.Etag = card.Etag;
    now.Href = card.Href;  // it may have got another name
    return provider->Save(&now) && provider->SetBase(now.CID, card.Raw);
  }
  card.Status = entity::kCardInStep;
  // If the server kept the text as it was sent, only etag, href and status are new. Otherwise its
  // text is taken over by SaveContact, as in TakeServerCard.
  return card.Raw == edited ? provider->Save(&card) : storage->SaveContact(&card, false);
}

}  // namespace

void ContactSyncVCardDefaultStorage::GetLocalContacts(std::optional<entity::CardStatus> status,
                                                      CardsCallback callback) const {
  // The account and the kind of book are copied, so the task on QX_DB does not touch this object.
  const auto read = [account = account_, enterprise = enterprise_, status] {
    Cards cards;
    storage::VCardSyncProvider* const provider = ContactsStorage::GetInstance()->vcard_provider();
    const bool read = provider && provider->GetVCardsOfAccount(account, enterprise, status, status.has_value(), &cards);
    return std::pair(std::move(cards), read);
  };
  // The callback comes after a failure too, with an error beside whatever cards there are.
  shared::PostTaskForResult(shared::QX_DB, read, [callback = std::move(callback)](std::pair<Cards, bool> result) {
    callback(std::move(result.first),
             result.second ? nullptr : shared::MakeDatabaseError(0, kErrorDomain, "Read VCARD failure."));
  });
}

void ContactSyncVCardDefaultStorage::UpdateVCards(
    Cards cards, std::function<void(const StoredContacts& stored, const shared::ErrorPtr&)> done) const {
  const auto stored = std::make_shared<StoredContacts>();
  const auto take = [cards = std::move(cards), stored](ContactsStorage* storage) {
    // all_of stops at the first card that fails, and the failed transaction then covers those
    // before it as well.
    return std::ranges::all_of(cards,
                               [&](const entity::VCard& card) { return TakeServerCard(storage, card, stored.get()); });
  };
  // After a failure `stored` may hold contacts from the cards that came before the bad one. They
  // are not passed on, since the transaction did not succeed.
  Change(take, 7, "Update VCARD failure.", [stored, done = std::move(done)](const shared::ErrorPtr& error) {
    done(error ? StoredContacts() : *stored, error);
  });
}

void ContactSyncVCardDefaultStorage::WillUpload(entity::VCard card, std::function<void(bool noted)> done) const {
  const auto note = [card = std::move(card)](ContactsStorage* storage) {
    return storage->vcard_provider()->WillUpload(card);
  };
  Change(note, 7, "Update VCARD failure.", [done = std::move(done)](const shared::ErrorPtr& error) { done(!error); });
}

void ContactSyncVCardDefaultStorage::DidUpload(entity::VCard card, std::string edited, DoneCallback done) const {
  const auto note = [card = std::move(card), edited = std::move(edited)](ContactsStorage* storage) {
    return NoteUpload(storage, card, edited);
  };
  Change(note, 7, "Update VCARD failure.", std::move(done));
}

void ContactSyncVCardDefaultStorage::DeleteVCards(
    const Ids& contacts, std::function<void(const Ids& deleted, const shared::ErrorPtr&)> done) const {
  const auto deleted = std::make_shared<Ids>();
  // Cards with edits that wait for upload outlive their deletion on the server: they only lose the
  // etag and so count as new there. Of {4, 7} with 7 edited, 4 is deleted, 7 stays and `done` gets
  // {4}. An id without a row goes among the deleted.
  const auto remove = [contacts, deleted](ContactsStorage* storage) {
    Ids edited;
    for (const int64_t cid : contacts) {
      entity::VCard card;
      const bool keep = storage->vcard_provider()->GetVCard(cid, &card) && card.Status == entity::kCardToBeUploaded;
      (keep ? edited : *deleted).push_back(cid);
    }
    return storage->ClearEtags(edited) && storage->DeleteContacts(*deleted, true);
  };
  Change(remove, 8, "Delete VCARD failure.",
         [deleted, done = std::move(done)](const shared::ErrorPtr& error) { done(error ? Ids() : *deleted, error); });
}

void ContactSyncVCardDefaultStorage::ReaddVCards(const Ids& contacts, DoneCallback done) const {
  const auto readd = [contacts](ContactsStorage* storage) {
    // A card that is gone is passed over as a success, so it does not undo the change for the
    // others.
    return storage->ClearEtags(contacts) && std::ranges::all_of(contacts, [&](int64_t cid) {
             entity::VCard card;  // unless the user has just deleted it
             return !storage->vcard_provider()->GetVCard(cid, &card) ||
                    storage->vcard_provider()->SetStatus(cid, entity::kCardToBeUploaded);
           });
  };
  Change(readd, 9, "Readd VCARD failure.", std::move(done));
}

// Unlike ReaddVCards this leaves the status alone, so it does not itself mark the cards for
// upload.
void ContactSyncVCardDefaultStorage::ForgetEtags(const Ids& contacts, DoneCallback done) const {
  Change([contacts](ContactsStorage* storage) { return storage->ClearEtags(contacts); }, 9, "Keep VCARD failure.",
         std::move(done));
}

void ContactSyncContext::SaveConfig(DoneCallback done) const {
  if (param->account_id == kLocalBook) {
    cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
    // A copy is changed and then set, so whoever still holds the old settings does not see them
    // change. This branch needs no task, and `done` runs before SaveConfig returns.
    const auto settings = std::make_shared<entity::ContactConfig>(*cloud->GetContactSettings());
    settings->path = param->path;
    settings->ctag = param->ctag;
    cloud->SetContactSettings(settings);
    return done(nullptr);
  }
  cache::SetContactConfigPath(param->account_id, param->enterprise, param->path);
  cache::SetContactConfigCtag(param->account_id, param->enterprise, param->ctag);
  // Fetched after the two calls above, because this object is what gets written to the database
  // and it has to carry the new path and ctag.
  const cache::AccountConfigPtr config = cache::GetAccountConfig(param->account_id);
  const auto save = [config, param = *param] {
    auto* const provider = storage::GetAccountConfigProvider(param.account_id);
    if (!provider || !config) return false;
    return param.enterprise ? provider->SetEPContactConfig(config->EPContactConfig)
                            : provider->SetContactConfig(config->ContactConfig);
  };
  shared::PostTaskForResult(shared::QX_DB, save, [done = std::move(done)](bool saved) {
    done(saved ? nullptr : shared::MakeDatabaseError(0, kErrorDomain, "Update contact config failure"));
  });
}

shared::ErrorPtr MakeContactSyncError(uint32_t code, std::string description) {
  return shared::MakeNetError(code, kErrorDomain, std::move(description));
}

std::string ToText(const ContactSyncParam& param) {
  return " account " + std::to_string(param.account_id) + ", enterprise " + (param.enterprise ? "1" : "0");
}

}  // namespace qx
