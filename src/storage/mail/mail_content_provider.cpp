/*
 * Writes and reads the bodies of mails in the content table of one account. Writers compress a
 * body only for the time of its own write, so callers keep the text they passed in. Readers share
 * Query, which gives the bodies as stored, and QueryByMailId then unpacks them. Initialize creates
 * the table and must come before the rest.
 */
#include "storage/mail/mail_content_provider.h"

#include "storage/base/for_each.h"
#include "storage/mail/mail_tables.h"

namespace storage {
namespace {

// Bodies come in the order of their ids, so that each read gives the same sequence.
constexpr std::string_view kOfMail = "WHERE MailId=? ORDER BY LocalId";

// A record holds its compressed body while this lives: for the time of one write.
class ScopedBodyCompression {
 public:
  // The type is noted before the compression changes it. The destructor needs it both to see
  // whether anything happened and to restore it.
  explicit ScopedBodyCompression(entity::MailContent* content) : content_(content), type_(content->CompressType) {
    content->CompressBody(&plain_text_);
  }
  ~ScopedBodyCompression() {
    // The same type as before means that nothing was compressed. A swap would then replace the
    // body with whatever plain_text_ holds, or follow a null OrigBody.
    if (content_->CompressType == type_) return;
    content_->CompressType = type_;
    // The plain text goes back by a swap, without a copy of a long body.
    content_->OrigBody->swap(plain_text_);
  }
  ScopedBodyCompression(const ScopedBodyCompression&) = delete;

 private:
  entity::MailContent* const content_;
  const uint8_t type_;
  std::string plain_text_;
};

}  // namespace

MailContentProvider::MailContentProvider(entity::AccountKey account, Connection2* connection)
    : account_(account),
      connection_(connection),
      table_(std::make_unique<MailContentTable>(connection, account.kind)) {}

MailContentProvider::~MailContentProvider() = default;

bool MailContentProvider::Initialize() {
  return table_->CreateTable();
}

bool MailContentProvider::Insert(const std::vector<entity::MailContentPtr>& contents) {
  std::vector<entity::MailContent*> inserted;
  const StatementUse statement = insert_.Use([this] { return table_->PrepareInsertRecord(InsertMode::kReplace); });
  const auto insert = [&](const entity::MailContentPtr& content) {
    // Declared before the binding, so it ends after the Reset below: the statement must let go of
    // the compressed text before the swap puts the plain one back.
    const ScopedBodyCompression compression(content.get());
    const bool stored = table_->BindRecord(statement.get(), *content) && statement->Run();
    statement->Reset();  // the body is bound in place
    // A record that came with an id keeps it. Only one with LocalId 0 takes the id of its new row,
    // and it must do so before the next insert changes last_insert_id.
    if (!stored || content->LocalId != 0) return stored;
    content->LocalId = connection_->last_insert_id();
    inserted.push_back(content.get());
    return true;
  };
  if (ForEachInSavepoint(connection_, statement.get(), contents, insert)) return true;
  // The rows are gone with the savepoint, so the ids handed out for them must go too, or a second
  // try would take these records for stored ones. Records that came with an id are not in this
  // list.
  for (entity::MailContent* content : inserted) content->LocalId = 0;
  return false;
}

bool MailContentProvider::UpdateBodies(const std::vector<entity::MailContentPtr>& contents) {
  const StatementPtr statement = table_->PrepareUpdateByKey({"OrigBody", "CompressType"});
  return ForEachInSavepoint(connection_, statement.get(), contents, [&](const entity::MailContentPtr& content) {
    // A body that is not loaded is no failure and leaves the stored one as it is.
    if (!content->OrigBody) return true;
    const ScopedBodyCompression compression(content.get());
    // CompressType is bound after the compression, so the row says in which form its body really
    // is. The id comes last, for the key.
    const bool stored = statement->BindTextInPlace(0, *content->OrigBody) &&
                        BindValues(statement.get(), 1, content->CompressType, content->LocalId) && statement->Run();
    // As in Insert, this must come before `compression` restores the plain text.
    statement->Reset();
    return stored;
  });
}

bool MailContentProvider::QueryByMailId(int64_t mail_id, bool only_calendar,
                                        std::vector<entity::MailContentPtr>* contents) {
  // The filter is in the query, so with only_calendar the other bodies are neither read nor
  // unpacked.
  const std::string_view where = only_calendar ? "WHERE MailId=? AND ContentType=2 ORDER BY LocalId" : kOfMail;
  if (!Query(mail_id, where, contents)) return false;
  for (const entity::MailContentPtr& content : *contents) content->UncompressBody();
  return true;
}

// The text may be compressed: look at CompressType, or call UncompressBody, before using it.
bool MailContentProvider::QueryStoredByMailId(int64_t mail_id, std::vector<entity::MailContentPtr>* contents) {
  return Query(mail_id, kOfMail, contents);
}

bool MailContentProvider::Query(int64_t mail_id, std::string_view where,
                                std::vector<entity::MailContentPtr>* contents) {
  contents->clear();
  const StatementPtr statement = table_->PrepareSelectRecords(where);
  const bool read =
      statement && statement->BindInt64(0, mail_id) && ReadRows(statement.get(), [&](const Statement& row) {
        entity::MailContentPtr content = entity::CreateMailContentForAccountType(account_.kind);
        table_->ReadRecord(row, content.get());
        contents->push_back(std::move(content));
      });
  // After a failure the caller gets an empty list, not the first few bodies.
  if (!read) contents->clear();
  return read;
}

bool MailContentProvider::DeleteByMailId(int64_t mail_id) {
  return RunWith(table_->PrepareDelete("WHERE MailId=?").get(), mail_id);
}

// For a mail with the bodies 4, 5 and 9 and kept = {4, 5}, only 9 is deleted.
bool MailContentProvider::DeleteOthers(int64_t mail_id, const std::set<int64_t>& kept) {
  const StatementPtr statement = table_->PrepareDelete("WHERE MailId=? AND NOT QXInSet(LocalId,?)");
  return statement && statement->BindInt64(0, mail_id) && BindIdSet(statement.get(), 1, kept) && statement->Run();
}

bool MailContentProvider::KeepMailsWithoutContent(std::set<int64_t>* mail_ids) {
  // A mail without rows and one whose rows all have a NULL body both count as without content. An
  // empty text is not NULL and counts as a body.
  const StatementPtr statement = table_->PrepareSelect({"1"}, "WHERE MailId=? AND OrigBody NOTNULL LIMIT 1");
  std::set<int64_t> without;
  const bool read = ForEachInSavepoint(connection_, statement.get(), *mail_ids, [&](int64_t id) {
    if (!statement->BindInt64(0, id)) return false;
    // Step gives false both for no row and for an error, so ok() below decides whether the answer
    // counts. The ids come in ascending order, which makes end() the right hint.
    if (!statement->Step()) without.insert(without.end(), id);
    return statement->ok();
  });
  // After a failure the caller's set is unchanged.
  if (read) *mail_ids = std::move(without);
  return read;
}

}  // namespace storage
