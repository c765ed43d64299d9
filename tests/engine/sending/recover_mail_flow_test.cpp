/*
 * Saves a draft in a separate process, kills that process and looks for the draft with a new
 * client on the same profile. The step is reported from the callback of SaveDraft, so the kill
 * comes after the save and not in the middle of it.
 */
#include "engine/sending/recover_mail_flow.h"

#include "engine/sending/mail_send_service.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

TEST(RecoverMailFlow, WhatWasBeingWrittenIsFoundAfterAKill) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser("anna@example.org", "secret");
  test::ClientProcess process(profile.path(), [&](test::Client& client) {
    const int64_t account = client.AddIMAPAccount(server, "anna@example.org", "secret");
    const auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account;
    mail->meta->Subject = "Half a";
    mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    SaveDraft(true, mail, {}, [&](const entity::MailPtr& saved) {
      // A save that fails reports no step, and the test then ends at WaitForSteps.
      if (saved) client.TellStep();
    });
    // Keeps the process alive and working until it is killed, so that it never closes its client
    // in the ordinary way.
    test::RunUntil([] { return false; }, 60000);
  });
  ASSERT_TRUE(process.WaitForSteps(1));
  process.Kill();

  test::Client client(profile.path());
  const auto found = client.Expect<std::function<void(const std::vector<cache::MailId>&)>>();
  RecoverMailFlow::Recover(found);
  const auto& [drafts] = found.Wait();
  ASSERT_EQ(drafts.size(), 1u);
  EXPECT_EQ(client.ReadStoredMails(drafts[0].account_id, "INBOX").size(), 0u);
}

}  // namespace
}  // namespace qx
