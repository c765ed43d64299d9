#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <random>

#include "engine/listing/mail_list_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/import.h"
#include "tests/engine_harness/stored_data.h"
#include "tests/peers/old_client.h"

namespace {

// No file of this process can grow beyond that.
std::string ImportIntoFullDisk(test::Client* client, const std::string& folder, rlim_t kilobytes) {
  signal(SIGXFSZ, SIG_IGN);
  const rlimit full = {kilobytes << 10, RLIM_INFINITY}, free = {RLIM_INFINITY, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &full);
  const std::string error = test::RunImport(client, folder);
  setrlimit(RLIMIT_FSIZE, &free);
  return error;
}

TEST(OldFolderTest, AllThatGoesInComesOutOnceWhateverInterruptsIt) {
  const test::TemporaryFolder profile;
  const test::OldClient old;
  const unsigned seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::minstd_rand random(seed);
  for (const rlim_t room : {100, 166, 200}) {  // for no account, but some, and the first mails
    test::ClientProcess process(profile.path(), [&](test::Client& client) {
      // Before the accounts are there nothing goes on by itself.
      const char* const code = room < 200 ? "Code: 0" : "Code: 4";
      EXPECT_THAT(ImportIntoFullDisk(&client, old.folder(), room), testing::HasSubstr(code));
    });
    EXPECT_TRUE(process.Wait()) << room;
  }
  for (int i = 0; i < 2; ++i) {
    test::ClientProcess process(profile.path(), [&](test::Client& client) { test::RunImport(&client, old.folder()); });
    process.WaitForSteps(1 + random() % 8);
    usleep(random() % 50'000);
    process.Kill();
  }
  test::ClientProcess process(profile.path(), [&](test::Client& client) { test::RunImport(&client, old.folder(), 3); });
  EXPECT_TRUE(process.Wait());

  test::Client client(profile.path());
  for (int again = 0; again < 2; ++again) EXPECT_EQ(test::RunImport(&client, old.folder()), "");
  EXPECT_EQ(old.FindDifferences(shared::JsonWrite(test::DescribeStoredData(&client))), "");
}

TEST(OldFolderTest, MailsThatTheServerStillHasAreNeitherFetchedNorShownTwice) {
  const std::string user = "all@example.org";
  const test::TemporaryFolder profile, mails;
  test::Dovecot server;
  server.AddUser(user, "Geheim 秘密");
  int64_t second = 1'420'452'000;
  const auto deliver = [&](const std::string& name, const std::string& more = "") {
    const std::string mail = "From: a@example.org\r\nSubject: " + name + more + "\r\n\r\nText of " + name + "\r\n";
    server.DeliverAs(user, "INBOX", mail, "", ++second);
    if (name != "new") test::WriteText(mails / std::to_string(second), mail);
  };
  deliver("a", "\r\nMessage-ID: <a@example.org>");
  deliver("b", "\r\nMessage-ID: <b@example.org>");
  deliver("without an id");
  deliver("new");
  const test::OldClient old("--mails " + mails.path() + " --port " + std::to_string(server.imap_port()));
  {
    test::Client client(profile.path());
    ASSERT_EQ(test::RunImport(&client, old.folder()), "");
    const entity::Mailbox inbox = cache::GetMailboxById(cache::GetAccountIds().at(0), "INBOX");
    const auto listed = client.Expect<qx::ListMailCallback>();
    qx::ListNewMails(inbox, {}, qx::kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
    std::multiset<std::string> subjects;
    for (const entity::MailMetaPtr& mail : client.ReadStoredMails(inbox.account_id, inbox.Id)) {
      subjects.insert(mail->Subject);
    }
    EXPECT_EQ(subjects, std::multiset<std::string>({"a", "b", "new", "without an id"}));
  }
  server.Stop();
  // At most the text of the new one, which may be fetched ahead.
  EXPECT_THAT(server.ReadLog(), testing::AnyOf(testing::HasSubstr(" body_count=0 "),
                                               testing::HasSubstr(" body_count=1 body_bytes=13\n")));
}

}  // namespace
