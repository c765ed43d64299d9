/*
 * Runs single IMAP and POP jobs against a Dovecot test server and checks both what each callback
 * is told and what the server holds afterwards. The folder validity and UID that the append
 * answers are handed to the fetch and the deletion, so the steps of the first test depend on their
 * order. Each call gets a callback expectation of its own, and waiting for it keeps the jobs one
 * after another.
 */
#include "engine/imap/imap_jobs.h"
#include "engine/pop/pop_jobs.h"

#include "tests/engine_harness/client.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";
constexpr const char* kMessage = "From: bert@example.org\r\nSubject: a\r\nMessage-ID: <a@example.org>\r\n\r\nHello\r\n";
using Done = std::function<void(const shared::ErrorPtr&)>;

TEST(MailJobs, EachDoesItsWorkAndAnswers) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  test::Client client(profile.path());
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  test::WriteText(profile / "a.eml", kMessage);

  IMAPAppendMailJob append(account, 2);
  const auto appended = client.Expect<IMAPAppendMailJob::Callback>();
  append.Run(profile / "a.eml", "Work", mail::kSeen, appended);
  EXPECT_TRUE(std::get<0>(appended.Wait()));  // there is no such folder
  server.Deliver(kUser, "Work", kMessage);
  const auto appended_now = client.Expect<IMAPAppendMailJob::Callback>();
  append.Run(profile / "a.eml", "Work", mail::kSeen, appended_now);
  const auto& [error, place] = appended_now.Wait();
  EXPECT_FALSE(error) << shared::ToText(error);
  // The delivery made the folder and took UID 1, so the appended mail is the second one.
  EXPECT_EQ(place.uid, 2u);

  IMAPFetchPartJob fetch(2);
  const auto fetched = client.Expect<mail::IMAPFetchContentOperation::Callback>();
  fetch.Run(account, {"Work", place.uid_validity}, place.uid, "1", mime::TransferEncoding::SevenBit, "", fetched);
  ASSERT_TRUE(std::get<1>(fetched.Wait()).data);
  EXPECT_EQ(*std::get<1>(fetched.Wait()).data, "Hello\r\n");

  IMAPDeleteMailJob remove(2);
  const auto refused = client.Expect<Done>(), removed = client.Expect<Done>();
  // UIDs mean something only under the validity they came with. One that is off by one must be
  // refused before mail 1 is touched.
  remove.Run(account, {"Work", place.uid_validity + 1}, shared::IndexSet::CreateWithIndex(1), refused);
  EXPECT_EQ(mail::CodeOf(std::get<0>(refused.Wait())), mail::ErrorCode::UidValidityChanged);
  remove.Run(account, {"Work", place.uid_validity}, shared::IndexSet::CreateWithIndex(1), removed);
  EXPECT_FALSE(std::get<0>(removed.Wait()));
  // Two mails were there; UID 1 is gone and the appended one stays.
  EXPECT_EQ(server.ReadMails(kUser, "Work").size(), 1u);
}

TEST(MailJobs, POPMailsAreDeletedByWhatTheyAre) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  for (int i = 0; i < 3; ++i) server.Deliver(kUser, "INBOX", kMessage);
  test::Client client(profile.path());
  const int64_t account = client.AddPOPAccount(server, kUser, "secret");
  POPFetchMessagesJob list(2);
  const auto listed = client.Expect<mail::POPFetchMessagesOperation::Callback>();
  list.Run(account, listed);
  std::vector<mail::POPMessageEntry> messages = std::get<1>(listed.Wait());
  ASSERT_EQ(messages.size(), 3u);

  POPDeleteMailJob remove(2);
  const auto removed = client.Expect<Done>(), removed_again = client.Expect<Done>();
  remove.Run(account, messages[0], true, removed);
  EXPECT_FALSE(std::get<0>(removed.Wait()));
  remove.Run(account, messages[0], true, removed_again);  // another one has its number now
  removed_again.Wait();
  // Three mails less one. Deleting by number alone would have taken a second one and left 1.
  EXPECT_EQ(server.ReadMails(kUser, "INBOX").size(), 2u);

  const auto wrong_kind = client.Expect<Done>();
  // The account is a POP one, so the IMAP job has to answer with an error.
  IMAPDeleteMailJob(2).Run(account, {"INBOX"}, shared::IndexSet::CreateWithIndex(1), wrong_kind);
  EXPECT_TRUE(std::get<0>(wrong_kind.Wait()));
}

}  // namespace
}  // namespace qx
