#include "engine/uplink/delete_local_mail_flow.h"

#include "engine/frame/flow_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine/folders/uplink_fixture.h"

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
  server_.Kill();
  Change("INBOX", "b", "Work");
  Change("Work", "b", "delete");  // its id there is not known yet
  scheduler->Start(600000);
  scheduler->Start(0);
  EXPECT_TRUE(test::RunUntil([&] { return CountRows("a") == 0; }));
  EXPECT_EQ(CountRows("b"), 1u);
  Replay();  // in vain; the next one must not join it

  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "w.");
  EXPECT_TRUE(test::RunUntil([&] {
    scheduler->Start(0);
    return CountRows("b") == 0;
  }));
  EXPECT_EQ(CountRows("c"), 1u);
}

}  // namespace
}  // namespace qx
