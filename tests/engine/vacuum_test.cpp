/*
 * Checks that vacuuming gives back the unused room in a client's databases without changing what
 * they hold. SetUp() lets a real client receive one mail, closes it and blows up each file. The
 * tests then vacuum everything, one kind or one account, and Wasteful() names the files that are
 * still too big. Refused requests, missing files and damaged files are covered as well.
 */
#include "storage/app/vacuum.h"

#include "engine/listing/mail_list_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/files/files.h"
#include "platform/sql/connection.h"
#include "shared/paths.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace storage {
namespace {

constexpr const char* kUser = "anna@example.org";
// 2 MiB. Wasteful() goes by size alone, so a file's real content must stay below this.
constexpr int64_t kWaste = 2 << 20;

// The databases as a client leaves them that has received mail, each with room that nothing uses any more.
class VacuumTest : public testing::Test {
 protected:
  void SetUp() override {
    test::Dovecot server;
    server.AddUser(kUser, "secret");
    server.Deliver(kUser, "INBOX", "From: b@example.com\r\nSubject: Harbour\r\n\r\nAt noon\r\n");
    {
      // The inner block ends the client before the files are changed from outside.
      test::Client client(profile_.path());
      account_ = client.AddPOPAccount(server, kUser, "secret");
      folder_ = cache::GetAccountMeta(account_)->data_path;
      const auto listed = client.Expect<qx::ListMailCallback>();
      qx::ListNewMails(cache::GetMailboxByType(account_, 1), {}, qx::kAllMails, 2, listed);
      mail_ = std::get<1>(listed.Wait()).at(0)->LocalId;
      // The search index is filled some time after the listing has returned, so the mail has to be
      // waited for.
      ASSERT_TRUE(test::Becomes([&] { return Query("search.db", "SELECT count(*) FROM SearchRank"); }, "1"));
    }
    // The vacuum runs without a client here, so the paths have to be set for it.
    shared::RegisterPathProvider(profile_.path());
    for (const char* name : kFiles) {
      // SQLite keeps the pages of a dropped table in the file for later use, so it stays big until
      // vacuumed.
      Execute(name, "CREATE TABLE Waste AS SELECT zeroblob(" + std::to_string(kWaste) + ") AS Data; DROP TABLE Waste");
    }
    ASSERT_EQ(Wasteful(), "app mail content search calendar contacts ");
  }

  std::string PathOf(const std::string& name) const {
    // A name found in neither place gives a path in the account's folder. Once app.db is deleted,
    // it has to be looked for in the profile directly.
    return platform::PathExists(profile_ / name) ? profile_ / name : folder_ + "/" + name;
  }
  void Execute(const std::string& name, const std::string& sql) const {
    platform::sql::Connection file;
    ASSERT_TRUE(file.Open(PathOf(name), file.kExisting) && file.Execute(sql)) << name;
  }
  std::string Query(const std::string& name, const std::string& sql) const {
    platform::sql::Connection file;
    // Gives "" if the file is missing, can't be opened or has no row, so it can be polled before
    // the file exists.
    const auto statement =
        platform::PathExists(PathOf(name)) && file.Open(PathOf(name), file.kExisting) ? file.Prepare(sql) : nullptr;
    return statement && statement->Step() ? std::string(statement->GetText(0)) : "";
  }
  std::string Wasteful() const {
    std::string names;
    for (const std::string name : kFiles) {
      const auto file = platform::GetFileInfo(PathOf(name));
      if (file && file->size >= kWaste) names += name.substr(0, name.find('.')) + " ";
    }
    return names;
  }

  static constexpr const char* kFiles[] = {"app.db",    "mail.db",     "content.db",
                                           "search.db", "calendar.db", "contacts.db"};
  const test::TemporaryFolder profile_;
  std::string folder_;
  int64_t account_ = 0, mail_ = 0;
};

TEST_F(VacuumTest, FilesShrinkAndKeepWhatTheyHold) {
  // The raw blocks of the search index, so any change in them shows.
  const std::string index = "SELECT group_concat(hex(block)) FROM Search_data";
  const std::string indexed = Query("search.db", index), journal = Query("app.db", "PRAGMA journal_mode");
  ASSERT_NE(indexed, "");
  ASSERT_TRUE(VacuumAsRequested(0, ""));
  EXPECT_EQ(Wasteful(), "");
  EXPECT_EQ(Query("search.db", index), indexed);
  EXPECT_EQ(Query("app.db", "PRAGMA journal_mode"), journal);

  // A new client must be able to read the mail from the vacuumed files.
  test::Client client(profile_.path());
  const auto mail = client.OnDb([&] { return LoadFullMail(GetAccountStorage(account_), mail_); });
  ASSERT_TRUE(mail);
  EXPECT_EQ(mail->meta->Subject, "Harbour");
  EXPECT_TRUE(mail->GetBodyAsHtml().contains("noon"));
}

TEST_F(VacuumTest, OnlyWhatIsAskedFor) {
  // An account's number with something behind it, an empty or unknown kind, and an unknown type.
  const std::pair<int, std::string> refused[] = {
      {1, "x"}, {1, std::to_string(account_) + "x"}, {2, ""}, {2, "6"}, {3, "1"}};
  for (const auto& [type, value] : refused) EXPECT_FALSE(VacuumAsRequested(type, value)) << type << " " << value;
  // With 0 the account is passed over: the request succeeds, yet mail.db stays big. With 2 it is
  // vacuumed.
  Execute("app.db", "UPDATE Account SET Valid=0");
  EXPECT_TRUE(VacuumAsRequested(2, "1"));
  EXPECT_EQ(Wasteful(), "app mail content search calendar contacts ");
  Execute("app.db", "UPDATE Account SET Valid=2");
  EXPECT_TRUE(VacuumAsRequested(2, "1"));
  EXPECT_EQ(Wasteful(), "app content search calendar contacts ");

  // A missing file is no failure and is not created, and the account's other files shrink all the
  // same.
  platform::DeletePath(PathOf("search.db"), false);
  EXPECT_TRUE(VacuumAsRequested(1, std::to_string(account_)));
  EXPECT_EQ(Wasteful(), "app calendar contacts ");
  EXPECT_FALSE(platform::PathExists(PathOf("search.db")));
}

TEST_F(VacuumTest, DamageIsAFailureAndStaysAsItIs) {
  const std::string garbage(5000, 'x');
  test::WriteText(PathOf("content.db"), garbage);
  EXPECT_FALSE(VacuumAll());
  // The vacuum stops at the damaged file: app.db and mail.db before it have shrunk, those after it
  // have not. content.db is missing here only because the garbage is small.
  EXPECT_EQ(Wasteful(), "search calendar contacts ");
  EXPECT_EQ(test::ReadText(PathOf("content.db")), garbage);

  test::WriteText(PathOf("app.db"), garbage);
  // Both need app.db to find the accounts, so they fail although search.db itself is intact.
  EXPECT_FALSE(VacuumKind(Database::kSearch));
  EXPECT_FALSE(VacuumAccount(account_));
  EXPECT_EQ(test::ReadText(PathOf("app.db")), garbage);

  platform::DeletePath(PathOf("app.db"), false);  // as before the first start
  // With no app.db there is nothing to do, which counts as success and must not create the file.
  EXPECT_TRUE(VacuumAll());
  EXPECT_FALSE(platform::PathExists(profile_ / "app.db"));
}

}  // namespace
}  // namespace storage
