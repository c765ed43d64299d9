/*
 * Walks the cloud login from the phone number over the SMS code to the bound account, then the
 * windows around it: proof by mail, the change of a number, the profile and the questions about
 * accounts. The client talks to services run by the test, which take orders as JSON: prepare the
 * next answer, cut a connection, or hand out their log, where the sent codes are read. The login
 * window reports through a callback into results_, while the cache shows what a login left behind.
 * Answers come over the network, so tests poll for their effect.
 */
#include <gmock/gmock.h>

#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_service.h"
#include "engine/cloud/cloud_syncer.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/cloud_bodies.h"
#include "protocol/cloud/token_registry.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/network/network_test_support.h"
#include "tests/ui/support/window_test.h"
#include "ui/cloud_profile/bind_cloud_window.h"
#include "ui/cloud_profile/modify_profile_window.h"
#include "ui/cloud_profile/profile_windows.h"
#include "ui/framework/global_resources.h"
#include "ui/login_window/cloud_msgbox.h"
#include "ui/login_window/tavik_login_window.h"
#include "ui/login_window/tavik_security_auth_window.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

using ui::TavikLogin;
using ui::TavikLoginWindow;
using ui::TavikSecurityAuthWindow;

constexpr char kMobile[] = "13800138000";

class CloudLoginTest : public WindowTest {
 protected:
  CloudLoginTest() {
    platform::SetLoopbackCounts(true);
    SetNetwork(true);
    // The services run on loopback, which has to count as a network. Their settings are installed
    // before the startup of the sessions is posted, so that it finds them in place.
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    qx::PrepareCloudServices();
  }
  void TearDown() override {
    WindowTest::TearDown();
    // Both steps share one task, so the sessions are down before the settings are emptied.
    shared::PostTaskToMail([] {  // which may still sign a request
      xqp::SessionManager::GetInstance()->Shutdown();
      shared::SetServiceSettings({});
    });
  }

  TavikLoginWindow* Open(const std::string& old_mobile = "", platform::WindowId owner = 0) {
    // Outcomes are kept in the fixture, because the callback outlives this call, and are appended,
    // so several windows can report in order.
    ui::ShowTavikLoginWindow(owner, 1, old_mobile, [this](const TavikLogin& login) { results_.push_back(login); });
    act::Settle();
    return FindOpen<TavikLoginWindow>();
  }
  std::string ReadLast(const std::string& kind) {  // the code of an SMS, or the link in a mail
    // Asks for the log entries of one kind and takes the last, so ReadLast("sms") gives the newest
    // code. There must be an entry already, which is why AskForCode waits for the message first;
    // an entry without text gives an empty string.
    const shared::Json log = shared::JsonRead(services_.Order(R"({"do":"log","match":{"kind":")" + kind + "\"}}"));
    return log.Find("entries")->items().back().Get("text", std::string());
  }
  // From the phone number to the code, which is not sent yet.
  void AskForCode(TavikLoginWindow* window, const std::string& mobile) {
    // The log keeps the messages of earlier logins, so the count must exceed the one from before,
    // not just be positive.
    const int before = services_.Count(R"("kind":"sms")");
    act::Type(mobile);
    act::Press(platform::kKeyReturn);
    EXPECT_TRUE(Becomes([&] { return services_.Count(R"("kind":"sms")"); }, testing::Gt(before)));
    EXPECT_EQ(TextOf(window, "lab_title"), ui::GetStringById("STRID_TAVIK_INPUT_SMS_CODE"));
  }
  void LogIn(const std::string& mobile) {
    AskForCode(Open(), mobile);
    act::Type(ReadLast("sms"));
    act::Press(platform::kKeyReturn);
    EXPECT_TRUE(RunUntil([] { return !FindOpen<TavikLoginWindow>(); }));
  }
  static void AwaitText(ui::Window* window, const std::string& name, const std::string& id) {
    // Waits for both visibility and text, since the label may still hold an older message; on a
    // timeout the text it shows is printed.
    EXPECT_TRUE(RunUntil([&] { return IsShown(window, name) && TextOf(window, name) == ui::GetStringById(id); }))
        << TextOf(window, name);
  }

  ChannelServices services_;
  std::vector<TavikLogin> results_;
};

TEST_F(CloudLoginTest, APhoneNumberAndItsCodeLogIn) {
  AddAccount("anna@example.org");
  TavikLoginWindow* const window = Open();
  SavePicture(window->GetHandle(), "cloud_login");
  EXPECT_FALSE(window->FindControl("btn_login")->IsEnabled());
  EXPECT_FALSE(IsShown(window, "btn_add_acount_first"));
  act::Type("2380013");
  act::Press(platform::kKeyReturn);
  // Checked without waiting, as the window itself refuses the number. Seven Backspaces then clear
  // its seven digits.
  EXPECT_EQ(TextOf(window, "lab_error_tips"), ui::GetStringById("STRID_CLOUD_LOGIN_ERR_OLNY_MAINLAND_TEL"));
  for (int i = 0; i < 7; ++i) act::Press(platform::kKeyBackspace);
  // The order holds for the next SEND_SMS only, so the same number goes through at the second try.
  // After the refusal the window stays at the number.
  services_.Order(R"({"do":"next","service":132,"name":"SEND_SMS","body":{"code":407}})");
  act::Type(kMobile);
  act::Press(platform::kKeyReturn);
  AwaitText(window, "lab_error_tips", "STRID_CLOUD_LOGIN_ERR_SEND_LIMIT");
  EXPECT_EQ(TextOf(window, "lab_title"), ui::GetStringById("STRID_TAVIK_LOGIN_QUORVANE"));
  // Spaces and the dash are dropped: the binding below holds plain 13800138000.
  AskForCode(window, "138 0013-8000");  // in place of the one that is selected
  act::Type("1");
  act::Press(platform::kKeyReturn);
  AwaitText(window, "lab_error_tips", "STRID_CLOUD_LOGIN_ERR_INVALID_CODE");
  SavePicture(window->GetHandle(), "cloud_login_wrong_code");
  EXPECT_FALSE(cache::GetAppCloudCache()->HasAnyBinding());
  act::Type(ReadLast("sms"));  // in place of the wrong one, which is selected
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([&] { return !results_.empty(); }));
  EXPECT_EQ(results_[0].result, TavikLogin::kLoggedIn);
  EXPECT_EQ(results_[0].addresses, std::vector<std::string>{"anna@example.org"});
  EXPECT_EQ(cache::GetAppCloudCache()->GetBinding(1).openid, kMobile);
  EXPECT_TRUE(qx::HasCloudLogin());
}

TEST_F(CloudLoginTest, WhoseLoginLostItsAnswerGetsANewCodeAtOnce) {
  AskForCode(Open(), kMobile);
  TavikLoginWindow* const window = FindOpen<TavikLoginWindow>();
  // The connection is cut once at the check of the code and once at the binding after it. Either
  // way the client can't know whether the code was used up, so a new one must be available without
  // a waiting time.
  for (const char* const command : {"CHECK_VERIFY_CODE", "BIND"}) {
    services_.Order(std::string(R"({"do":"next","service":132,"cut":0,"name":")") + command + "\"}");
    act::Press('A', {.ctrl = true});
    act::Type(ReadLast("sms"));
    act::Press(platform::kKeyReturn);
    AwaitText(window, "lab_error_tips", "STRID_CLOUD_LOGIN_ERR_NO_ANSWER");
    const int sent = services_.Count(R"("kind":"sms")");
    Click(window, "btn_resend_verify_code");
    EXPECT_TRUE(Becomes([&] { return services_.Count(R"("kind":"sms")"); }, sent + 1));
  }
  act::Press('A', {.ctrl = true});
  act::Type(ReadLast("sms"));
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([&] { return !results_.empty(); }));
  EXPECT_EQ(results_[0].result, TavikLogin::kLoggedIn);
}

TEST_F(CloudLoginTest, AnAddressThatTheCloudDidNotTakeAtTheLoginIsToldAgain) {
  AddAccount("anna@example.org");
  // The login succeeds although the cloud refuses the address; just the relation is missing until
  // the next sync tells it again. The two answers counted below are the refused one and the
  // repeated one.
  services_.Order(R"({"do":"next","service":132,"name":"HANDLE_REL_MAIL_ACCOUNT","body":{"code":500}})");
  LogIn(kMobile);
  EXPECT_TRUE(cache::GetAppCloudCache()->GetRelateEmails().empty());
  qx::CloudSyncOccasion::SyncCloudContacts(true);
  EXPECT_TRUE(Becomes([&] { return services_.Count(R"("kind":"answer","name":"HANDLE_REL_MAIL_ACCOUNT")"); }, 2));
  EXPECT_EQ(cache::GetAppCloudCache()->GetRelateEmails(), std::vector<std::string>{"anna@example.org"});
}

TEST_F(CloudLoginTest, AnAttemptThatWasGivenUpLeavesNothingToTheNext) {
  LogIn(kMobile);
  const std::string account = cache::GetAppCloudCache()->GetCloudId();
  cache::GetAppCloudCache()->ClearBinding(1);  // as if the window had closed before the answer came
  LogIn("13900139000");
  EXPECT_TRUE(qx::HasCloudLogin());
  // Only the binding was cleared, so other data of the first login may still be in the cache; the
  // second number must get its own id.
  EXPECT_NE(cache::GetAppCloudCache()->GetCloudId(), account);
}

TEST_F(CloudLoginTest, WhoMustProveThatAnAddressIsHisDoesSoByAMail) {
  AddAccount("anna@example.org");
  // The first login ties the address to the cloud account. The order then makes the service want
  // more than the code, and that address is offered as proof.
  LogIn(kMobile);
  services_.Order(R"({"do":"bind_step","step":2})");
  const platform::WindowId mails = HostWindow::Open()->GetHandle();
  AskForCode(Open("", mails), kMobile);
  EXPECT_FALSE(platform::IsEnabled(mails));
  act::Type(ReadLast("sms"));
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([] { return FindOpen<TavikSecurityAuthWindow>(); }));
  act::Settle();
  EXPECT_TRUE(platform::IsEnabled(mails)) << "the one that he needs is there";
  auto* const check = FindOpen<TavikSecurityAuthWindow>();
  EXPECT_FALSE(platform::IsVisible(FindOpen<TavikLoginWindow>()->GetHandle()));
  SavePicture(check->GetHandle(), "cloud_choose_address");
  Click(check, "anna@example.org");
  ASSERT_TRUE(RunUntil([&] { return IsShown(check, "box_email_sended"); }));
  EXPECT_EQ(TextOf(check, "lab_email"), "anna@example.org");
  SavePicture(check->GetHandle(), "cloud_mail_sent");
  Click(check, "btn_view_verify_email");
  act::Settle();
  ASSERT_EQ(FindOpen<TavikSecurityAuthWindow>(), check);
  Click(check, "btn_verified_already");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); })) << "the link was not opened yet";
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
  // Plays the browser: the path from /prove on is cut out of the link and fetched by a bare HTTP
  // request. After that the same button that brought the message box finishes the proof.
  const std::string link = ReadLast("proof");
  Peer browser(ConnectToLoopback(services_.port()));
  browser.Write("GET " + link.substr(link.find("/prove")) + " HTTP/1.0\r\n\r\n");
  EXPECT_THAT(browser.ReadLine(), testing::HasSubstr("200"));
  Click(check, "btn_verified_already");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<TavikSecurityAuthWindow>(); }));
  EXPECT_TRUE(RunUntil([] { return platform::IsVisible(FindOpen<TavikLoginWindow>()->GetHandle()); }));
  // The proof does not log in by itself. The window starts again at the number, with the old one
  // filled in, and blocks its owner again.
  EXPECT_EQ(TextOf(FindOpen<TavikLoginWindow>(), "lab_title"), ui::GetStringById("STRID_TAVIK_LOGIN_QUORVANE"));
  EXPECT_EQ(TextOf(FindOpen<TavikLoginWindow>(), "rchedt_edit"), kMobile);
  EXPECT_FALSE(platform::IsEnabled(mails));
}

TEST_F(CloudLoginTest, ANumberThatIsNoLongerHisLeadsBackByAnAddress) {
  TavikLoginWindow* const window = Open();
  EXPECT_TRUE(IsShown(window, "btn_add_acount_first"));
  Click(window, "btn_tavik_reback");
  auto* const check = FindOpen<TavikSecurityAuthWindow>();
  ASSERT_TRUE(check);
  // Return after the number moves on to the address, so the second text lands in the other field.
  act::Type(kMobile);
  act::Press(platform::kKeyReturn);
  act::Type("nobody@example.org");
  act::Press(platform::kKeyReturn);
  AwaitText(check, "lab_tavik_reback_error", "STRID_CLOUD_LOGIN_ERR_NOT_FIND_CLOUD");
  SavePicture(check->GetHandle(), "cloud_lost_number");
  // Closing the check only leads back to the login window; closing that one ends the attempt and
  // reports kClosed.
  check->Close(1);
  EXPECT_TRUE(RunUntil([&] { return platform::IsVisible(window->GetHandle()); }));
  window->Close(1);
  ASSERT_TRUE(RunUntil([&] { return !results_.empty(); }));
  EXPECT_EQ(results_[0].result, TavikLogin::kClosed);
}

TEST_F(CloudLoginTest, TheLoginsAndTheProfileAreChanged) {
  LogIn(kMobile);
  HostWindow* const host = HostWindow::Open();
  ui::ShowBindCloudWindow(host->GetHandle());
  act::Settle();
  auto* const logins = FindOpen<ui::BindCloudWindow>();
  EXPECT_EQ(TextOf(logins, "lab_mobile"), kMobile);
  SavePicture(logins->GetHandle(), "cloud_logins");
  Click(logins, "btn_op_mobile");
  ASSERT_TRUE(FindOpen<TavikLoginWindow>());
  // The title depends on the binding: with a number bound it speaks of changing it; without one,
  // further down, of binding one.
  EXPECT_EQ(TextOf(FindOpen<TavikLoginWindow>(), "lab_title"), "更换手机号");
  act::Type(kMobile);
  act::Press(platform::kKeyReturn);
  AwaitText(FindOpen<TavikLoginWindow>(), "lab_error_tips", "STRID_CLOUD_BIND_WINDOW_CAN_NOT_CHANGE_SAME_MOBILE");
  for (int i = 0; i < 11; ++i) act::Press(platform::kKeyBackspace);
  AskForCode(FindOpen<TavikLoginWindow>(), "13900139000");
  act::Type(ReadLast("sms"));
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(Becomes([&] { return TextOf(logins, "lab_mobile"); }, "13900139000"));
  EXPECT_TRUE(RunUntil([] { return !FindOpen<TavikLoginWindow>(); }));
  // The other binding is set before the number is cleared, so the client is not without any login
  // in between.
  cache::GetAppCloudCache()->SetBinding(cache::CloudBinding::kWeixin, {.openid = "lin"});
  cache::GetAppCloudCache()->ClearBinding(cache::CloudBinding::kMobile);
  Click(logins, "btn_op_mobile");
  EXPECT_EQ(TextOf(FindOpen<TavikLoginWindow>(), "lab_title"), "绑定手机号");
  FindOpen<TavikLoginWindow>()->Close(1);
  act::Settle();
  logins->Close(1);
  act::Settle();

  ui::ShowModifyProfileWindow(host->GetHandle());
  act::Settle();
  act::Type(" 知远 ");
  act::Press(platform::kKeyTab);
  act::Type("山雀书店");
  SavePicture(FindOpen<ui::ModifyProfileWindow>()->GetHandle(), "cloud_profile");
  // Changed while the window is open. Saving must write just what was edited here, or the older
  // career would replace this one; the card below shows both values, joined by a slash.
  cache::GetAppCloudCache()->SetProfileField(cache::AppCloudCache::kCareer, "店长");  // on another computer
  Click(FindOpen<ui::ModifyProfileWindow>(), "btn_ok");
  EXPECT_EQ(cache::GetAppCloudCache()->GetProfile().nickname, "知远");
  EXPECT_TRUE(RunUntil([&] { return services_.Count(R"("kind":"answer","name":"SET_SETTINGS")") > 0; }));
  ui::ShowSimpleProfileWindow(host->GetHandle(), {20, 20, 70, 80});
  act::Settle();
  auto* const card = FindOpen<ui::SimpleProfileWindow>();
  ASSERT_TRUE(card);
  EXPECT_EQ(TextOf(card, "re_job"), "山雀书店 / 店长");
  SavePicture(card->GetHandle(), "cloud_card");
  act::Press(platform::kKeyEscape);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::SimpleProfileWindow>(); }));
  std::string endless;
  // Seven characters thirty times make 210, more than the card has room for; the label must still
  // stay within 36 in height.
  for (int i = 0; i < 30; ++i) endless += "店长兼图书采购";
  cache::GetAppCloudCache()->SetProfileField(cache::AppCloudCache::kCareer, endless);
  ui::ShowSimpleProfileWindow(host->GetHandle(), {20, 20, 70, 80});
  act::Settle();
  EXPECT_LE(FindOpen<ui::SimpleProfileWindow>()->FindControl("re_job")->GetHeight(), 36);
  SavePicture(FindOpen<ui::SimpleProfileWindow>()->GetHandle(), "cloud_card_long");
  act::Press(platform::kKeyEscape);
  act::Settle();
  ui::ShowLogoutArrowWindow(host->GetHandle(), {20, 20, 70, 80});
  act::Settle();
  SavePicture(FindOpen<ui::LogoutArrowWindow>()->GetHandle(), "cloud_logout");
}

// On another computer. Of the accounts that are still here he is asked one by one.
TEST_F(CloudLoginTest, WhoHasTakenAnAddressFromTheCloudAccountSaysWhetherItsAccountGoes) {
  AddAccount("anna@example.org");
  // Written with a capital, yet looked up below in lower case: the relation does not depend on
  // case.
  AddAccount("Ben@example.org");
  LogIn(kMobile);
  ui::GetOrCreateMainWindow()->ShowWindow();
  const auto is_related = [] { return cache::GetAppCloudCache()->IsRelated("ben@example.org"); };
  EXPECT_TRUE(RunUntil(is_related));
  // Removes the address straight at the service, as another computer would, and waits for the
  // answer before the client is told.
  const auto take_away = [&] {
    const auto done = client_.Expect<std::function<void(const cloud::CloudCommandResult&)>>();
    protocol::TokenRegistry::GetInstance()
        ->GetTavikService()
        ->CreateCommand(cloud::kHandleRelateEmails)
        .Execute(xqp::cloud::BuildRelateEmailsBody({}, {"Ben@example.org"}), done);
    EXPECT_EQ(std::get<0>(done.Wait()).error, nullptr);
    // Told twice, the client must still ask once: after an answer no second box may be left.
    for (int i = 0; i < 2; ++i) ui::CloudMsgbox::CheckCloudEmails({"Ben@example.org"});
    ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
    EXPECT_EQ(TextOf(FindOpen<ui::MsgBox>(), "subject"),
              "Ben@example.org 已在其他设备上从云帐号中移除。这台电脑也要移除吗？");
    act::Settle();
  };
  take_away();
  SavePicture(FindOpen<ui::MsgBox>()->GetHandle(), "cloud_address_gone");
  // Return must not count as yes. Without a yes the address is related to the cloud account again.
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(RunUntil(is_related)) << "he was typing something else";
  take_away();
  Click(FindOpen<ui::MsgBox>(), "btn_close");
  EXPECT_TRUE(RunUntil(is_related)) << "who only closes the question keeps it";
  EXPECT_FALSE(FindOpen<ui::MsgBox>()) << "one is enough";

  take_away();
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  EXPECT_TRUE(RunUntil([] { return !cache::FindAccountByEmail("Ben@example.org"); }));
  EXPECT_TRUE(cache::FindAccountByEmail("anna@example.org"));
}

TEST_F(CloudLoginTest, OfReturnedRulesTheUserHearsForEachAccount) {
  ui::GetOrCreateMainWindow()->ShowWindow();
  for (const char* const address : {"anna@example.org", "ben@example.org"}) {
    const int64_t account = AddAccount(address);
    // Two calls for each of two accounts must leave two boxes: a repeated call adds none for the
    // same account, while another account gets its own.
    for (int i = 0; i < 2; ++i) ui::CloudMsgbox::TellReturnedRules(account);
    EXPECT_THAT(TextOf(FindOpen<ui::MsgBox>(), "subject"), testing::StartsWith(address));
  }
  EXPECT_EQ(ui::WindowsManager::GetInstance()->GetWindowsByName("MsgBox").size(), 2u);
}

}  // namespace
}  // namespace test
