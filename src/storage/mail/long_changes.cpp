/*
 * Keeps a list of changes to mails in the table PendingChange, with at most one row for each mail
 * and kind of change. Add writes the rows, ReadPart hands them out in the order of Place, and
 * Settle removes a row when its change is made. A held change has a negative type, so that
 * ReadPart, asked for the real type, passes it by until Release or ReleaseAll turns it back.
 */
#include "storage/mail/long_changes.h"

#include <algorithm>
#include <set>

#include "storage/base/connection.h"
#include "storage/base/for_each.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_tables.h"

namespace storage {
namespace {

// What a later change replaces: the star, the mark of unread mails, and the place.
int GetKind(entity::SyncType type) {
  switch (type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      return 1;
    case entity::kReadMail:
    case entity::kUnreadMail:
      return 2;
    // Both decide where the mail ends up, so a deletion replaces a move that still waits, and the
    // reverse.
    case entity::kDeleteMail:
    case entity::kMoveMail:
      return 3;
    default:
      return 0;
  }
}

// False if the mail is already as the change would make it: for kStarMail a starred mail gives
// true != true. A deletion is always wanted.
bool IsWanted(const entity::MailMeta& mail, entity::SyncType type, const std::string& target) {
  switch (type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      return mail.Starred != (type == entity::kStarMail);
    case entity::kReadMail:
    case entity::kUnreadMail:
      return mail.Unread != (type == entity::kUnreadMail);
    case entity::kMoveMail:
      return mail.Mailbox != target;
    default:
      return true;
  }
}

// What is held is stored as a type that nobody asks for.
constexpr int kHold = 16;
// With type 3 and hold 2 this gives -(2 * 16 + 3) = -35. Types must stay below kHold, or two pairs
// of hold and type could share a number and ReleaseAll would restore a wrong type.
int GetStoredType(entity::SyncType type, int hold) {
  return hold == 0 ? int{type} : -(hold * kHold + type);
}

}  // namespace

// UNIQUE(MailId,Kind) is what lets the INSERT OR REPLACE in Add drop the earlier decision. Place
// is SQLite's row id, and ReadPart reads in its order.
bool LongChanges::CreateTable() {
  return connection_->Execute(
      "CREATE TABLE IF NOT EXISTS PendingChange(Place INTEGER PRIMARY KEY,MailId INTEGER,Kind INTEGER,Type "
      "INTEGER,Target "
      "TEXT,UNIQUE(MailId,Kind))");
}

bool LongChanges::Add(entity::SyncType type, const std::string& target, const std::vector<int64_t>& mail_ids,
                      int hold) {
  const StatementPtr statement =
      connection_->Prepare("INSERT OR REPLACE INTO PendingChange(MailId,Kind,Type,Target) VALUES(?,?,?,?)");
  return ForEachInSavepoint(connection_, statement.get(), mail_ids, [&](int64_t mail_id) {
    return RunWith(statement.get(), mail_id, GetKind(type), GetStoredType(type, hold), target);
  });
}

// Only the type changes. The rows keep their Place, and so their turn among the others.
bool LongChanges::Release(entity::SyncType type, int hold) {
  return RunWith(connection_->Prepare("UPDATE PendingChange SET Type=? WHERE Type=?").get(), type,
                 GetStoredType(type, hold));
}

// What Add had replaced does not come back: the mail then has no waiting change of this kind.
bool LongChanges::TakeBack(entity::SyncType type, int hold) {
  return RunWith(connection_->Prepare("DELETE FROM PendingChange WHERE Type=?").get(), GetStoredType(type, hold));
}

bool LongChanges::ReleaseAll() {
  // The minus binds before the %, so -35 becomes 35 % 16 = 3, whatever the hold was. Types that
  // are not held are left alone.
  return RunWith(connection_->Prepare("UPDATE PendingChange SET Type=-Type%? WHERE Type<0").get(), kHold);
}

bool LongChanges::GetTypes(std::vector<entity::SyncType>* types) {
  types->clear();
  const StatementPtr statement = connection_->Prepare("SELECT DISTINCT Type FROM PendingChange ORDER BY Type");
  return ReadRows(statement.get(), [&](const Statement& row) { ReadColumn(row, 0, &types->emplace_back()); });
}

bool LongChanges::GetMailboxes(entity::SyncType type, std::vector<std::string>* mailboxes) {
  mailboxes->clear();
  // UNION gives a mailbox once, even if it is both a source and a target. ?1 stands in both halves
  // and is bound once.
  const StatementPtr statement = connection_->Prepare(
      "SELECT Target FROM PendingChange WHERE Type=?1 UNION "
      "SELECT Mailbox FROM PendingChange JOIN MailMeta ON LocalId=MailId WHERE Type=?1");
  return statement && BindValues(statement.get(), 0, type) &&
         ReadRows(statement.get(), [&](const Statement& row) { ReadColumn(row, 0, &mailboxes->emplace_back()); });
}

// Held changes count too, since Type is not looked at.
bool LongChanges::HasTarget(const std::string& mailbox) {
  int64_t place = 0;
  const StatementPtr statement = connection_->Prepare("SELECT Place FROM PendingChange WHERE Target=? LIMIT 1");
  return statement && BindValues(statement.get(), 0, mailbox) && ReadFirstValue(statement.get(), &place);
}

// The index has the unread mails together; those that are to go may be very many.
bool LongChanges::MoveUnreadCounts(std::map<std::string, int64_t>* counts) {
  int64_t any = 0;
  // With an empty list the counts stay as they are, and the join is spared.
  if (!ReadFirstValue(connection_->Prepare("SELECT MailId FROM PendingChange LIMIT 1").get(), &any)) return true;
  const std::string index = MailMetaTable(connection_, entity::kImap).UnreadIndexName();
  // INDEXED BY and CROSS JOIN fix SQLite's plan: it goes through the unread mails and looks up
  // each one in PendingChange. If that index were missing, the statement could not be prepared.
  // The condition is on Kind, so deletions and held moves count as well.
  const StatementPtr statement =
      connection_->Prepare("SELECT Mailbox,Target,COUNT(*) FROM MailMeta INDEXED BY " + index +
                           " CROSS JOIN PendingChange ON MailId=LocalId AND Kind=? WHERE Unread=1 AND Deleted=0 "
                           "GROUP BY Mailbox,Target");
  return statement && BindValues(statement.get(), 0, GetKind(entity::kMoveMail)) &&
         ReadRows(statement.get(), [&](const Statement& row) {
           std::string mailbox, target;
           int64_t count = 0;
           ReadColumns(row, 0, &mailbox, &target, &count);
           (*counts)[mailbox] -= count;
           // Three unread mails on their way from A to B make A three less and B three more.
           // Without a target they only leave A.
           if (!target.empty()) (*counts)[target] += count;
         });
}

bool LongChanges::ReadPart(entity::SyncType type, MailMetaProvider* provider, int64_t* last, Part* part) {
  constexpr int kMost = 250;
  const StatementPtr statement = connection_->Prepare(
      "SELECT Place,MailId,Target FROM PendingChange WHERE Type=? AND Place>? ORDER BY Place LIMIT ?");
  const StatementPtr drop = connection_->Prepare("DELETE FROM PendingChange WHERE MailId=? AND Type=?");
  part->mails.clear();
  // A batch may hold nothing that is still to be done. An empty part would look like the end, so
  // the loop takes the next batch instead.
  while (statement && part->mails.empty()) {
    statement->Reset();
    std::vector<int64_t> ids;
    if (!BindValues(statement.get(), 0, type, *last, kMost)) return false;
    while (statement->Step()) {
      int64_t place = 0, mail_id = 0;
      std::string target;
      ReadColumns(*statement, 0, &place, &mail_id, &target);
      // A part has one target. The row that breaks off is not counted in `last`, so the next part
      // begins with it: with places 1 and 2 for A and 3 for B, `last` stays 2.
      if (!ids.empty() && target != part->target) break;
      part->target = std::move(target);
      ids.push_back(mail_id);
      *last = place;
    }
    // Ends the read before rows of the same table are deleted below.
    statement->Reset();
    if (ids.empty()) return false;
    if (!provider->GetMailMetasByIds(ids, &part->mails)) return false;
    std::erase_if(part->mails, [&](const entity::MailMetaPtr& mail) { return !IsWanted(*mail, type, part->target); });
    // Begins with all ids of the batch and loses those still to be changed. What remains are mails
    // that are already as they should be and those for which the provider gave no record.
    std::set<int64_t> needless(ids.begin(), ids.end());
    for (const entity::MailMetaPtr& mail : part->mails) needless.erase(mail->LocalId);
    // The rows of the mails in the part stay until Settle, so a client that ends before the change
    // finds them again.
    ForEachInSavepoint(connection_, drop.get(), needless, [&](int64_t id) { return RunWith(drop.get(), id, type); });
  }
  return !part->mails.empty();
}

// Goes by kind, not by type: marking a mail as read also removes a waiting kUnreadMail, even a
// held one.
bool LongChanges::Settle(int64_t mail_id, entity::SyncType type) {
  const StatementUse statement =
      settle_.Use([this] { return connection_->Prepare("DELETE FROM PendingChange WHERE MailId=? AND Kind=?"); });
  return RunWith(statement.get(), mail_id, GetKind(type));
}

bool LongChanges::RenameMailbox(const std::string& old_id, const std::string& new_id) {
  return RunWith(connection_->Prepare("UPDATE PendingChange SET Target=? WHERE Target=?").get(), new_id, old_id);
}

}  // namespace storage
