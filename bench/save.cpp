// Stores 100,000 mails in batches, with their entries in the full-text index, and the rows and entries that they became
// without anything in between.
// Links: storage sqlite3
#include <sqlite3.h>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/files/files.h"
#include "platform/sql/full_text.h"
#include "platform/sql/statement.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "storage/search/search_storage.h"
#include "storage/search/tokenizer.h"

namespace {

// kSample has to be a multiple of kBatch: the first 20 batches then end exactly at mail 1,000, and
// the copied index is checked for that number of entries.
constexpr int kMails = 100'000, kBatch = 50, kSample = 1000;

using bench::Expect;

// The caller owns the statement and has to finalize it. The SQL itself serves as the message if it
// does not compile.
sqlite3_stmt* Prepare(sqlite3* connection, const std::string& sql) {
  sqlite3_stmt* statement = nullptr;
  Expect(sqlite3_prepare_v2(connection, sql.c_str(), -1, &statement, nullptr) == SQLITE_OK, sql);
  return statement;
}

// The rows that the first mails got in one table, to be inserted again and again into a table of the same layout.
class BareTable {
 public:
  // `mail_column` holds the mail's id; behind a key that the table gives itself.
  BareTable(sqlite3* source, sqlite3* target, const std::string& name, int mail_column)
      : target_(target), mail_column_(mail_column), rows_(kSample) {
    // The table must exist in the target before the insert further down can be compiled.
    CopyLayout(source, name);
    sqlite3_stmt* select = Prepare(source, "SELECT * FROM " + name);
    const int columns = sqlite3_column_count(select);
    while (sqlite3_step(select) == SQLITE_ROW) {
      // Gathers the rows by mail, as a mail may have several in one table or none. Ids 1 to 999
      // get the slot of the same number and mail 1,000 gets slot 0.
      std::vector<sqlite3_value*>& row = rows_[sqlite3_column_int64(select, mail_column) % kSample].emplace_back();
      // The values of a row are valid only until the next step, so each is duplicated. The
      // duplicates also outlive the source connection, which main closes before the first insert.
      for (int i = 0; i < columns; ++i) row.push_back(sqlite3_value_dup(sqlite3_column_value(select, i)));
    }
    sqlite3_finalize(select);
    // One marker for each column: a table of four columns gets "?,?,?,?".
    std::string markers = "?";
    for (int i = 1; i < columns; ++i) markers += ",?";
    insert_ = Prepare(target, "INSERT INTO " + name + " VALUES(" + markers + ")");
  }
  // Has to run before the target connection is closed, as sqlite3_close refuses while a statement
  // is open.
  ~BareTable() { sqlite3_finalize(insert_); }
  // A copy would finalize the same statement a second time.
  BareTable(const BareTable&) = delete;

  // Inserts the rows of a sampled mail under a new id: 1,001 takes those of mail 1, 2,000 those of
  // mail 1,000.
  void Insert(int mail_id) {
    for (const std::vector<sqlite3_value*>& row : rows_[static_cast<size_t>(mail_id) % kSample]) {
      // With a mail column of 1, column 0 is never bound. It stays NULL, for which the table gives
      // a new key, where the sampled key would collide on the next use. SQLite counts parameters
      // from 1, hence i + 1.
      for (int i = mail_column_; i < static_cast<int>(row.size()); ++i) sqlite3_bind_value(insert_, i + 1, row[i]);
      // Comes after the loop, since that has just bound the id of the sampled mail here.
      sqlite3_bind_int(insert_, mail_column_ + 1, mail_id);
      Expect(sqlite3_step(insert_) == SQLITE_DONE, "A bare insert");
      sqlite3_reset(insert_);
    }
  }

 private:
  void CopyLayout(sqlite3* source, const std::string& name) {
    const size_t dot = name.find('.');
    const std::string schema = name.substr(0, dot);
    // Descending order puts "table" before "index", as an index needs its table. Indexes that
    // SQLite makes itself have no SQL and are left out; they come with the table.
    sqlite3_stmt* layout = Prepare(source, "SELECT sql FROM " + schema + ".sqlite_master WHERE tbl_name='" +
                                               name.substr(dot + 1) + "' AND sql NOTNULL ORDER BY type DESC");
    while (sqlite3_step(layout) == SQLITE_ROW) {
      std::string sql = reinterpret_cast<const char*>(sqlite3_column_text(layout, 0));
      // The schema goes behind the second space, so exactly two words may stand before the name.
      // An index gets it before its own name, as in CREATE INDEX content.name ON table, which is
      // where SQLite wants it.
      sql.insert(sql.find(' ', sql.find(' ') + 1) + 1, schema + ".");  // CREATE TABLE schema.name
      Expect(sqlite3_exec(target_, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK, sql);
    }
    sqlite3_finalize(layout);
  }

  sqlite3* const target_;
  sqlite3_stmt* insert_ = nullptr;
  const int mail_column_;
  // The first index is the mail's id modulo kSample, the second the row, the third the column.
  std::vector<std::vector<std::vector<sqlite3_value*>>> rows_;  // by mail
};

// The same for the index; its words are cut by the client's own tokenizer.
class BareIndex {
 public:
  BareIndex(const std::string& source_path, const std::string& path) {
    platform::sql::Connection source;
    for (auto [connection, file] : {std::pair(&source, source_path), std::pair(&target_, path)}) {
      // SQLite knows a tokenizer only on the connection where it was added, so both need it before
      // they touch the full-text table.
      Expect(connection->Open(file) && AddTokenizer(connection, "quorvane", storage::MakeSearchTokenizer), "Opening");
    }
    Expect(target_.Execute("PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL; PRAGMA cache_size=4000"), "Opening");
    // Only these two are created by hand; a full-text table makes its helper tables itself.
    const auto layout = source.Prepare("SELECT sql FROM sqlite_master WHERE name IN ('Search','SearchRank')");
    while (layout->Step()) Expect(target_.Execute(std::string(layout->GetText(0))), "Copying the index");
    // The entries are numbered from 0 in the order of their rowid, so id 1,001 later takes the
    // second one. It need not be the mail that BareTable takes for the same id.
    const auto select = source.Prepare("SELECT * FROM Search ORDER BY rowid");
    while (select->Step()) {
      std::vector<std::string>& row = rows_.emplace_back();
      for (int i = 0; i < select->column_count(); ++i) row.emplace_back(select->GetText(i));
    }
    insert_ = target_.Prepare(
        "INSERT INTO Search(rowid,Subject,Froms,Tos,Ccs,Bccs,Content,Attachments) VALUES(?,?,?,?,?,?,?,?)");
    insert_rank_ = target_.Prepare("INSERT INTO SearchRank VALUES(?,?)");
    // Holds only while the source has just the sampled mails, so this object must be made before
    // further batches are saved.
    Expect(insert_ && insert_rank_ && rows_.size() == kSample, "Copying the index");
  }

  void Insert(int first, int count) {
    target_.Execute("BEGIN");
    for (int id = first; id < first + count; ++id) {
      const std::vector<std::string>& row = rows_[static_cast<size_t>(id) % kSample];
      insert_->BindInt64(0, id);
      // The texts go behind the rowid, so a row must have the seven columns that the insert names.
      // Here parameters are counted from 0, unlike in BareTable.
      for (int i = 0; i < static_cast<int>(row.size()); ++i) insert_->BindTextInPlace(i + 1, row[i]);
      insert_rank_->BindInt64(0, id);
      insert_rank_->BindInt64(1, id);
      Expect(insert_->Run() && insert_rank_->Run(), "A bare entry");
      insert_->Reset();
      insert_rank_->Reset();
    }
    Expect(target_.Execute("COMMIT"), "A bare commit");
  }

 private:
  // Declared before the statements, so that it is destroyed after them.
  platform::sql::Connection target_;
  std::unique_ptr<platform::sql::Statement> insert_, insert_rank_;
  std::vector<std::vector<std::string>> rows_;
};

// Opens a pair of databases as one connection, which the caller closes. The folder must exist, as
// SQLite creates files but no folders. ATTACH comes first, because a later setting names its
// schema.
sqlite3* OpenBare(const std::string& folder) {
  sqlite3* connection = nullptr;
  Expect(sqlite3_open((folder + "/mail.db").c_str(), &connection) == SQLITE_OK, "Opening");
  const std::string settings = "ATTACH '" + folder +
                               "/content.db' AS content; PRAGMA main.journal_mode=TRUNCATE; "
                               "PRAGMA content.journal_mode=TRUNCATE; PRAGMA cache_size=2000";
  Expect(sqlite3_exec(connection, settings.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK, "Opening");
  return connection;
}

}  // namespace

int main() {
  platform::ExitManager exit_manager;
  platform::PlainLoop loop;
  const std::string folder = platform::CreateTemporaryFolder("/tmp", "quorvane-bench-");
  storage::AccountStorage storage({1, entity::kImap}, folder + "/ours");
  Expect(storage.Initialize(), "Opening");
  storage::SearchStorage index(folder + "/ours/search.db");
  bool is_new = false;
  Expect(index.Initialize(&is_new), "Opening the index");
  bench::StoredMails mails;
  int number = 1;
  // Saves the kBatch mails from `number` on and gives the time. It sees `number` by reference, so
  // the loops that call it only have to move it on. The mails are made outside the measured part.
  const auto save_batch = [&] {
    std::vector<std::shared_ptr<entity::Mail>> batch;
    for (int i = 0; i < kBatch; ++i) {
      batch.push_back(mails.Make(number + i));
      batch.back()->meta->Mailbox = "INBOX";
      batch.back()->meta->RemoteId = std::to_string(number + i);
    }
    const auto save = [&] {
      return std::ranges::all_of(batch, [&](const auto& mail) { return storage::SaveMail(&storage, mail); }) &&
             storage.search_provider()->IndexMails({batch.begin(), batch.end()});
    };
    return bench::Measure([&] {
      Expect(storage.ExecuteInTransaction(save), "Saving");
      std::vector<storage::SearchStorage::Item> items;
      for (const auto& mail : batch) items.push_back({mail->meta->LocalId, mail});
      Expect(index.Apply(items), "Indexing");
    });
  };
  // Fills the storage with the sample, without keeping the times. `number` is 1,001 afterwards,
  // where the measured loop goes on.
  for (; number <= kSample; number += kBatch) save_batch();

  platform::CreateFolder(folder + "/bare");
  sqlite3* source = OpenBare(folder + "/ours");
  sqlite3* bare = OpenBare(folder + "/bare");
  bench::Times times;
  {
    // The last argument is 1 for the two tables that have a key of their own in front of the
    // mail's id.
    BareTable metas(source, bare, "main.MailMeta", 0), contents(source, bare, "content.MailContent", 1),
        attachments(source, bare, "main.MailAttachment", 1), queue(source, bare, "main.SearchSync", 0);
    sqlite3_close(source);
    BareIndex bare_index(index.path(), folder + "/bare/search.db");
    for (; number <= kMails; number += kBatch) {  // taking turns, so that a busy machine slows both
      times.ours += save_batch();
      times.other += bench::Measure([&] {
        // One transaction for the rows of all four tables, and a second one in BareIndex, like the
        // batch above with its storage and its index.
        sqlite3_exec(bare, "BEGIN", nullptr, nullptr, nullptr);
        for (int id = number; id < number + kBatch; ++id) {
          for (BareTable* table : {&metas, &contents, &attachments, &queue}) table->Insert(id);
        }
        Expect(sqlite3_exec(bare, "COMMIT", nullptr, nullptr, nullptr) == SQLITE_OK, "A bare commit");
        bare_index.Insert(number, kBatch);
      });
    }
  }
  // The block above has ended, so the inserts of the four tables are finalized and the connection
  // can close.
  sqlite3_close(bare);
  platform::DeletePath(folder, true);
  bench::Report("save", 1.5, times, 1e6 / kMails, "us a mail");
}
