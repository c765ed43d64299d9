/*
 * Keeps the full-text index of mails in a database of its own and answers searches. One connection
 * writes, a second one reads under the lock asking_, so a search need not wait for a running
 * Apply. Initialize starts with an empty index if the version in the file is another one, and
 * SetComplete writes the version. For a search MakeQuestion makes the MATCH text, ReadIds finds
 * the mails, and ReadHits finds what matched in them; there the SQL function QXHits calls back
 * into this object, with question_ and found_ as its input and output.
 */
#include "storage/search/search_storage.h"

#include "entity/reading_number.h"
#include "entity/visible_text.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/sql/full_text.h"
#include "platform/system/crash_mark.h"
#include "shared/text.h"
#include "shared/utf8.h"
#include "storage/base/connection.h"
#include "storage/search/long_text.h"
#include "storage/search/match_expression.h"
#include "storage/search/search_hits.h"
#include "storage/search/search_rank_table.h"
#include "storage/search/tokenizer.h"
#include "storage/search/word_places.h"

namespace storage {
namespace {

// Must be raised with a change to any of these, as Initialize keeps a file with this number as it
// is.
constexpr int kVersion = 6;  // of the tables, of what is indexed and of how texts fall into words
constexpr int kCachePages = 4000;
constexpr int kWalPages = 4000;  // many mails that are learned at once change the same pages again and again
// Above this nothing is searched and the result is empty, which does not count as a failure.
constexpr int kMostTerms = 32;
constexpr size_t kMostText = 16 << 20;  // more than any book

SearchStorage::Text MakeText(const entity::Mail& mail) {
  std::vector<entity::MailContentPtr> contents = mail.contents;
  for (entity::MailContentPtr& content : contents) {
    if (content->CompressType == 0) continue;
    content = content->Clone();  // so that not all mails of a batch are in memory at full length
    content->UncompressBody();
  }
  const uint64_t number = entity::GetReadingNumber(contents);
  // The mail is then indexed without its text, but still with subject, addresses and attachment
  // names. The mark lives until the function returns and so covers all the work on the text.
  if (platform::CrashMark::IsSuspect(number)) return {};
  const platform::CrashMark mark(number);
  std::string text = entity::GetVisibleText(contents, mail.meta->PreferredCharset);
  shared::NormalizeWhitespace(&text);  // or a mail of nothing but blank lines would lie there with all its megabytes
  text = LeaveOutNumbers(std::move(text));
  // Numbers were left out before, so they take no room from words here. The cut may fall within a
  // character, which has to be mended.
  if (text.size() > kMostText) text = shared::ToValidUtf8(text.substr(0, kMostText));
  // Comes last, as the places must fit the text exactly as it is stored.
  std::string places = NotePlaces(text);
  return {std::move(text), std::move(places)};
}

std::string GetAttachmentNames(const entity::Mail& mail) {
  std::string names;
  for (const auto* attachments : {&mail.attachments, &mail.huge_attachments}) {
    for (const entity::MailAttachmentPtr& attachment : *attachments) AppendLine(attachment->Name, &names);
  }
  return names;
}

}  // namespace

SearchStorage::SearchStorage(std::string path) : path_(std::move(path)) {}

SearchStorage::~SearchStorage() = default;

bool SearchStorage::Initialize(bool* is_new) {
  int version = 0;
  const bool opened = Open();
  // Only a damaged file is replaced. After another failure it stays where it is, and is_new is not
  // set.
  if (!opened && !is_damaged_) return false;
  *is_new = !opened || !connection_->GetUserVersion(&version) || version != kVersion;
  // It gathers more words before it writes them, so there is less to merge. Kept in the file.
  return (!*is_new ||
          (Delete() && Open() && connection_->Execute("INSERT INTO Search(Search,rank) VALUES('hashsize',4194304)"))) &&
         OpenForQuestions();
}

// Whether its file is damaged is known from then on.
bool SearchStorage::Note(const Connection2& connection, bool done) {
  // The work is done before this call, as its result is an argument, so the connection already
  // knows of damage. The mark stays until Delete.
  if (connection.is_damaged()) is_damaged_ = true;
  return done;
}

bool SearchStorage::Open() {
  connection_ = std::make_unique<Connection2>();
  connection_->set_journal_mode(Connection2::kWal);
  connection_->set_cache_size(kCachePages);
  rank_table_ = std::make_unique<SearchRankTable>(connection_.get());
  // kFull: what is in the index leaves the queue, so it must be on the disk by then.
  const bool opened = connection_->Open(path_, Connection2::kFail) && connection_->SetSynchronous(Connection2::kFull) &&
                      connection_->Execute("PRAGMA wal_autocheckpoint=" + std::to_string(kWalPages)) &&
                      InstallFunctions(connection_.get()) && CreateTables();
  if (!opened) LOG(ERROR) << "Open or create search table failed";
  return Note(*connection_, opened);
}

// Comes after Open, which creates the file and the tables that are read here.
bool SearchStorage::OpenForQuestions() {
  const std::lock_guard lock(asking_);
  questions_ = std::make_unique<Connection2>();
  questions_->set_journal_mode(Connection2::kWal);
  questions_->set_cache_size(kCachePages);
  return Note(*questions_, questions_->Open(path_, Connection2::kFail, Connection2::kExisting) &&
                               InstallFunctions(questions_.get()));
}

// Functions and tokenizers belong to a connection and not to the file, so both connections need
// them. In Open this must run before CreateTables, because the table names the tokenizer.
bool SearchStorage::InstallFunctions(Connection2* connection) {
  return platform::sql::AddTokenizer(connection, "quorvane", MakeSearchTokenizer) &&
         platform::sql::AddMatchFunction(
             connection, "QXHits",
             [this](const platform::sql::MatchedRow& row, const std::vector<platform::sql::Value>&,
                    platform::sql::Value* result) {
               if (question_)
                 FindHits(row, question_->typed_sizes, std::bind_front(&SearchStorage::ReadContent, this), &found_);
               // SQL gets nothing of use: the hits go to found_, where ReadHits takes them once
               // the row is there.
               result->SetNull();
             }) &&
         RegisterRankFunction(connection) && connection->RegisterInSetFunction();
}

bool SearchStorage::CreateTables() {
  std::string columns;
  // The comma behind the last column separates it from the options. With columnsize=0 FTS5 stores
  // no number of words for each text, which only a ranking by relevance would need often.
  for (const char* column : kSearchColumns) columns.append(column).append(",");
  return connection_->Execute("CREATE VIRTUAL TABLE IF NOT EXISTS Search USING fts5(" + columns +
                              "tokenize='quorvane',columnsize=0)") &&
         connection_->Execute("CREATE TABLE IF NOT EXISTS SearchPlaces(rowid INTEGER PRIMARY KEY,Places BLOB)") &&
         rank_table_->CreateTable();
}

// Until this is called a new file has version 0, so an index that was not filled to its end is
// started again by the next Initialize.
bool SearchStorage::SetComplete() {
  return connection_ && connection_->SetUserVersion(kVersion);
}

bool SearchStorage::Delete() {
  // Statements must be gone before the connection they were prepared on, and both connections
  // before the files.
  for (KeptStatement* const statement : {&insert_, &remove_, &add_places_, &remove_places_}) *statement = {};
  rank_table_.reset();
  connection_.reset();
  {
    const std::lock_guard lock(asking_);
    // This one belongs to questions_, so it is dropped under the same lock; a running search ends
    // first.
    read_places_ = {};
    questions_.reset();
  }
  is_damaged_ = false;
  bool deleted = true;
  // The database goes last: a log that outlived it could be taken for that of a new database with
  // the same name. A failure does not keep the other files from being tried.
  for (const char* suffix : {"-wal", "-shm", ""}) deleted &= platform::DeletePath(path_ + suffix, false);
  return deleted;
}

bool SearchStorage::Apply(const std::vector<Item>& items) {
  if (!connection_) return false;
  // A call without items is used to let FTS5 join parts of its index, limited to a portion of
  // about 500 pages.
  if (items.empty()) return connection_->Execute("INSERT INTO Search(Search,rank) VALUES('merge',500)");
  return Note(*connection_, connection_->RunInSavepoint([&] {
    // Each mail is removed first, so an item that comes again replaces its row instead of adding
    // one. An item without a mail is just a removal. The first failure ends the loop, and the
    // savepoint takes all back.
    return std::ranges::all_of(items,
                               [&](const Item& item) { return Remove(item.mail_id) && (!item.mail || Insert(item)); });
  }));
}

bool SearchStorage::Remove(int64_t mail_id) {
  // Insert writes the rank last and within the same savepoint, so without it there is nothing to
  // delete.
  if (!rank_table_->HasRank(mail_id)) return true;
  const StatementUse statement =
      remove_.Use([this] { return connection_->Prepare("DELETE FROM Search WHERE rowid=?"); });
  const StatementUse places =
      remove_places_.Use([this] { return connection_->Prepare("DELETE FROM SearchPlaces WHERE rowid=?"); });
  return RunWith(statement.get(), mail_id) && RunWith(places.get(), mail_id) && rank_table_->RemoveRank(mail_id);
}

size_t SearchStorage::LazyText::Prepare(const entity::Mail& mail) {
  const std::lock_guard lock(mutex_);
  // The text was used already; making it again would cost time and memory for nothing.
  if (taken_) return 0;
  // The lock is held meanwhile, so a Take at the same time waits for this text instead of making a
  // second one.
  if (!text_) text_ = MakeText(mail);
  return text_->text.size();
}

SearchStorage::Text SearchStorage::LazyText::Take(const entity::Mail& mail) {
  const std::lock_guard lock(mutex_);
  taken_ = true;
  // Leaves nothing behind, so the memory is free as soon as the caller is done. If Prepare did not
  // get to this mail, the text is made here.
  std::optional<Text> text = std::exchange(text_, std::nullopt);
  return text ? std::move(*text) : MakeText(mail);
}

void SearchStorage::PrepareTexts(const std::vector<Item>& items) {
  constexpr size_t kMostAhead = 16 << 20;
  size_t bytes = 0;
  for (const Item& item : items) {
    if (item.mail) bytes += item.text->Prepare(*item.mail);
    // Checked after adding: with texts of 10, 5 and 4 MB the third is still made, and those behind
    // it are left to Take. This bounds the memory for texts that wait.
    if (bytes > kMostAhead) return;
  }
}

bool SearchStorage::Insert(const Item& item) {
  const StatementUse statement = insert_.Use([this] {
    return connection_->Prepare(
        "INSERT INTO Search(rowid,Subject,Froms,Tos,Ccs,Bccs,Content,Attachments) VALUES(?,?,?,?,?,?,?,?)");
  });
  // Written only if there are places; the row for a mail without text is left out.
  const StatementUse places = add_places_.Use(
      [this] { return connection_->Prepare("INSERT OR REPLACE INTO SearchPlaces(rowid,Places) VALUES(?,?)"); });
  const entity::MailMeta& meta = *item.mail->meta;
  const Text text = item.text->Take(*item.mail);
  // The values follow the columns in the statement. The sender is a single address but is stored
  // as a line like the others, so that FindAddresses can read it.
  return RunWith(statement.get(), item.mail_id, meta.Subject, MakeAddressLines({meta.Froms}),
                 MakeAddressLines(meta.Tos.items()), MakeAddressLines(meta.Ccs.items()),
                 MakeAddressLines(meta.Bccs.items()), text.text, GetAttachmentNames(*item.mail)) &&
         (text.places.empty() ||
          (places && places->BindInt64(0, item.mail_id) && places->BindBlob(1, text.places) && places->Run())) &&
         rank_table_->AddRank(item.mail_id, meta.ReceivedDate);
}

SearchStorage::Question SearchStorage::MakeQuestion(const MatchExpression& expression) {
  // The index would find nothing at all because of a term without a word, as "-".
  const MatchExpression with_words =
      expression.Filter([](const MatchExpression::Node& term) { return GetLastWordSize(term.text) > 0; });
  Question question;
  if (with_words.CountTerms() > kMostTerms) {
    LOG(WARNING) << "Search: Max terms exceeded.";
    return question;
  }
  std::vector<std::string> keywords;
  // This happens, for example, when no term had a word. An empty match makes ReadIds and ReadHits
  // answer true with nothing found.
  if (!with_words.Build(&question.match, &keywords)) return {};
  // FTS5 numbers phrases as they stand in the text, and Build keeps the terms in the order of the
  // nodes. So a phrase number is an index into typed_sizes, and terms without a prefix need their
  // 0 there.
  for (const MatchExpression::Node& node : with_words.nodes()) {
    if (node.kind == MatchExpression::kTerm) {
      question.typed_sizes.push_back(node.prefix ? GetLastWordSize(node.text) : 0);
    }
  }
  return question;
}

bool SearchStorage::QueryIds(const MatchExpression& expression, IdsAndRanks* ids_and_ranks) {
  // For SQLite a limit of -1 means no limit.
  return ReadIds(MakeQuestion(expression), -1, 0, ids_and_ranks);
}

bool SearchStorage::QueryHits(const MatchExpression& expression, int limit, int offset,
                              std::vector<qx::SearchMailHit>* hits) {
  hits->clear();
  const Question question = MakeQuestion(expression);
  IdsAndRanks page;
  // First the page, then the hits: QXHits reads texts, and this way it does so for the mails of
  // the page instead of for all that match. The lock is released in between, so a mail removed
  // meanwhile is missing in the result.
  if (!ReadIds(question, limit, offset, &page)) return false;
  std::set<int64_t> mail_ids;
  for (const auto& [mail_id, rank] : page) mail_ids.insert(mail_id);
  return ReadHits(question, mail_ids, hits);
}

bool SearchStorage::QueryHits(const MatchExpression& expression, const std::set<int64_t>& mail_ids,
                              std::vector<qx::SearchMailHit>* hits) {
  return ReadHits(MakeQuestion(expression), mail_ids, hits);
}

bool SearchStorage::ReadIds(const Question& question, int limit, int offset, IdsAndRanks* ids_and_ranks) {
  ids_and_ranks->clear();
  if (question.match.empty()) return true;
  const std::lock_guard lock(asking_);
  if (!questions_) return false;
  // CROSS: the other way round each mail of the account would be a question of its own.
  const StatementPtr statement = questions_->Prepare(
      "SELECT Search.rowid,SearchRank.RecvTime AS rank1 FROM Search CROSS JOIN SearchRank "
      "ON Search.rowid=SearchRank.rowid WHERE Search MATCH ? ORDER BY rank1 DESC,Search.rowid DESC LIMIT ? OFFSET ?");
  const bool read = statement && BindValues(statement.get(), 0, question.match, limit, offset) &&
                    ReadRows(statement.get(), [&](const Statement& row) {
                      ids_and_ranks->emplace_back(row.GetInt64(0), row.GetInt64(1));
                    });
  // No half list is handed out as if it were complete.
  if (!read) ids_and_ranks->clear();
  return Note(*questions_, read);
}

// A text has up to 16 MB, and the first page of hits may hold many such.
ContentPart SearchStorage::ReadContent(int64_t mail_id, int first_word, int last_word) {
  // Runs within a row of ReadHits, which holds asking_ for questions_ and this statement; the lock
  // is not taken here.
  const StatementUse statement =
      read_places_.Use([this] { return questions_->Prepare("SELECT Places FROM SearchPlaces WHERE rowid=?"); });
  std::string places;
  if (statement && BindValues(statement.get(), 0, mail_id)) ReadFirstValue(statement.get(), &places);
  const TextRange range = FindRange(places, first_word, last_word);
  // The range may begin at another word than asked for, so its number goes along and FindHits can
  // count from it.
  ContentPart part{.first_word = range.first_word};
  // FTS5 keeps the texts in this table of its own, with columns named c0, c1 and so on; Content is
  // c5.
  questions_->ReadPart("Search_content", "c" + std::to_string(kContentColumn), mail_id, range.begin, range.size,
                       &part.text);
  return part;
}

bool SearchStorage::ReadHits(const Question& question, const std::set<int64_t>& mail_ids,
                             std::vector<qx::SearchMailHit>* hits) {
  hits->clear();
  if (question.match.empty() || mail_ids.empty()) return true;
  const std::lock_guard lock(asking_);
  if (!questions_) return false;
  // BETWEEN lets FTS5 skip rows outside the range, and QXInSet then picks exactly. For the mails
  // 5, 9 and 40 the range is 5 to 40, and mail 6 is dropped by the set.
  const StatementPtr statement = questions_->Prepare(
      "SELECT Search.rowid,SearchRank.RecvTime AS rank1,QXHits(Search) FROM Search CROSS JOIN SearchRank "
      "ON Search.rowid=SearchRank.rowid WHERE Search MATCH ? AND Search.rowid BETWEEN ? AND ? "
      "AND QXInSet(Search.rowid,?)");
  if (!statement || !BindValues(statement.get(), 0, question.match, *mail_ids.begin(), *mail_ids.rbegin()) ||
      !BindIdSet(statement.get(), 3, mail_ids)) {
    return Note(*questions_, false);
  }
  // QXHits reads it while the statement runs. It points to an object of the caller and must not
  // stay set afterwards.
  question_ = &question;
  const bool read = ReadRows(statement.get(), [&](const Statement& row) {
    found_.mail_id = row.GetInt64(0);
    found_.rank = row.GetInt64(1);
    // Empties found_ for the next row, which would otherwise also show columns that matched in
    // this mail.
    hits->push_back(std::exchange(found_, {}));
  });
  question_ = nullptr;
  if (!read) hits->clear();
  // The statement has no order of its own. This is the one of ReadIds: latest first, and the
  // higher number first at equal times.
  std::ranges::sort(*hits, std::greater(),
                    [](const qx::SearchMailHit& hit) { return std::pair(hit.rank, hit.mail_id); });
  return Note(*questions_, read);
}

}  // namespace storage
