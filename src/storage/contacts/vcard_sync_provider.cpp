/*
 * Stores contact cards together with the state of their synchronisation. One table has each card
 * as it is now, the other the texts the server may have of a card with unsent edits, under the
 * same CID. Save puts the stored text aside through KeepBase before it overwrites the row,
 * WillUpload adds the text that is about to be sent, and GetBase hands out what has gathered.
 * Saving a card with a status other than kCardToBeUploaded drops it again.
 */
#include "storage/contacts/vcard_sync_provider.h"

#include "storage/base/connection.h"
#include "storage/contacts/contact_tables.h"

namespace storage {
VCardSyncProvider::VCardSyncProvider(Connection2* connection)
    : connection_(connection),
      table_(std::make_unique<VCardTable>(connection)),
      bases_(std::make_unique<VCardBaseTable>(connection)) {}

VCardSyncProvider::~VCardSyncProvider() = default;

bool VCardSyncProvider::Initialize() {
  return table_->CreateTable() && bases_->CreateTable();
}

bool VCardSyncProvider::GetVCard(int64_t cid, entity::VCard* vcard) {
  std::vector<entity::VCard> found;
  // A card deleted here keeps its row with kCardToBeDeleted until that is settled, so the query
  // has to leave it out.
  if (!table_->ReadRecords("WHERE CID=? AND Status<>?", &found, cid, entity::kCardToBeDeleted) || found.empty())
    return false;
  *vcard = std::move(found.front());
  return true;
}

bool VCardSyncProvider::GetVCardsOfAccount(int64_t account_id, bool enterprise,
                                           std::optional<entity::CardStatus> status, bool with_text,
                                           std::vector<entity::VCard>* vcards) {
  vcards->clear();
  Columns columns = table_->columns();
  // A literal '' takes the place of the column, so ReadRecord still gets a row of the same shape
  // while the long text is not fetched.
  if (!with_text) std::ranges::replace(columns, "Raw", "''");
  // The plain ? is parameter 1. ?2 appears twice but is bound once: without a status it is NULL,
  // ISNULL holds and cards of each status match.
  const StatementPtr statement =
      table_->PrepareSelect(columns, std::string("WHERE AccountId=? AND (?2 ISNULL OR Status=?2) AND Type ") +
                                         (enterprise ? "=2" : "IN (1,3)"));
  const bool read =
      statement && BindValues(statement.get(), 0, account_id, status) &&
      ReadRows(statement.get(), [&](const Statement& row) { table_->ReadRecord(row, &vcards->emplace_back()); });
  // A read that breaks off halfway must not pass for a complete list.
  if (!read) vcards->clear();
  return read;
}

bool VCardSyncProvider::GetUnprocessedRows(std::vector<entity::VCardPtr>* vcards) {
  return table_->ReadRecords("WHERE Type=1 AND ProcessFlag=0", vcards);
}

bool VCardSyncProvider::HasUnprocessedRows() {
  const StatementPtr statement = table_->PrepareSelect({"1"}, "WHERE Type=1 AND ProcessFlag=0 LIMIT 1");
  return statement && statement->Step();
}

bool VCardSyncProvider::Save(entity::VCard* vcard) {
  // The order matters: KeepBase copies the old text out of the stored row, which WriteRecord then
  // replaces. A card with CID 0 has no such row yet.
  if ((vcard->CID > 0 && !KeepBase(*vcard)) || !table_->WriteRecord(*vcard)) return false;
  vcard->CID = connection_->last_insert_id();
  return true;
}

bool VCardSyncProvider::KeepBase(const entity::VCard& card) {
  // An empty text makes SetBase delete the row.
  if (card.Status != entity::kCardToBeUploaded) return SetBase(card.CID, "");
  // Only the first edit copies anything. A card in step with text A has Status 0: editing it to B
  // keeps A and stores the card as kCardToBeUploaded, so a further edit to C finds another status
  // and A stays. Without an Etag there is no sign that the server has the card. OR IGNORE leaves a
  // text that is already kept as it is.
  const StatementPtr keep = bases_->PrepareStatement(
      "INSERT OR IGNORE INTO VCardBase SELECT CID,Raw FROM VCard WHERE CID=? AND Status=0 AND Etag<>''");
  return RunWith(keep.get(), card.CID);
}

std::string VCardSyncProvider::GetBase(int64_t cid) {
  std::string text;
  const StatementPtr statement = bases_->PrepareSelectByKey({"Raw"});
  if (statement && statement->BindInt64(0, cid)) ReadFirstValue(statement.get(), &text);
  return text;
}

bool VCardSyncProvider::SetBase(int64_t cid, const std::string& text) {
  // No text is stored as no row, so GetBase returns "" for both.
  if (text.empty()) return bases_->DeleteByKey(cid);
  return RunWith(bases_->PrepareInsert({"CID", "Raw"}, InsertMode::kReplace).get(), cid, text);
}

bool VCardSyncProvider::WillUpload(const entity::VCard& card) {
  // The status in the condition notices a card whose state has changed since it was read: no row
  // matches, changed_rows is 0 and the upload is called off. The count has to be read before
  // another statement changes it.
  const StatementPtr note = table_->PrepareUpdate({"Href", "Etag"}, "WHERE CID=? AND Status=?");
  if (!RunWith(note.get(), card.Href, card.Etag, card.CID, entity::kCardToBeUploaded) ||
      connection_->changed_rows() == 0) {
    return false;
  }
  std::string known = GetBase(card.CID);
  // Trying the same upload again does not add its text a second time.
  if (known.contains(card.Raw)) return true;
  // Keeps the texts on separate lines: "A" followed by "B" becomes "A\r\nB", while a text that
  // already ends in a line feed gets nothing added.
  if (!known.empty() && !known.ends_with('\n')) known += "\r\n";
  return SetBase(card.CID, known + card.Raw);
}

bool VCardSyncProvider::DeleteBases(int64_t account_id) {
  return RunWith(bases_->PrepareDelete("WHERE CID IN (SELECT CID FROM VCard WHERE AccountId=?)").get(), account_id);
}

bool VCardSyncProvider::GetEtag(int64_t cid, std::string* etag) {
  const StatementPtr statement = table_->PrepareSelectByKey({"Etag"});
  return statement && statement->BindInt64(0, cid) && ReadFirstValue(statement.get(), etag);
}

bool VCardSyncProvider::SetEtag(int64_t cid, const std::string& etag) {
  return RunWith(table_->PrepareUpdateByKey({"Etag"}).get(), etag, cid);
}

bool VCardSyncProvider::SetStatus(int64_t cid, entity::CardStatus status) {
  return RunWith(table_->PrepareUpdateByKey({"Status"}).get(), status, cid);
}

bool VCardSyncProvider::SetProcessed(int64_t cid) {
  return RunWith(table_->PrepareUpdateByKey({"ProcessFlag"}).get(), 1, cid);
}

bool VCardSyncProvider::DeleteByCid(int64_t cid) {
  return SetBase(cid, "") && table_->DeleteByKey(cid);
}

bool VCardSyncProvider::DeleteByAccount(int64_t account_id) {
  // The texts go first, because DeleteBases finds their CIDs through the card rows that the second
  // statement removes.
  return DeleteBases(account_id) && RunWith(table_->PrepareDelete("WHERE AccountId=?").get(), account_id);
}

bool VCardSyncProvider::DetachAccounts(const std::set<int64_t>& account_ids) {
  // The tag is the old server's: the new one would refuse the card.
  return connection_->RunInSavepoint([&] {
    // Cards waiting for deletion are removed before the update, which gives each remaining
    // personal card of the account kCardToBeUploaded and would otherwise bring them back. The
    // accounts are detached last, since the statements before that still look cards up by
    // AccountId.
    return std::ranges::all_of(
               account_ids,
               [&](int64_t id) {
                 return RunWith(table_->PrepareDelete("WHERE Type=1 AND AccountId=? AND Status=?").get(), id,
                                entity::kCardToBeDeleted) &&
                        DeleteBases(id) &&
                        RunWith(table_->PrepareUpdate({"Status", "Etag"}, "WHERE Type=1 AND AccountId=?").get(),
                                entity::kCardToBeUploaded, "", id);
               }) &&
           storage::DetachAccounts(*table_, "Type", "AccountId", account_ids);
  });
}

}  // namespace storage
