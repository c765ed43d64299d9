/*
 * Checks the order in which the preload scheduler serves several mail lists, using one log string
 * that the lists all append to. Each list hands out its mail keys from a queue and writes its name
 * and the outcome when a preload finishes, so the log shows both who was served and in what order.
 */
#include "engine/fetching/mail_list_preload_flow_scheduler.h"

#include <deque>

#include "engine/frame/flow_manager.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// Wants the texts of its mails, and logs what it hears.
class MailList final : public PreloadMailDelegate {
 public:
  MailList(std::string name, std::deque<entity::MailKey> mails, std::string* log)
      : name_(std::move(name)), mails_(std::move(mails)), log_(log) {}
  // Handing out a key also removes it, so a mail that fails is not offered again. An empty key
  // means the list has nothing left to ask for.
  entity::MailKey GetNextSummaryMail() override {
    if (mails_.empty()) return {};
    const entity::MailKey mail = mails_.front();
    mails_.pop_front();
    return mail;
  }
  entity::MailKey GetNextInlineMail() override { return {}; }
  entity::MailKey GetNextMail() override { return {}; }
  void OnPreloadFinished(const entity::MailKey&, const shared::ErrorPtr& error, const entity::MailMetaPtr& meta,
                         bool) override {
    *log_ += name_ + (error ? "!" : meta && meta->Summary ? *meta->Summary : "?") + " ";
  }

 private:
  const std::string name_;
  std::deque<entity::MailKey> mails_;
  std::string* const log_;
};

using MailListPreloadTest = UplinkFixture;

TEST_F(MailListPreloadTest, OneMailAtATimeForTheMostImportantList) {
  Start("abcd");
  std::deque<entity::MailKey> mails;
  for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) mails.push_back(mail->key());
  ASSERT_EQ(mails.size(), 4u);
  std::string log;
  // Key 999 matches none of the four stored mails, so it should log "1!" without keeping mails[1]
  // from its turn.
  const auto first =
      std::make_shared<MailList>("1", std::deque{mails[0], entity::MailKey{account_, 999}, mails[1]}, &log);
  const auto second = std::make_shared<MailList>("2", std::deque{mails[2]}, &log);
  auto gone = std::make_shared<MailList>("3", std::deque{mails[3]}, &log);
  const auto suspended = std::make_shared<MailList>("4", std::deque{mails[3]}, &log);
  auto* const scheduler = FlowManager::GetInstance()->Get<MailListPreloadFlowScheduler>();
  scheduler->AddRequester(second, 2);  // its mail is on its way when the others come
  scheduler->AddRequester(gone, 1);
  scheduler->AddRequester(suspended, 1);
  scheduler->AddRequester(first, 1);
  scheduler->RemoveRequester(suspended.get());
  // Drops the test's only reference while the list is still registered; no "3" may show up in the
  // log.
  gone.reset();
  // 24 is the full expected length: three "nHello " entries of 7 characters plus "1! " with 3.
  EXPECT_TRUE(test::Becomes([&] { return log.size(); }, testing::Ge(24))) << log;
  EXPECT_EQ(log, "2Hello 1Hello 1! 1Hello ");
  // The list was removed before giving up its key, so mails[3] is still queued and can be fetched
  // now.
  scheduler->AddRequester(suspended, 1);
  EXPECT_TRUE(test::RunUntil([&] { return log.ends_with("4Hello "); })) << log;
}

}  // namespace
}  // namespace qx
