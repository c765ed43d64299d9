/*
 * Recalls sent mails against local services and checks what the user is asked and which outcome
 * each recipient gets. GetSentMail supplies a mail from a freshly added account, RecallMail opens
 * message boxes that Answer confirms one by one, and the result comes back as a read-view event.
 * The fixture turns that event into outcomes_, which Expect waits for. Questions have to be
 * answered in the order they open, before an outcome can be expected.
 */
#include <gmock/gmock.h>

#include "engine/listing/mail_list_service.h"
#include "engine/webmail/request_context_getter.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/network/network_test_support.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_commands/mail_recall_helper.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"

namespace test {
namespace {

using ui::MailRecallHelper;

class MailRecallTest : public WindowTest {
 protected:
  // services_ is built before this body runs, because its settings are what the client is given.
  // The session manager is started on the mail thread, and TearDown stops it there.
  MailRecallTest() : services_("--with-mails") {
    platform::SetLoopbackCounts(true);
    SetNetwork(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    rorav::Core::GetInstance()->SetContextProvider(std::make_shared<qx::RequestContextGetter>());
    pages_.OnReadViewEvent = [this](int64_t, int64_t, int, const std::string& json) {
      // Each event replaces the text, so outcomes_ holds the latest list only, one "address
      // detail;" for each recipient.
      outcomes_.clear();
      const shared::Json list = *shared::JsonRead(json).Find("statusList");
      for (const shared::Json& one : list.items())
        outcomes_ += one.Get("email", std::string()) + " " + one.Get("detail", std::string()) + ";";
    };
  }
  void TearDown() override {
    WindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    // The settings are global and would otherwise reach the next test.
    shared::SetServiceSettings({});
  }

  // Returns null, after a recorded failure, if Sent is empty; callers assert on the result before
  // they use it.
  entity::MailMetaPtr GetSentMail() {
    const int64_t id = client_.AddAccount(test::MakeWebmailAccount("anna@mail.example", "anna"));
    const auto listed = client_.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxByType(id, entity::kSent), {}, qx::kAllMails, 2, listed);
    const auto& [error, mails, result] = listed.Wait();
    EXPECT_FALSE(mails.empty());
    return mails.empty() ? nullptr : mails.front();
  }
  // A failed ASSERT leaves only this helper, and the test carries on with its next line.
  void Answer(const char* text, const char* button) {
    ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); })) << text;
    ui::MsgBox* const box = FindOpen<ui::MsgBox>();
    // The handle is kept because the box itself cannot be asked once the click has closed it.
    const platform::WindowId window = box->GetHandle();
    EXPECT_EQ(TextOf(box, "subject"), ui::GetStringById(text));
    Click(box, button);
    ASSERT_TRUE(RunUntil([&] { return !platform::IsWindow(window); }));  // the next one may open at once
  }
  // The whole text is compared, so a second recipient in the list would fail the test.
  void Expect(const char* address, const char* text) {
    const std::string expected = std::string(address) + " " + ui::GetStringById(text) + ";";
    EXPECT_TRUE(Becomes([&] { return outcomes_; }, expected));
  }

  ChannelServices services_;
  notify::MailReadViewNotificationDelegate pages_;
  std::string outcomes_;
  HostWindow* const host_ = HostWindow::Open();
};

TEST_F(MailRecallTest, EachRecipientHasHisOutcome) {
  const entity::MailMetaPtr mail = GetSentMail();
  ASSERT_TRUE(mail);
  const auto forbidden = client_.Expect<rorav::Core::Callback<bool>>();
  // With withdrawal set to false for the account, the first recall has a second question to ask.
  // The wait makes sure that the setting has been answered before the recall starts.
  rorav::Core::GetInstance()->WithdrawSet(mail->account_id, false, forbidden);
  forbidden.Wait();
  MailRecallHelper::QueryRecallStatus(mail, false);  // nobody has tried, so no list shows
  MailRecallHelper::RecallMail(host_->GetHandle(), mail);
  Answer("STRID_MAILRECALL_SURE_RECALL", "btn_yes");
  Answer("STRID_MAILRECALL_SWITCH_NOT_OPEN", "btn_yes");
  Expect("ben@mail.example", "STRID_MAILRECALL_OTHER");
  EXPECT_TRUE(RunUntil([] { return FindOpen<ui::ToastWindow>(); }));  // it does now
  // This time only the first question comes, and the recall succeeds.
  MailRecallHelper::RecallMail(host_->GetHandle(), mail);
  Answer("STRID_MAILRECALL_SURE_RECALL", "btn_yes");
  Expect("ben@mail.example", "STRID_MAILRECALL_SUCCESS");
}

TEST_F(MailRecallTest, ALostAnswerIsAskedForAgain) {
  const entity::MailMetaPtr mail = GetSentMail();
  ASSERT_TRUE(mail);
  // The rule is spliced in before the closing brace, so it is either empty or starts with a comma.
  // The order concerns the next call of that name and therefore has to be placed before
  // RecallMail. With a status of 500 the outcome is a failure; with no rule the recall still ends
  // in success.
  const auto recall = [&](const std::string& rule, const char* outcome) {
    services_.Order(R"({"do":"next","service":128,"name":"mbox:recallMessage2","cut":0)" + rule + "}");
    MailRecallHelper::RecallMail(host_->GetHandle(), mail);
    Answer("STRID_MAILRECALL_SURE_RECALL", "btn_yes");
    Expect("ben@mail.example", outcome);
  };
  recall(R"(,"status":500)", "STRID_MAILRECALL_OTHER");  // the server has not done it
  recall("", "STRID_MAILRECALL_SUCCESS");
}

// The recipient stays the same and only the kind of account changes, which gives two different
// refusals. Both boxes are closed with yes, and still no outcome arrives.
TEST_F(MailRecallTest, OnlyWhatWentToTheSameProviderIsRecalled) {
  auto mail = std::make_shared<entity::MailMeta>();
  mail->account_kind = entity::kWebmail;
  mail->Tos = std::vector<entity::MailAddress>{{"", "zoe@far.example"}};
  MailRecallHelper::RecallMail(host_->GetHandle(), mail);
  Answer("STRID_MAILRECALL_OLNY_BRELLIN", "btn_yes");
  mail->account_kind = entity::kImap;
  MailRecallHelper::RecallMail(host_->GetHandle(), mail);
  Answer("STRID_MAILRECALL_NO_BRELLIN_ACCOUNT", "btn_yes");
  EXPECT_EQ(outcomes_, "");
}

}  // namespace
}  // namespace test
