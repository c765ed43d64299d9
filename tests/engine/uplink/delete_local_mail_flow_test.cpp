/*
 * Checks when the rows of deleted mails leave the local database for good. They have to stay until
 * the server has learned of the deletion, and as long as an import into their account is
 * unfinished. The scheduler works on the accounts it was given with AddAccount, and the tests
 * count rows by message id, as the folder lists no longer show deleted mails.
 */
#include "engine/uplink/delete_local_mail_flow.h"

#include "engine/frame/flow_manager.h"
#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "model/cache/accounts.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class DeleteLocalMailFlowTest : public UplinkFixture {
 protected:
  size_t CountRows(const std::string& subject) {  // deleted ones, too
    return client_->OnDb([&] {
      std::vector<int64_t> ids;
      storage::GetMailMetaProvider(account_)->GetMailIdsByMessageId(subject + "@example.org", &ids);
      return ids.size();
    });
  }
};

TEST_F(DeleteLocalMailFlowTest, DeletedMailsGoForGoodWhenTheServerKnows) {
  Start("abc");
  auto* const scheduler = FlowManager::GetInstance()->Get<DeleteLocalMailFlowScheduler>();
  scheduler->AddAccount(account_);
  scheduler->AddAccount(account_ + 1);  // not loaded
  Change("INBOX", "a", "delete");
  EXPECT_TRUE(IsReplayed());
  // Without a server the move and the deletion of b stay queued, while that of a has arrived. One
  // sweep has to tell the two apart.
  server_.Kill();
  Change("INBOX", "b", "Work");
  Change("Work", "b", "delete");  // its id there is not known yet
  // The second start must not be swallowed by the first with its 600000, or the row of a would
  // still be there when the next check gives up.
  scheduler->Start(600000);
  scheduler->Start(0);
  EXPECT_TRUE(test::Becomes([&] { return CountRows("a"); }, 0));
  EXPECT_EQ(CountRows("b"), 1u);
  Replay();  // in vain; the next one must not join it

  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "w.");
  // A sweep that comes too early leaves the row alone, so each round starts another.
  EXPECT_TRUE(test::RunUntil([&] {
    scheduler->Start(0);
    return CountRows("b") == 0;
  }));
  EXPECT_EQ(CountRows("c"), 1u);
}

// It would take them for mails that its server does not have, and bring the old ones back.
TEST_F(DeleteLocalMailFlowTest, DeletedMailsStayWhileAnImportComparesWithThem) {
  Start("ab");
  auto* const scheduler = FlowManager::GetInstance()->Get<DeleteLocalMailFlowScheduler>();
  // Kept apart because account_ changes below, while set_import must go on changing the first
  // account.
  const int64_t importing = account_;
  const auto set_import = [&](bool all_mails_done) {
    const auto record = std::make_shared<entity::AccountMigrationContext>();
    record->currentMigrationType = migration::kTakingServerMails;
    record->mailboxesSynced = true;
    record->allMailsDone = all_mails_done;
    cache::ChangeAccount(importing, [&](entity::AccountInfo* info) { info->config.MigrationContext = record; });
  };
  Change("INBOX", "a", "delete");
  EXPECT_TRUE(IsReplayed());
  set_import(false);
  account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  List("INBOX");
  Change("INBOX", "b", "delete");
  EXPECT_TRUE(IsReplayed());
  for (const int64_t account : {importing, account_}) scheduler->AddAccount(account);
  scheduler->Start(0);
  // Once b is gone the sweep has passed the importing account too, so the row of a was spared and
  // not just not reached yet.
  EXPECT_TRUE(test::Becomes([&] { return CountRows("b"); }, 0));  // its turn is the second
  account_ = importing;
  EXPECT_EQ(CountRows("a"), 1u);
  set_import(true);
  EXPECT_TRUE(test::RunUntil([&] {
    scheduler->Start(0);
    return CountRows("a") == 0;
  }));
}

}  // namespace
}  // namespace qx
