/*
 * Checks that the search index of an account keeps up with its mails while threads, failures,
 * damage and crashes interfere. Mails are saved together with a note for the index in one
 * transaction on QX_DB; the index learns them later in batches, and questions are answered through
 * callbacks. So a test posts its work with Run, waits for the outcome, and asks repeatedly where
 * the index may lag. Once Start has run, the storage must be used only from QX_DB until Stop. Some
 * tests put a function of their own in place of the index to hold up batches or let them fail.
 */
#include "storage/mail/search_provider.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <numeric>
#include <random>

#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "tests/storage/mail/account_fixture.h"
#include "tests/support/becomes.h"

namespace storage {
namespace {

using Subjects = std::map<int64_t, std::string>;  // by mail

// With the real threads, queue and index.
class SearchProviderTest : public AccountFixture {
 protected:
  // The threads have to end before the fixture takes the storage away from under them. Tests that
  // stop them earlier get here too, so stopping twice must do no harm.
  void TearDown() override {
    Stop();
    AccountFixture::TearDown();
  }
  void Start() {
    const AccountStorage* const opened = storage();  // from then on it belongs to QX_DB
    ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
    shared::PostTaskToSearch([] { SearchStorageManager::GetInstance()->MarkInitialized(); });
    SearchStorageManager::GetInstance()->AsyncAdd(opened->account(), opened->folder());
  }
  static void Stop() {
    shared::PostTaskToSearch([] { SearchStorageManager::GetInstance()->Close(); });
    shared::ThreadManager::GetInstance()->Stop();
  }
  // Looked up on each call, because the crash test closes and opens the storage between rounds and
  // an old pointer would not outlive that.
  AccountStorage* storage() const { return GetAccountStorage(account_id_); }

  // On QX_DB; waits for the end.
  static bool Run(const std::function<bool()>& work) {
    // While it is -1 the work is not done. A false from the work is stored as 0, so it ends the
    // wait just as a true does.
    std::atomic<int> result = -1;
    shared::PostTaskToDb([&] { result = work(); });
    EXPECT_TRUE(test::RunUntil([&] { return result >= 0; }));
    return result == 1;
  }
  // With id 0 a new mail is stored, with another id that mail is replaced. SaveMail and AddMail
  // share a transaction, so no crash can leave a mail that the index is never told about. After
  // Start it has to be called on QX_DB.
  std::shared_ptr<entity::Mail> Save(const std::string& subject, int64_t mail_id = 0) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->LocalId = mail_id;
    mail->meta->Mailbox = "INBOX";
    mail->meta->Subject = subject;
    const bool saved = storage()->ExecuteInTransaction(
        [&] { return SaveMail(storage(), mail) && storage()->search_provider()->AddMail(mail); });
    return saved ? mail : nullptr;
  }
  // Writes a byte to `report` when the first mail is stored.
  [[noreturn]] void Work(int report) {
    if (!MainStorage::GetInstance()->Initialize()) _exit(1);
    Start();
    for (;;) {
      Run([&] {
        const auto mail = Save("mail that came");
        const int64_t id = mail ? mail->meta->LocalId : 0;
        // Mail 901 gives 898 a new subject, 902 does nothing and 903 deletes 902. Changes thus hit
        // only ids that leave 1 when divided by 3, which are never the deleted ones, and the mails
        // stored before the crashes are not deleted at all.
        if (id % 3 == 0) return storage()->DeleteMail(id - 1);
        return id % 3 == 2 || Save("mail changed by " + std::to_string(id), id - 3);
      });
      // The exchange sets report to -1, so the byte is written only once. It comes after Run, when
      // the first mail is already stored.
      if (report >= 0 && write(std::exchange(report, -1), "", 1) != 1) _exit(1);
    }
  }
  static Subjects Find(const std::string& word) {
    std::optional<Subjects> subjects;
    std::mutex lock;
    EXPECT_TRUE(Run([&] {
      GetSearchProvider(account_id_)
          ->Search(MatchWordPrefixes({word}), -1, 0, [&](const std::vector<qx::SearchMailHit>& hits) {
            std::lock_guard guard(lock);
            // An answer without hits becomes an empty map, which differs from no answer at all;
            // the wait below depends on that. The lock is there because the answer may arrive on
            // another thread.
            subjects.emplace();
            for (const qx::SearchMailHit& hit : hits) (*subjects)[hit.mail_id] = hit.Subject->text;
          });
      return true;
    }));
    EXPECT_TRUE(test::RunUntil([&] {
      std::lock_guard guard(lock);
      return subjects.has_value();
    }));
    return *subjects;
  }
  // Sooner or later.
  static void ExpectToFind(const std::string& word, const Subjects& expected) {
    Subjects found;
    test::RunUntil([&] { return (found = Find(word)) == expected; }, 20'000);
    EXPECT_EQ(found, expected);
  }

  // Static for the sake of the static helpers. It keeps its value from one test to the next, so
  // each test sets it before anything else.
  static inline int64_t account_id_ = 0;
};

// Whoever asked too early has to ask again, also when the index has caught up before he hears that.
TEST_F(SearchProviderTest, AnEarlyQuestionIsToBeRepeated) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  Start();
  const auto ask = [this] {
    std::atomic<int> found = -1;
    EXPECT_TRUE(Run([&] {
      storage()->search_provider()->SearchMailIds(MatchWordPrefixes({"mail"}),
                                                  [&](const auto& ids) { found = static_cast<int>(ids.size()); });
      return true;
    }));
    EXPECT_TRUE(test::RunUntil([&] { return found >= 0; }));
    return found.load();
  };
  std::atomic<bool> indexed = false;
  EXPECT_TRUE(Run([&] {
    const auto mail = Save("mail that comes");
    return mail && storage()->search_provider()->IndexMails({mail}, [&] { indexed = true; });
  }));
  const bool early = ask() == 0;
  EXPECT_TRUE(test::RunUntil([&] { return indexed.load(); }));
  // Chance decides whether the first question came too early. If it did, IsBehind must stay true
  // even now that the mail is indexed, until a new question has had its full answer.
  EXPECT_TRUE(!early || Run([&] { return storage()->search_provider()->IsBehind(); }));
  EXPECT_EQ(ask(), 1);
  EXPECT_FALSE(Run([&] { return storage()->search_provider()->IsBehind(); }));
  // While it is made anew there is none for a moment.
  shared::PostTaskToSearch([] { SearchStorageManager::GetInstance()->RemoveSearchStorage(account_id_); });
  // Asks until a question falls into the gap and finds nothing. IsBehind must then hold, even if
  // the new index is complete by the time it is read.
  EXPECT_TRUE(test::RunUntil([&] { return ask() == 0; }));
  EXPECT_TRUE(Run([&] { return storage()->search_provider()->IsBehind(); }));
}

TEST_F(SearchProviderTest, TheIndexFollowsTheMails) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  ASSERT_TRUE(Save("mail from before"));
  Start();
  ExpectToFind("mail", {{1, "mail from before"}});

  std::atomic<int> indexed = 0;
  EXPECT_TRUE(Run([&] {
    const auto mail = Save("mail that comes");
    return mail && Save("mail that changed", 1) && storage()->search_provider()->IndexMails({mail}, [&] { ++indexed; });
  }));
  EXPECT_TRUE(test::Becomes([&] { return indexed.load(); }, 1));
  // Find asks only once here: after the callback for mail 2, the change to mail 1 that was queued
  // before it has to be found too.
  EXPECT_EQ(Find("mail"), (Subjects{{1, "mail that changed"}, {2, "mail that comes"}}));

  // Nobody waits for a mail that was not stored in the end.
  EXPECT_FALSE(Run([&] {
    return storage()->ExecuteInTransaction([&] {
      // The outer transaction returns false and takes the mail back after the callback was
      // registered. The callback must still come, which brings the count to 2.
      storage()->search_provider()->IndexMails({Save("mail without luck")}, [&] { ++indexed; });
      return false;
    });
  }));
  EXPECT_TRUE(test::Becomes([&] { return indexed.load(); }, 2));

  EXPECT_TRUE(Run([&] { return storage()->DeleteMail(1); }));
  ExpectToFind("mail", {{2, "mail that comes"}});
}

TEST_F(SearchProviderTest, AQuestionGoesBeforeTheBatchesThatWait) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  std::atomic<int> batches = 0, before_question = 0;
  std::atomic<bool> asked = false;
  const auto learn = [&](const std::vector<SearchStorage::Item>&) {
    // Holds up the first batch until the question has been posted, so that the rest of the 5000
    // ids pile up behind it.
    if (++batches == 1) asked.wait(false);
    return true;
  };
  EXPECT_TRUE(Run([&] {
    std::vector<int64_t> ids(5000);
    std::iota(ids.begin(), ids.end(), 1);
    return storage()->search_provider()->StartIndexing(learn, false) && storage()->search_provider()->DeleteMails(ids);
  }));
  EXPECT_TRUE(test::Becomes([&] { return batches.load(); }, 1));
  for (int i = 0; i < 10; ++i) Run([] { return true; });  // meanwhile it reads more of them
  shared::PostTaskToSearch([&] { before_question = batches.load(); });
  asked = true;
  asked.notify_one();
  EXPECT_TRUE(test::RunUntil([&] { return before_question > 0; }));
  // One batch was under way and had to finish. Had the waiting batches been queued ahead of the
  // question, it would have counted more than one.
  EXPECT_EQ(before_question, 1);
  // The function that learns refers to local variables, so the threads must end before these do.
  Stop();
}

// As on a full disk that has room again a little later.
TEST_F(SearchProviderTest, AnIndexThatCouldNotBeWrittenIsNotComplete) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  std::atomic<bool> has_room = false, is_told = false;
  std::atomic<int> failures = 0, learned = 0;
  const auto learn = [&](const std::vector<SearchStorage::Item>& items) {
    // Read once, so that the count and the returned value agree even if the test makes room in
    // between.
    const bool had_room = has_room;
    had_room ? learned += static_cast<int>(items.size()) : ++failures;
    return had_room;
  };
  const auto is_behind = [this] { return Run([this] { return storage()->search_provider()->IsBehind(); }); };
  entity::MailMetas gone;
  for (const int64_t id : {1, 2, 3}) {
    gone.push_back(std::make_shared<entity::MailMeta>(entity::MailMeta{.LocalId = id, .Deleted = true}));
  }
  EXPECT_TRUE(Run([&] {
    SearchProvider* const provider = storage()->search_provider();
    return provider->StartIndexing(learn, false) && provider->IndexMailMetas(gone, [&] { is_told = true; });
  }));
  EXPECT_TRUE(test::RunUntil([&] { return is_told.load(); })) << "who waits for the index is not left waiting";
  // Exactly one failure: the batch is not tried again at once, which on a full disk would go on
  // without end.
  EXPECT_EQ(failures, 1);
  EXPECT_TRUE(is_behind());
  has_room = true;
  EXPECT_TRUE(Run([&] {
    // The question itself finds nothing, but it makes the provider try again, and all three items
    // that failed before are learned.
    storage()->search_provider()->SearchMailIds(MatchWordPrefixes({"mail"}), [](const auto&) {});
    return true;
  }));
  EXPECT_TRUE(test::Becomes([&] { return learned.load(); }, 3));
  Stop();
}

TEST_F(SearchProviderTest, QuestionsAreAnsweredWithoutAnIndex) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  int answers = 0;
  SearchProvider* const provider = GetSearchProvider(account_id_);
  const auto ask = [&] {
    // An empty answer adds 1, so each round of two questions adds 2: first with threads but no
    // index, then with the threads stopped as well.
    provider->SearchMailIds(MatchWordPrefixes({"a"}), [&](const auto& found) { answers += found.empty(); });
    provider->SearchInScope(MatchWordPrefixes({"a"}), {1}, [&](const auto& found) { answers += found.empty(); });
  };
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  ask();
  EXPECT_TRUE(test::Becomes([&] { return answers; }, 2));
  shared::ThreadManager::GetInstance()->Stop();
  ask();
  EXPECT_TRUE(test::Becomes([&] { return answers; }, 4));
}

TEST_F(SearchProviderTest, AnIndexThatCouldNotBeOpenedIsTriedAgain) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  ASSERT_TRUE(Save("mail one"));
  const std::string path = storage()->folder() + "/search.db";
  ASSERT_TRUE(platform::CreateFolder(path));  // as little to be written as on a full disk
  Start();
  // The folder stands where the file should be, so the index cannot be opened, and the question
  // gets an empty answer rather than none.
  EXPECT_TRUE(Find("mail").empty());
  ASSERT_TRUE(platform::DeletePath(path, true));
  ExpectToFind("mail", {{1, "mail one"}});
}

TEST_F(SearchProviderTest, ADamagedIndexIsMadeAnewWhileTheClientRuns) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  ASSERT_TRUE(Save("mail one") && Save("mail two"));
  const Subjects all = {{1, "mail one"}, {2, "mail two"}};
  const std::string path = storage()->folder() + "/search.db";
  Start();
  ExpectToFind("mail", all);
  Connection2 other;
  other.set_journal_mode(Connection2::kWal);
  // Search_data is where SQLite's full-text search keeps the index itself. Every block is
  // overwritten through a second connection while the client has the file open.
  ASSERT_TRUE(other.Open(path, Connection2::kFail) && other.Execute("UPDATE Search_data SET block=x'FF00FF00FF'"));
  other.Close();
  // The question that meets the damage comes back empty. Later ones must find both mails again
  // without a restart.
  EXPECT_EQ(Find("mail"), Subjects());
  ExpectToFind("mail", all);
}

// Killed again and again while old mails are indexed and others come, change and go.
TEST_F(SearchProviderTest, TheIndexIsRightAfterACrash) {
  account_id_ = AddAccount(entity::kImap)->account().id;
  ASSERT_TRUE(storage()->ExecuteInTransaction([&] {
    for (int i = 0; i < 900; ++i) {
      if (!Save("mail that was there")) return false;
    }
    return true;
  }));
  // The fixed seed gives the same waits in every run.
  std::mt19937 random(1);
  for (int round = 1; round <= 8; ++round) {
    MainStorage::GetInstance()->Close();
    int report[2];
    ASSERT_EQ(pipe(report), 0);
    const pid_t worker = fork();
    if (worker == 0) Work(report[1]);
    // With the parent's writing end closed, read returns 0 if the worker dies early instead of
    // blocking forever.
    close(report[1]);
    // Every other one may be hit in its start; the rest have done some work, however slow the machine is.
    char stored_one;
    EXPECT_TRUE(round % 2 == 1 || read(report[0], &stored_one, 1) == 1);
    usleep(50'000 + random() % 200'000);
    kill(worker, SIGKILL);
    int status = 0;
    waitpid(worker, &status, 0);
    close(report[0]);
    // A worker that ended by itself could not open the storage or report, so only death by the
    // signal counts.
    ASSERT_TRUE(WIFSIGNALED(status));
    ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
    // Only rounds 4 and 8 compare. The others pile up crashes on the same files, so that one start
    // has to make up for several.
    if (round % 4 != 0) continue;

    Subjects stored;
    for (int64_t id = 1; id < 3000; ++id) {
      entity::MailMetaPtr mail;
      if (storage()->mailmeta_provider()->GetMailMeta(id, &mail)) stored[id] = mail->Subject;
    }
    // None of the 900 first mails is ever deleted, so more than 900 shows that the workers have
    // stored some of their own.
    EXPECT_GT(stored.size(), 900u);
    Start();
    ExpectToFind("mail", stored);
    Stop();
    // Without the file the rounds 5 to 8 begin with an index that has to learn all old mails
    // again, and the kills fall into that work.
    ASSERT_TRUE(platform::DeletePath(storage()->folder() + "/search.db", false));
  }
}

}  // namespace
}  // namespace storage
