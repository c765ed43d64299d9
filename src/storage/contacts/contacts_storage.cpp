/*
 * Opens contacts.db, upgrades it, and keeps its tables in step. A card's raw text is the source,
 * and the ContactEx and ContactExData rows are derived from it: a save or rebuild parses the card,
 * deletes its old rows and inserts new ones. Changes that touch several tables run in a
 * transaction, and helpers such as DetachSharedGroups rely on their caller's. Providers exist only
 * between a successful Initialize and Close, and few functions check for that.
 */
#include "storage/contacts/contacts_storage.h"

#include "entity/vcard.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/thread_check.h"
#include "storage/base/database_files.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contact_rows.h"
#include "storage/contacts/contact_tables.h"
#include "storage/contacts/contact_view_provider.h"
#include "storage/contacts/qun_providers.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace storage {
namespace {

constexpr int kCachePages = 500;
// The last step in GetUpgradeFunctions must reach this number, so a higher one needs a new step
// there.
constexpr int kVersion = 4;
constexpr int64_t kNoAccount = -1;

template <class Provider>
bool Make(std::unique_ptr<Provider>* provider, Connection2* connection, const char* name) {
  *provider = std::make_unique<Provider>(connection);
  // A provider that fails stays set; Initialize then closes them all.
  if ((*provider)->Initialize()) return true;
  LOG(ERROR) << "Initialize " << name << " provider failed";
  return false;
}

}  // namespace

ContactsStorage::ContactsStorage() = default;
ContactsStorage::~ContactsStorage() = default;

ContactsStorage* ContactsStorage::GetInstance() {
  shared::CheckThread(shared::QX_DB);
  return platform::Lazy<ContactsStorage>::Get();
}

bool ContactsStorage::Initialize() {
  LOG(INFO) << "Initializing contacts storage...";
  const std::string folder = shared::GetPath(shared::paths::DIR_DATA);
  if (folder.empty()) {
    LOG(ERROR) << "Could not get the data path";
    return false;
  }
  const std::string name = GetDatabaseFileName(Database::kContacts);
  path_ = platform::JoinPath(folder, name);
  if (!platform::CreateFolder(folder)) {
    LOG(ERROR) << "Could not create the data dir: " << folder;
    return false;
  }
  // Providers were made with a plain pointer to the connection, so those of an earlier Initialize
  // go before the database is opened again.
  CloseProviders();
  // The upgrade works on the tables directly and comes first, so that the providers meet them in
  // their current form.
  if (!OpenDatabase(path_, kCachePages, [&] { return Upgrade(kVersion, name) && InitializeProviders(); })) {
    LOG(ERROR) << "Could not open the contacts db: " << path_;
    CloseProviders();
    return false;
  }
  VLOG(1) << "Contacts storage initialized.";
  return true;
}

void ContactsStorage::Close() {
  if (!connection_) return;
  // Providers go before the connection they point to.
  CloseProviders();
  connection_.reset();
  LOG(INFO) << "Contacts storage closed: " << path_;
}

bool ContactsStorage::InitializeProviders() {
  Connection2* connection = connection_.get();
  // The chain stops at the first failure and leaves the later providers null. The LIKE setting is
  // made on the connection, so it holds for the searches of all providers.
  return MatchCapitalsOfAllScripts(connection) && Make(&vcard_provider_, connection, "vcard") &&
         Make(&contact_ex_provider_, connection, "ContactEx") &&
         Make(&contact_ex_data_provider_, connection, "ContactExData") &&
         Make(&local_contact_provider_, connection, "local contacts") &&
         Make(&recent_contact_provider_, connection, "recent contacts") &&
         Make(&contact_view_provider_, connection, "recent contacts view") && Make(&qun_provider_, connection, "qun") &&
         Make(&qun_member_provider_, connection, "qun member");
}

void ContactsStorage::CloseProviders() {
  vcard_provider_.reset();
  contact_ex_provider_.reset();
  contact_ex_data_provider_.reset();
  local_contact_provider_.reset();
  recent_contact_provider_.reset();
  contact_view_provider_.reset();
  qun_provider_.reset();
  qun_member_provider_.reset();
}

// Steps add up: a file at version 2 gets the second and third, which report 3 and then 4. A file
// at version 4 gets none.
void ContactsStorage::GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) {
  if (version <= 1) steps->push_back([this](int* reached) { return Upgrade20To30(reached); });
  if (version <= 2) steps->push_back([this](int* reached) { return Upgrade30To36(reached); });
  if (version <= 3) steps->push_back([this](int* reached) { return Upgrade36To442(reached); });
}

bool ContactsStorage::Upgrade20To30(int* version) {
  // The first table that fails ends the chain and gives its name to the log; later tables are then
  // not touched.
  const char* failed = !VCardTable(connection_.get()).Upgrade20To30()           ? "VCard"
                       : !ContactExTable(connection_.get()).Upgrade20To30()     ? "ContactEx"
                       : !ContactExDataTable(connection_.get()).Upgrade20To30() ? "ContactExData"
                                                                                : nullptr;
  if (failed) {
    LOG(ERROR) << "Upgrade20To30: " << failed << " upgrade failed.";
    return false;
  }
  *version = 2;
  return true;
}

// No table changes here. The step only moves the number on, so that the next one can follow.
bool ContactsStorage::Upgrade30To36(int* version) {
  *version = 3;
  return true;
}

bool ContactsStorage::Upgrade36To442(int* version) {
  if (!QunTable(connection_.get()).Upgrade36To442()) {
    LOG(ERROR) << "Upgrade36To442: Qun upgrade failed.";
    return false;
  }
  *version = 4;
  return true;
}

// The kind starts from the row's Type, but the card text can make it a group. That is carried back
// to the row, so a caller that stores the row must do so after this call.
std::unique_ptr<entity::ContactDetail> ContactsStorage::MakeContactDetail(entity::VCard* vcard) const {
  auto detail = std::make_unique<entity::ContactDetail>(ContactKindFromCode(vcard->Type));
  if (!vcard::ReadLines(vcard->Raw, detail.get())) return nullptr;
  if (detail->type == entity::kContactGroup) vcard->Type = entity::kContactGroup;
  return detail;
}

// Works on a copy, so a failed save leaves the caller's card, its CID included, as it was.
// `in_transaction` true means that a transaction is opened here; a caller that already runs in one
// passes false.
bool ContactsStorage::SaveContact(entity::VCard* vcard, bool in_transaction) {
  if (!vcard_provider_) return false;
  entity::VCard saved = *vcard;
  const auto detail = MakeContactDetail(&saved);
  saved.ProcessFlag = 1;
  const auto save = [&] {
    // The card is saved first because a new one gets its CID there, and the derived rows need it.
    // If the card could not be read, its old rows still go and none replace them.
    return vcard_provider_->Save(&saved) && DeleteContactRows(saved.CID) && WriteContactDetail(saved, detail.get());
  };
  if (!(in_transaction ? ExecuteInTransaction(save) : save())) return false;
  *vcard = std::move(saved);
  return true;
}

bool ContactsStorage::RebuildContact(entity::VCard* vcard) {
  if (vcard->CID <= 0) return false;
  const bool rebuilt = ExecuteInTransaction([&] {
    const auto detail = MakeContactDetail(vcard);
    // Unlike in SaveContact, a card that cannot be read stops here, before its old rows are
    // deleted.
    return detail && DeleteContactRows(vcard->CID) && WriteContactDetail(*vcard, detail.get()) &&
           vcard_provider_->SetProcessed(vcard->CID);
  });
  if (rebuilt) vcard->ProcessFlag = 1;
  return rebuilt;
}

bool ContactsStorage::DeleteContactRows(int64_t cid) {
  contact_view_provider_->ForgetEmails();  // every writing of a contact begins here, too
  return contact_ex_data_provider_->DeleteByCid(cid) && contact_ex_provider_->DeleteByCid(cid);
}

// Null counts as success, which lets SaveContact store a card that cannot be read.
bool ContactsStorage::WriteContactDetail(const entity::VCard& vcard, const entity::ContactDetail* detail) {
  if (!detail) return true;
  ContactRows rows = MakeContactRows(vcard, *detail);
  return contact_ex_provider_->Insert(&rows.contact) && contact_ex_data_provider_->Insert(rows.values);
}

// An etag means that the server has the card: its row then stays, marked for deletion there.
// Without an etag, or with `force`, the row goes at once. The derived rows go either way, so the
// contact vanishes from the lists immediately. One failure ends the loop and fails the
// transaction.
bool ContactsStorage::DeleteContacts(const std::vector<int64_t>& cids, bool force) {
  return cids.empty() || ExecuteInTransaction([&] {
           return std::ranges::all_of(cids, [&](int64_t cid) {
             std::string etag;
             vcard_provider_->GetEtag(cid, &etag);
             return (etag.empty() || force ? vcard_provider_->DeleteByCid(cid)
                                           : vcard_provider_->SetStatus(cid, entity::kCardToBeDeleted)) &&
                    DeleteContactRows(cid);
           });
         });
}

// Must run before the account's rows are deleted, since the accounts of the members are looked up
// in ContactEx. A group of account 1 with members in 1 and 2 leaves {2} after the erase and is
// kept; with members in 1 alone it leaves nothing and goes with the account.
bool ContactsStorage::DetachSharedGroups(int64_t account_id) {
  std::vector<entity::ContactEx> groups;
  if (!contact_ex_provider_->GetContactsByType(entity::kContactGroup, &groups)) return false;
  for (const entity::ContactEx& group : groups) {
    entity::VCard card;
    if (group.AccountId != account_id || !vcard_provider_->GetVCard(group.CID, &card)) continue;
    const auto detail = MakeContactDetail(&card);
    std::set<int64_t> accounts;
    if (!detail || !contact_ex_provider_->GetAccountsByUids(detail->GetMembers(), &accounts)) continue;
    accounts.erase(account_id);
    if (accounts.empty()) continue;
    detail->SetUid(platform::NewGuid());  // the old one comes back with the account
    // SaveContact parses Raw again, so the new uid has to be written into the text; setting it in
    // `detail` alone would be lost.
    vcard::WriteVCard(*detail, &card.Raw);
    // This takes the card out of reach of the DeleteByAccount calls that follow.
    card.AccountId = kNoAccount;
    card.Href = detail->uid.value + ".vcf";
    card.Etag.clear();
    card.Status = entity::kCardToBeUploaded;
    // No transaction is opened here, as DeleteAccountContacts already holds one. The emptied base
    // goes with the cleared etag: nothing on a server matches this card now.
    if (!SaveContact(&card, false) || !vcard_provider_->SetBase(card.CID, "")) return false;
  }
  return true;
}

bool ContactsStorage::DeleteAccountContacts(int64_t account_id) {
  return ExecuteInTransaction([&] {
    // The deletions by account do not pass through DeleteContactRows, so the addresses must be
    // forgotten here.
    contact_view_provider_->ForgetEmails();
    return DetachSharedGroups(account_id) && vcard_provider_->DeleteByAccount(account_id) &&
           contact_ex_provider_->DeleteByAccount(account_id) &&
           contact_ex_data_provider_->DeleteByAccount(account_id) &&
           local_contact_provider_->DeleteByAccount(account_id) &&
           recent_contact_provider_->DeleteByAccount(account_id);
  });
}

int64_t ContactsStorage::GetHighestAccountId() {
  int64_t highest = 0;
  if (!connection_) return highest;
  // MAX of an empty table is NULL, which the outer MAX skips; IFNULL gives 0 when all four are
  // empty. With 3, 3, 7 and an empty table the result is 7.
  const StatementPtr statement = connection_->Prepare(
      "SELECT IFNULL(MAX(id),0) FROM (SELECT MAX(AccountId) AS id FROM VCard UNION ALL SELECT MAX(AccountId) FROM "
      "ContactEx UNION ALL SELECT MAX(AccountId) FROM LocalContact UNION ALL SELECT MAX(AccountId) FROM "
      "RecentContact)");
  ReadFirstValue(statement.get(), &highest);
  return highest;
}

// These three tables each carry the account of a contact and must change together. Collected
// addresses in LocalContact and RecentContact keep theirs.
bool ContactsStorage::DetachAccounts(const std::set<int64_t>& account_ids) {
  return account_ids.empty() || ExecuteInTransaction([&] {
           return vcard_provider_->DetachAccounts(account_ids) && contact_ex_provider_->DetachAccounts(account_ids) &&
                  contact_ex_data_provider_->DetachAccounts(account_ids);
         });
}

// Without its etag a card counts as unknown to the server, so DeleteContacts would then remove it
// at once instead of marking it.
bool ContactsStorage::ClearEtags(const std::vector<int64_t>& cids) {
  return cids.empty() || ExecuteInTransaction([&] {
           return std::ranges::all_of(cids, [&](int64_t cid) {
             return vcard_provider_->SetEtag(cid, "") && vcard_provider_->SetBase(cid, "");
           });
         });
}

// No card is deleted or moved here; the cards found only lose their etags and bases.
bool ContactsStorage::LeaveServer(int64_t account_id) {
  std::vector<entity::VCard> cards;
  if (!vcard_provider_ || !vcard_provider_->GetVCardsOfAccount(account_id, false, entity::kCardInStep, false, &cards)) {
    return false;
  }
  std::vector<int64_t> ids;
  for (const entity::VCard& card : cards) ids.push_back(card.CID);
  return ClearEtags(ids);
}

// LeaveServer comes first, while the cards can still be found under `from`. After the move they
// could not be told from those that `account_id` already had.
bool ContactsStorage::GiveTo(int64_t account_id, int64_t from) {
  constexpr const char* kTables[] = {"VCard", "ContactEx", "ContactExData", "LocalContact", "RecentContact"};
  return LeaveServer(from) && ExecuteInTransaction([&] {
           return std::ranges::all_of(kTables, [&](const std::string& table) {
             // A table name cannot be a bound parameter, so it is joined in from the fixed list.
             // The new account is bound first, the old one second: GiveTo(5, 2) turns 2 into 5.
             const StatementPtr give = connection_->Prepare("UPDATE " + table + " SET AccountId=? WHERE AccountId=?");
             return RunWith(give.get(), account_id, from);
           });
         });
}

}  // namespace storage
