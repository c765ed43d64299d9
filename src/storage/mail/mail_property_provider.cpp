/*
 * Stores small values per mail as rows of mail, kind and up to three properties, whose meaning
 * depends on the kind. Set replaces the row of a kind and Get reads the newest one, and the named
 * getters and setters are thin layers over these two. Two more tables record which recipients
 * already have a separately sent mail, and which fingerprints earlier imports brought. Initialize
 * has to succeed before anything else is called, as it creates the three tables.
 */
#include "storage/mail/mail_property_provider.h"

#include <utility>

#include "platform/base/time.h"
#include "storage/base/for_each.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/queue_tables.h"

namespace storage {

MailPropertyProvider::MailPropertyProvider(entity::AccountKey, Connection2* connection)
    : connection_(connection),
      table_(std::make_unique<MailPropertyTable>(connection)),
      reached_(std::make_unique<ReachedRecipientTable>(connection)),
      imported_(std::make_unique<ImportedMailTable>(connection)) {}

// MarkDoubts comes last because it updates a table that must exist by then. It runs at each start,
// but rows it has marked no longer have NULL in Prop3 and are passed over.
bool MailPropertyProvider::Initialize() {
  return table_->CreateTable() && reached_->CreateTable() && imported_->CreateTable() && MarkDoubts();
}

// Earlier versions have stored the texts alone.
bool MailPropertyProvider::MarkDoubts() {
  // The phrase, "may already have been delivered", is searched for anywhere in the stored reason.
  // It has to stay as it was written into those rows, whatever wording newer messages use.
  const StatementPtr statement = table_->PrepareUpdate({"Prop3"}, "WHERE Type=? AND Prop3 ISNULL AND instr(Prop1,?)>0");
  return RunWith(statement.get(), int64_t{entity::kInDoubt}, int{kSendError}, "可能已经送达");
}

// Null when the account has no storage, so callers must test the result.
MailPropertyProvider* GetMailPropertyProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->property_provider() : nullptr;
}

// Fills as many properties as there are pointers, starting with Prop1, so one kept statement
// serves all kinds. Without a row the outputs stay untouched. False means either no row or a
// failed read.
template <class... T>
bool MailPropertyProvider::Get(int64_t mail_id, int kind, T*... values) {
  const StatementUse statement = get_.Use([this] {
    return table_->PrepareSelect({"Prop1", "Prop2", "Prop3"},
                                 "WHERE MailId=? AND Type=? ORDER BY PropertyId DESC LIMIT 1");
  });
  return statement && BindValues(statement.get(), 0, mail_id, kind) && statement->Step() &&
         ReadColumns(*statement, 0, values...);
}

// Deleting and inserting share a savepoint, so a failed insert leaves the old value in place.
// Properties not given are stored as NULL: SetDraftId(7, 30) leaves the row (7, 1, 30, NULL,
// NULL).
template <class First, class Second, class Third>
bool MailPropertyProvider::Set(int64_t mail_id, int kind, const First& first, const Second& second,
                               const Third& third) {
  return connection_->RunInSavepoint([&] {
    return DeleteProperty(mail_id, kind) &&
           RunWith(table_->PrepareInsert({"MailId", "Type", "Prop1", "Prop2", "Prop3"}).get(), mail_id, kind, first,
                   second, third);
  });
}

bool MailPropertyProvider::GetDraftId(int64_t mail_id, int64_t* draft_id) {
  return Get(mail_id, kDraft, draft_id);
}
bool MailPropertyProvider::GetReference(int64_t mail_id, int64_t* type, int64_t* referenced_mail_id) {
  return Get(mail_id, kReference, type, referenced_mail_id);
}
bool MailPropertyProvider::GetSendState(int64_t mail_id, int64_t* state, int64_t* begun) {
  // Get needs somewhere to put Prop2 even when the caller does not ask for it.
  int64_t unused = 0;
  return Get(mail_id, kSendState, state, begun ? begun : &unused);
}
bool MailPropertyProvider::GetSendError(int64_t mail_id, std::string* reason, int64_t* draft_date,
                                        entity::SendFailureKind* kind) {
  int64_t date = 0;
  entity::SendFailureKind unused = entity::kOtherFailure;
  return Get(mail_id, kSendError, reason, draft_date ? draft_date : &date, kind ? kind : &unused);
}

bool MailPropertyProvider::SetDraftId(int64_t mail_id, int64_t draft_id) {
  return Set(mail_id, kDraft, draft_id);
}
bool MailPropertyProvider::SetReference(int64_t mail_id, int64_t type, int64_t referenced_mail_id) {
  return Set(mail_id, kReference, type, referenced_mail_id);
}
// The whole row is replaced, so a call without `begun` sets an earlier mark back to 0.
bool MailPropertyProvider::SetSendState(int64_t mail_id, int64_t state, int64_t begun) {
  return Set(mail_id, kSendState, state, begun);
}
// The kind is written each time, so MarkDoubts does not touch rows stored here.
bool MailPropertyProvider::SetSendError(int64_t mail_id, const std::string& reason, int64_t draft_date,
                                        entity::SendFailureKind kind) {
  return Set(mail_id, kSendError, reason, draft_date, kind);
}

// The row itself is the mark, and the 1 in it is not looked at. Turning it off must therefore
// delete the row, because FindMails would still find one that holds 0.
bool MailPropertyProvider::SetMeetingToEnter(int64_t mail_id, bool on) {
  return on ? Set(mail_id, kMeeting, 1) : DeleteProperty(mail_id, kMeeting);
}

bool MailPropertyProvider::FindMeetingsToEnter(std::vector<int64_t>* mail_ids) {
  return FindMails(kMeeting, mail_ids);
}

// In no particular order. A read that fails midway can leave some ids in the list, so go by the
// result.
bool MailPropertyProvider::FindMails(int kind, std::vector<int64_t>* mail_ids) {
  mail_ids->clear();
  const StatementPtr statement = table_->PrepareSelect({"MailId"}, "WHERE Type=?");
  return statement && BindValues(statement.get(), 0, kind) &&
         ReadRows(statement.get(), [&](const Statement& row) { mail_ids->push_back(row.GetInt64(0)); });
}

// Replaces what was noted before, so `versions` has to contain the earlier ones as well.
bool MailPropertyProvider::SetUploadBegun(int64_t mail_id, const std::string& versions) {
  return Set(mail_id, kUpload, 1, versions);
}
bool MailPropertyProvider::HasUploadBegun(int64_t mail_id, std::string* versions) {
  int64_t begun = 0;
  std::string unused;
  return Get(mail_id, kUpload, &begun, versions ? versions : &unused);
}

bool MailPropertyProvider::SetSorted(int64_t mail_id) {
  return Set(mail_id, kSorted, 1);
}
// Only the presence of the row counts, not its value.
bool MailPropertyProvider::IsSorted(int64_t mail_id) {
  int64_t sorted = 0;
  return Get(mail_id, kSorted, &sorted);
}

bool MailPropertyProvider::SetUnlisted(int64_t mail_id) {
  return Set(mail_id, kUnlisted, 1);
}
bool MailPropertyProvider::FindUnlisted(std::vector<int64_t>* mail_ids) {
  return FindMails(kUnlisted, mail_ids);
}

// Having nothing to delete is no failure; the first Set for a mail depends on that.
bool MailPropertyProvider::DeleteProperty(int64_t mail_id, int kind) {
  return RunWith(table_->PrepareDelete("WHERE MailId=? AND Type=?").get(), mail_id, kind);
}

bool MailPropertyProvider::GetProperties(const std::vector<int64_t>& mail_ids,
                                         std::map<int64_t, int64_t>* send_states) {
  send_states->clear();
  const StatementPtr statement =
      table_->PrepareSelect({"Prop1"}, "WHERE MailId=? AND Type=? ORDER BY PropertyId DESC LIMIT 1");
  const bool read = ForEachInSavepoint(connection_, statement.get(), mail_ids, [&](int64_t id) {
    // Creates the entry with 0 before reading, so a mail without a state is in the map, too. For
    // ids 4 and 9, of which only 9 has a row, with 2, the result is {4: 0, 9: 2}.
    int64_t& state = (*send_states)[id];
    if (!BindValues(statement.get(), 0, id, kSendState)) return false;
    ReadFirstValue(statement.get(), &state);
    // Tells a mail without a row from a failed read; only the latter ends the loop and empties the
    // map.
    return statement->ok();
  });
  if (!read) send_states->clear();
  return read;
}

bool MailPropertyProvider::FindMailsByDraft(int64_t draft_id, std::vector<int64_t>* mail_ids) {
  mail_ids->clear();
  // The test of Type is essential, since Prop1 of other kinds may hold the same number with
  // another meaning.
  const StatementPtr statement = table_->PrepareSelect({"MailId"}, "WHERE Type=? AND Prop1=?");
  return statement && BindValues(statement.get(), 0, kDraft, draft_id) &&
         ReadRows(statement.get(), [&](const Statement& row) { mail_ids->push_back(row.GetInt64(0)); });
}

bool MailPropertyProvider::FindSavedDrafts(std::vector<int64_t>* mail_ids) {
  mail_ids->clear();
  // Compares two columns of the same row: mail 30 is found when its draft id is 30, too.
  const StatementPtr statement = table_->PrepareSelect({"MailId"}, "WHERE Type=? AND Prop1=MailId");
  return statement && BindValues(statement.get(), 0, kDraft) &&
         ReadRows(statement.get(), [&](const Statement& row) { mail_ids->push_back(row.GetInt64(0)); });
}

// Changes all mails made from the old draft. A mail that was its own draft drops out of
// FindSavedDrafts, as its Prop1 then differs from its MailId.
bool MailPropertyProvider::ReplaceDraftId(int64_t old_draft_id, int64_t new_draft_id) {
  return RunWith(table_->PrepareUpdate({"Prop1"}, "WHERE Type=? AND Prop1=?").get(), new_draft_id, kDraft,
                 old_draft_id);
}

// Both keys must match, so a mail whose text has changed starts with no recipients reached.
bool MailPropertyProvider::GetReached(const std::string& message_id, const std::string& text,
                                      std::set<std::string>* recipients) {
  recipients->clear();
  const StatementPtr statement = reached_->PrepareSelect({"Recipient"}, "WHERE MessageId=? AND Text=?");
  return statement && BindValues(statement.get(), 0, message_id, text) &&
         ReadRows(statement.get(), [&](const Statement& row) { recipients->emplace(row.GetText(0)); });
}

bool MailPropertyProvider::AddReached(const std::string& message_id, const std::string& text,
                                      const std::string& recipient) {
  const StatementPtr statement =
      reached_->PrepareInsert({"MessageId", "Text", "Recipient", "Time"}, InsertMode::kReplace);
  return RunWith(statement.get(), message_id, text, recipient, platform::NowSeconds());
}

bool MailPropertyProvider::CopyReached(const std::string& message_id, const std::string& new_message_id) {
  // SELECT fills the columns by position, so this order must be that of the table. Time is copied,
  // so the age that ForgetReached looks at does not start anew. The old rows stay.
  const StatementPtr statement = reached_->PrepareStatement(
      "INSERT OR REPLACE INTO ReachedRecipient SELECT ?,Text,Recipient,Time FROM ReachedRecipient WHERE MessageId=?");
  return RunWith(statement.get(), new_message_id, message_id);
}

// Writes through the other provider, and so through its connection. AddReached stamps the rows
// with the current time, unlike CopyReached.
bool MailPropertyProvider::CopyReachedTo(MailPropertyProvider* other, const std::string& message_id) {
  const StatementPtr statement = reached_->PrepareSelect({"Text", "Recipient"}, "WHERE MessageId=?");
  bool copied = statement && statement->BindText(0, message_id);
  return copied &&
         ReadRows(statement.get(),
                  [&](const Statement& row) {
                    // &= does not short-circuit: after a failed row the others are still tried,
                    // and the result is false all the same.
                    copied &= other->AddReached(message_id, std::string(row.GetText(0)), std::string(row.GetText(1)));
                  }) &&
         copied;
}

bool MailPropertyProvider::ForgetReached(const std::string& message_id) {
  constexpr int64_t kKeptSeconds = int64_t{90} * 86'400;  // nobody sends a mail again after that
  // Each call also removes the rows of other mails older than 7,776,000 seconds. Time is in
  // seconds, as AddReached writes it.
  return RunWith(reached_->PrepareDelete("WHERE MessageId=? OR Time<?").get(), message_id,
                 platform::NowSeconds() - kKeptSeconds);
}

// kIgnore leaves a row that is already there as it is. A fingerprint first stored by import 3 thus
// keeps 3 when import 5 brings it again.
bool MailPropertyProvider::AddImported(const std::set<int64_t>& fingerprints, int32_t import) {
  const StatementPtr statement = imported_->PrepareInsert({"Fingerprint", "Import"}, InsertMode::kIgnore);
  return ForEachInSavepoint(connection_, statement.get(), fingerprints,
                            [&](int64_t fingerprint) { return RunWith(statement.get(), fingerprint, import); });
}

bool MailPropertyProvider::FindImported(const std::set<int64_t>& fingerprints, int32_t before_import,
                                        std::set<int64_t>* found) {
  found->clear();
  // The bound is exclusive, so an import does not leave out mails because of fingerprints it has
  // added itself.
  const StatementPtr statement = imported_->PrepareSelect({"1"}, "WHERE Fingerprint=? AND Import<?");
  const bool read = ForEachInSavepoint(connection_, statement.get(), fingerprints, [&](int64_t fingerprint) {
    if (!BindValues(statement.get(), 0, fingerprint, before_import)) return false;
    if (statement->Step()) found->insert(fingerprint);
    // Step is false for a missing row and for an error alike; ok() separates them, and an error
    // empties the result.
    return statement->ok();
  });
  if (!read) found->clear();
  return read;
}

bool MailPropertyProvider::ForgetImported() {
  return RunWith(imported_->PrepareDelete("").get());
}

}  // namespace storage
