/*
 * Moves the people and groups of an old address book into the client's contacts, for one account
 * or for the book that all shared. The work passes through several threads: the old files are read
 * on the import's thread, the target book is chosen and synced on the main thread, and the cards
 * are saved on QX_DB. The caller hears of the end through done_, unless a folder check stops the
 * run before. MigrationContactsState uses this for the shared book and then goes on to the
 * calendar.
 */
#include "engine/import/contacts_migrate_helper.h"

#include "engine/contacts/address_books.h"
#include "engine/contacts/contact_import.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/import/folder_import.h"
#include "engine/import/migration_states.h"
#include "engine/import/old_address_book.h"
#include "entity/vcard.h"
#include "model/lookup/contact_factory.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace migration {
namespace {

using storage::ContactsStorage;

// With the switch "no-sync-migration-contacts" the cards are stored as if already in step, and so
// are not marked for upload.
entity::CardStatus GetNewStatus() {
  const bool sync = !platform::CommandLine::ForProcess().Has("no-sync-migration-contacts");
  return sync ? entity::kCardToBeUploaded : entity::kCardInStep;
}

entity::ContactDetail MakeGroupCard(const OldAddressBook::Group& group, std::set<std::string>* names) {
  std::string name = group.name;
  // Group names are kept unique over all groups. If "Friends" is taken the next is "Friends1",
  // then "Friends2". The name goes into the set at once, so that the following groups see it.
  for (int number = 1; !names->insert(name).second; ++number) name = group.name + std::to_string(number);
  entity::ContactDetail card(entity::kContactGroup);
  card.SetUid(group.uid);
  card.SetFormattedName(name);
  card.SetName(name);
  card.SetKind("group");
  // SaveBook may have mapped two old members to the same UID; the set leaves one of them.
  for (const std::string& member : std::set(group.members.begin(), group.members.end())) card.AddMember(member);
  return card;
}

// Groups go to the local book, whichever book the contacts go to. The row is read back by its CID,
// so it has to be saved first.
bool SaveGroup(const entity::ContactDetail& card, qx::StoredContacts* stored) {
  entity::VCard row{.AccountId = qx::kLocalBook,
                    .Status = GetNewStatus(),
                    .Type = entity::kContactGroup,
                    .Href = card.uid.value + ".vcf"};
  vcard::WriteVCard(card, &row.Raw);
  return ContactsStorage::GetInstance()->SaveContact(&row, false) && qx::ReadStoredContact(row.CID, stored);
}

// All of them or, after a failure, none. Who is there already stays one, and what was brought once does not come again:
// but for a book that the import has just made.
bool SaveBook(const MigrationContext& context, const OldAddressBook& old_book, int64_t book, bool is_new,
              qx::StoredContacts* stored) {
  storage::ContactExProvider* const contacts = ContactsStorage::GetInstance()->contact_ex_provider();
  std::vector<std::pair<int64_t, std::string>> pairs;
  std::vector<entity::ContactEx> groups;
  if (!contacts || !contacts->GetUidPairs(&pairs) || !contacts->GetContactsByType(entity::kContactGroup, &groups)) {
    return false;
  }
  std::set<std::string> known, names;
  for (auto& [cid, uid] : pairs) known.insert(std::move(uid));
  for (entity::ContactEx& group : groups) names.insert(std::move(group.Name));
  return ContactsStorage::GetInstance()->ExecuteInTransaction([&] {
    // The writer takes part in the whole transaction: it tells who is there already, adds
    // contacts, and later finds the UIDs for the groups.
    qx::BookWriter writer(book, GetNewStatus());
    // Who has none of them left wants them anew.
    const bool is_kept = !is_new && std::ranges::any_of(old_book.contacts, [&](const entity::ContactDetail& contact) {
      return known.contains(contact.uid.value) || writer.Has(contact);
    });
    // Wanted is a UID that is not stored yet and, in a book that is kept, was not brought by an
    // earlier import either: that one is taken as deleted by the user. The contacts alone decide
    // whether the book is kept, and before the first is added.
    const auto is_wanted = [&](const std::string& uid) {
      return !known.contains(uid) && !(is_kept && context.HasBrought(uid));
    };
    for (const entity::ContactDetail& contact : old_book.contacts) {
      if (is_wanted(contact.uid.value) && !writer.Add(contact, stored)) return false;
    }
    // Groups come after the contacts, because a person who was joined with one already there may
    // go by another UID, which the writer can only tell by then. Each group is copied, as the old
    // book is const and its members are replaced.
    for (OldAddressBook::Group group : old_book.groups) {
      for (std::string& member : group.members) member = writer.FindUid(member);
      if (is_wanted(group.uid) && !SaveGroup(MakeGroupCard(group, &names), stored)) return false;
    }
    return true;
  });
}

// Zero stands for no account, which DidFindAccount takes as nobody to receive the contacts.
int64_t FindFirstAccount() {
  const auto accounts = storage::MainStorage::GetInstance()->GetInitializedAccountStorages();
  return accounts.empty() ? 0 : accounts.front()->account().id;
}

void ShowStoredContacts(const qx::StoredContacts& stored) {
  if (!stored.contacts.empty()) qx::ContactFactory::UpdateContactViews({}, stored.contacts);
  if (!stored.groups.empty()) qx::ContactFactory::UpdateGroups({}, stored.groups);
  qx::SyncContactService::SyncLater(stored);
}

}  // namespace

// Returns before the work is done; the helper has to stay alive until then, since its replies are
// bound to it. An account that is given needs no lookup and goes straight to the next step.
void ContactsMigrateHelper::Migrate(int64_t account, const std::string& folder, ContextPtr context,
                                    std::function<void(bool stored)> done) {
  context_ = std::move(context);
  common_ = account == 0;
  folder_ = folder;
  done_ = std::move(done);
  if (!common_) return DidFindAccount(account);
  shared::PostTaskForResult(shared::QX_DB, FindFirstAccount,
                            binder_.Bind([this](int64_t first) { DidFindAccount(first); }));
}

void ContactsMigrateHelper::DidFindAccount(int64_t account) {
  const std::string name = common_ ? "address/common" : "address";
  const AccountRecord* const record = context_->GetAccount();
  const std::string identity = common_ || !record ? "" : std::to_string(record->zpId) + record->email;
  LOG(INFO) << "DoMigrate: Contact migrate start.";
  old_book_ = std::make_shared<OldAddressBook>();
  ReadOldAddressBook(
      platform::FindIgnoringCase(folder_, name + ".indx"), platform::FindIgnoringCase(folder_, name + ".mbox"),
      identity, [this] { return context_->IsStopping(); }, old_book_.get());
  // When the check says no, the run ends here and done_ is not called.
  if (!(common_ ? CheckDataFolder(context_) : CheckOldFolder(context_))) return;
  // Without an account every contact that was read becomes a loss. This has to come before the
  // loop that reports the losses.
  if (account == 0) {  // nobody is there to have them
    for (const entity::ContactDetail& contact : old_book_->contacts) old_book_->damaged.push_back(contact.fn.value);
  }
  for (const std::string& contact : old_book_->damaged) {
    context_->AddLoss({.kind = Loss::kContact, .email = record && !common_ ? record->email : "", .name = contact});
  }
  // Nothing is left to store, so this counts as success and no book is looked up.
  if (account == 0) return done_(true);
  // Another device may have brought the same people there. Where its server cannot be asked, they are joined when it
  // can.
  const auto here = platform::TaskRunner::Current();
  const auto reply = binder_.Bind([this, account](int64_t book) { DidListBook(account, book); });
  shared::PostTaskToMain([account, here, reply] {
    const int64_t book = qx::GetBookForNewContact(account);
    // The error is ignored on purpose of the flow: the cards are stored whether or not the sync
    // succeeded. The reply is posted back to the runner that DidFindAccount ran on, wherever the
    // sync calls back.
    qx::SyncContactService::SyncAccount(book, [here, reply, book](const shared::ErrorPtr&) {
      here->Post([reply = reply, book]() mutable { reply(book); });
    });
  });
}

// The cards lie in a database of their own, so they are stored before it is noted that they are: an import that ends in
// between finds them.
void ContactsMigrateHelper::DidListBook(int64_t account, int64_t book) {
  LOG(INFO) << "SaveContact: Contact scan end, Save contact start.";
  // Runs on the QX_DB thread, so it takes copies and shared pointers and does not touch the
  // helper.
  const auto save = [context = context_, old_book = old_book_, common = common_, account, book] {
    if (!storage::GetAccountStorage(account)) return true;  // removed by the user meanwhile
    qx::StoredContacts stored;
    // Only an account's own book can be new, and only if the account was not here before the
    // import. The shared book goes into one that may be in use.
    const bool is_new = !common && book == account && !context->GetAccount()->wasHere;
    if (!SaveBook(*context, *old_book, book, is_new, &stored)) return false;
    // The cards are committed by now, so they are shown even if the note below cannot be stored.
    shared::PostTaskToMain([stored] { ShowStoredContacts(stored); });
    for (const entity::ContactDetail& contact : old_book->contacts) context->SetBrought(contact.uid.value);
    for (const OldAddressBook::Group& group : old_book->groups) context->SetBrought(group.uid);
    // For an account the news are stored first, and its record only if that worked.
    return common ? StoreContext(context->Save()) : context->StoreNews() && StoreAccountRecord(*context->GetAccount());
  };
  shared::PostTaskForResult(shared::QX_DB, save, binder_.Bind([this](bool stored) { done_(stored); }));
}

void MigrationContactsState::Run() {
  LOG(INFO) << "Migration common contacts.";
  const auto go_on = [this] { context_->ContinueWith(std::make_unique<CalendarState>()); };
  if (platform::CommandLine::ForProcess().Has("no-migration-contacts")) return go_on();
  // Kept as a member, so that it outlives this call and its replies still find it.
  helper_ = std::make_shared<ContactsMigrateHelper>();
  helper_->Migrate(0, context_->appPath, context_, binder_.Bind([this, go_on](bool stored) {
    // After a failure the calendar state is not started from here.
    if (!stored) return context_->FailToStore("The common contacts cannot be stored");
    // With an open account this stage is not reported.
    if (!context_->HasOpenAccount()) context_->ReportProgress(MigrationContext::kCommonContactsStage, 1);
    go_on();
  }));
}

}  // namespace migration
