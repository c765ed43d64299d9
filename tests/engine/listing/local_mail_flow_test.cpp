#include "engine/listing/local_mail_flow.h"

#include "engine/listing/mail_list_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

// Stores a mail of that age; what it is named after is its subject.
void StoreMail(test::Client* client, int64_t account, const std::string& mailbox, int64_t received, bool starred) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->Mailbox = mailbox;
  mail->meta->Subject = mailbox + std::to_string(received);
  mail->meta->ReceivedDate = received;
  mail->meta->Starred = starred;
  EXPECT_TRUE(client->OnDb([&] { return storage::SaveMail(storage::GetAccountStorage(account), mail); }));
}

std::string List(test::Client* client, const entity::Mailbox& mailbox, int64_t before, int count) {
  const auto listed = client->Expect<ListMailCallback>();
  ListLocalMails(mailbox, before, count, kAllMails, listed);
  const auto& [error, mails, result] = listed.Wait();
  std::string text = error ? "error " : "";
  for (const entity::MailMetaPtr& mail : mails) text += mail->Subject + " ";
  return text + std::to_string(result.oldest_received);
}

TEST(LocalMailFlowTest, PagesOfAMailboxAndOfTheStarredMails) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser("anna@example.org", "secret");
  test::Client client(profile.path());
  const int64_t account = client.AddPOPAccount(server, "anna@example.org", "secret");
  for (const int64_t received : {10, 20, 30}) StoreMail(&client, account, "1", received, received != 20);
  StoreMail(&client, account, "4", 40, true);  // deleted

  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1), starred = cache::GetMailboxByType(account, -5);
  EXPECT_EQ(List(&client, inbox, 0, 2), "130 120 20");
  EXPECT_EQ(List(&client, inbox, 20, 2), "110 10");
  EXPECT_EQ(List(&client, inbox, 10, 2), "0");
  EXPECT_EQ(List(&client, starred, 0, 9), "130 110 10");
  entity::Mailbox unknown = inbox;
  unknown.account_id = 99;
  EXPECT_EQ(List(&client, unknown, 0, 9), "error 0");
}

}  // namespace
}  // namespace qx
