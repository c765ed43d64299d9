/*
 * Checks how a running fetch of one mail serves several callers and what it tells the rest of the
 * program. FetchMailFlowCommon reads the stored mail first, reports it and then calls
 * FetchFromServer, which SlowFetch replaces by a note that it was asked. The test thus decides
 * when the answer comes and can let a second caller Join in between.
 */
#include "engine/fetching/fetch_mail_flow_common.h"

#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/notify/delegates.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

// Its server answers when the test says so.
class SlowFetch final : public FetchMailFlowCommon {
 public:
  using FetchMailFlowCommon::FetchMailFlowCommon;
  // The order matters to callers: first the mail, then its contents without an error, and last the
  // end of the flow.
  void Answer(entity::MailPtr found) {
    NotifyMailLoaded(std::move(found));
    NotifyContentFetched(nullptr);
    Finish();
  }
  bool asked() const { return asked_; }
  const entity::MailPtr& mail() const { return mail_; }

 private:
  void FetchFromServer() override { asked_ = true; }
  bool asked_ = false;
};

class FetchMailFlowTest : public testing::Test {
 protected:
  // The members exist by now: the client has opened its profile in the temporary folder, and being
  // declared last it is also destroyed before the folder and the server.
  FetchMailFlowTest() {
    server_.AddUser("anna@example.org", "secret");
    account_ = client_.AddIMAPAccount(server_, "anna@example.org", "secret");
  }
  // One whose bodies were not fetched.
  int64_t StoreMail() {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = "INBOX";
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(storage::GetAccountStorage(account_), mail); }));
    // In the cache as well, since the test later looks there for the attachment mark. The LocalId
    // is there only once SaveMail has run.
    cache::GetMailListCache(account_)->AddMails({mail->meta});
    return mail->meta->LocalId;
  }

  test::Dovecot server_;
  const test::TemporaryFolder profile_;
  test::Client client_{profile_.path()};
  int64_t account_ = 0;
};

TEST_F(FetchMailFlowTest, WhoComesLateHearsTheRest) {
  const int64_t id = StoreMail();
  SlowFetch flow(account_, 2);
  FetchMailCallbacks first, late;
  int loaded = 0, attachments_added = 0;
  notify::MailNotificationDelegate observer;
  // Counts only news about this mail that carry the attachment mark, so one change must give
  // exactly one.
  observer.OnMailMetaChanged = [&](const entity::MailMetaPtr& mail) {
    attachments_added += mail->LocalId == id && mail->HasAttachments;
  };
  first.mail_loaded = [&](const entity::MailPtr& mail, const shared::ErrorPtr&) { ++loaded; };
  first.fetch_done = client_.Expect<decltype(first.fetch_done)>();
  flow.Start(id, false, first);
  ASSERT_TRUE(test::RunUntil([&] { return flow.asked(); }));
  // The stored mail has been reported although its bodies are missing, and the server was asked
  // only for the rest.
  EXPECT_EQ(loaded, 1);

  int late_loaded = 0;
  late.mail_loaded = [&](const entity::MailPtr& mail, const shared::ErrorPtr&) { late_loaded += mail != nullptr; };
  late.content_fetched = client_.Expect<decltype(late.content_fetched)>();
  late.fetch_done = client_.Expect<decltype(late.fetch_done)>();
  flow.Join(true, late);
  // Whoever joins gets the stored mail at once, within Join, and not only when the server answers.
  EXPECT_EQ(late_loaded, 1);

  // The server's structure has an attachment, which the listing did not know.
  auto found = std::make_shared<entity::Mail>(*flow.mail());
  // The meta gets a copy of its own. Otherwise the mark would be set in the object that the flow
  // already holds, and there would be no difference left to notice.
  found->meta = std::make_shared<entity::MailMeta>(*found->meta);
  found->meta->HasAttachments = true;
  flow.Answer(found);
  EXPECT_EQ(late_loaded, 2);
  EXPECT_TRUE(cache::GetMailListCache(account_)->GetMail(id)->HasAttachments);
  EXPECT_EQ(attachments_added, 1);
}

TEST_F(FetchMailFlowTest, AMailThatIsGoneIsAnError) {
  SlowFetch flow(account_, 2);
  FetchMailCallbacks callbacks;
  const auto done = client_.Expect<decltype(callbacks.fetch_done)>();
  callbacks.fetch_done = done;
  flow.Start(99, false, callbacks);
  EXPECT_TRUE(std::get<1>(done.Wait()));
  // No mail has the id 99, so the flow ends with an error before it turns to the server.
  EXPECT_FALSE(flow.asked());
}

}  // namespace
}  // namespace qx
