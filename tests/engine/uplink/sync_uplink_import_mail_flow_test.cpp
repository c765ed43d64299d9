/*
 * Checks how imported mails are reconciled with the copies that the server has. A copy takes over
 * the folder and the star of the imported mail, and a mail without a copy stays in the store.
 * Import puts in such mails, BringOver marks the account as one that was brought over, without
 * which the flow leaves them alone, and Settle runs the flow until no mail is unsettled.
 */
#include "engine/uplink/sync_uplink_import_mail_flow.h"

#include "engine/frame/flow_manager.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/engine/offline_account.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class SyncUplinkImportMailFlowTest : public UplinkFixture {
 protected:
  void Import(const std::string& mailbox, const std::string& subject, bool starred) {
    auto mail = std::make_shared<entity::MailMeta>();
    mail->Mailbox = mailbox;
    // The subject differs from that of the copy to keep the two apart in the results. They match
    // by the message id, which is the same.
    mail->Subject = subject + "-imported";
    mail->MessageId = subject + "@example.org";
    mail->RemoteId = "-3";
    mail->Starred = starred;
    mail->Imported = entity::kNotReconciled;
    EXPECT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas({mail}); }));
  }
  std::vector<int64_t> ReadUnsettled() {
    return client_->OnDb([&] {
      std::vector<int64_t> mails;
      storage::GetMailMetaProvider(account_)->GetMailIdsByImported(2, "", &mails);
      return mails;
    });
  }
  void BringOver() {
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
      auto context = std::make_shared<entity::AccountMigrationContext>();
      context->originalType = 1;
      context->accountType = 2;
      context->currentMigrationType = 8;  // done
      info->config.MigrationContext = context;
    });
  }
  void Run() { FlowManager::GetInstance()->Get<SyncUplinkImportMailFlowScheduler>()->Start({account_, entity::kImap}); }
  void Settle() {
    // That a mail has no copy can be told once the inbox is known completely. If this fails, it
    // ends Settle but not the test that called it.
    ASSERT_TRUE(client_->OnDb(
        [&] { return storage::GetMailboxProvider(account_)->SetAgreedStatus("INBOX", {.complete = true}); }));
    // A run may end before all is settled, so each round starts another.
    EXPECT_TRUE(test::RunUntil([&] {
      Run();
      return ReadUnsettled().empty();
    }));
    test::AwaitDatabase(client_.get());  // the changes of the last folder are in the queue
    EXPECT_TRUE(IsReplayed());
  }
};

TEST_F(SyncUplinkImportMailFlowTest, CopiesOnTheServerTakeFolderAndStar) {
  Start("abcd");
  Import("Work", "a", true);
  Import("Work", "b", false);
  Import("INBOX", "c", true);
  Import("Work", "only-here", true);
  Run();  // an account that was not brought over
  EXPECT_EQ(ReadUnsettled().size(), 4u);

  BringOver();
  Run();
  // A second start right after the first must not do the work twice.
  Run();
  // The mails a, b and c find their copies, so of four just "only-here" is left.
  EXPECT_TRUE(test::Becomes([&] { return ReadUnsettled().size(); }, 1));  // the server may still show that one
  Settle();
  // Here a moved and got its star, b moved without one, c got a star where it was, and d had no
  // imported mail and is unchanged.
  EXPECT_EQ(OnServer("Work"), "a* b w.");
  EXPECT_EQ(OnServer("INBOX"), "c* d");
  for (const char* const mailbox : {"INBOX", "Work"}) List(mailbox);
  EXPECT_EQ(Stored("Work"), "a* b only-here-imported*. w.");
  EXPECT_EQ(Stored("INBOX"), "c* c-imported*. d");
}

// The import brings one folder after the other. Of what he wrote to himself the server has only what he sent.
TEST_F(SyncUplinkImportMailFlowTest, AMailOfTwoFoldersStaysInBothAndWhatWasSentStaysWhereItIs) {
  server_.Deliver(kUser, "Sent", MakeMessage("s"));
  server_.Deliver(kUser, "Done", MakeMessage("d"));
  Start("a");
  for (const char* const mailbox : {"Sent", "Done"}) List(mailbox);
  BringOver();
  Import("Work", "a", false);
  Import("Work", "s", false);
  Run();
  // The copy must lie in Work before the same mail turns up in Done, as the order of the two
  // decides where it stays.
  EXPECT_TRUE(test::Becomes([&] { return OnServer("Work"); }, "a w."));
  Import("Done", "a", false);
  Settle();
  // The copy of a stays in Work, so Done keeps the imported mail. That of s is in Sent and may not
  // be moved, so Work keeps the imported one.
  EXPECT_EQ(Stored("Work") + ", " + Stored("Done"), "a s-imported. w., a-imported. d");
  EXPECT_EQ(OnServer("Sent"), "s");
}

}  // namespace
}  // namespace qx
