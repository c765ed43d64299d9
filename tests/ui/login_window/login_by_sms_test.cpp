#include <gmock/gmock.h>
#include <sys/stat.h>

#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "platform/sockets/network_monitor.h"
#include "platform/sockets/trust.h"
#include "protocol/channel/session_manager.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/network/network_test_support.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/login_window/rorav_reverify_window.h"
#include "ui/login_window/sms_verify_window.h"
#include "ui/remind/feedback_remind_window.h"

namespace test {
namespace {

using ui::LoginWindow;
using ui::RoravReverifyWindow;
using ui::SMSVerifyWindow;

constexpr char kCode[] = "123456";

// Against the maker's services, which may ask for an SMS.
class LoginBySmsTest : public WindowTest {
 protected:
  // The order matters: the test authority and the loopback network are made known first, the web
  // service starts before its settings are read, and the session manager starts up once those
  // settings are in place.
  LoginBySmsTest() {
    platform::SetExtraCaFile(CertificateAuthority::Get().file());
    platform::SetLoopbackCounts(true);
    SetNetwork(true);
    services_.StartWeb();
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
  }
  // The base class clears up first, then the session manager is shut down. The services are a
  // member of the fixture, so they live on until its destructor, which runs after this.
  void TearDown() override {
    WindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }

  int64_t AddWebmail(const std::string& address, const std::string& password) {
    return client_.AddAccount(test::MakeWebmailAccount(address, password));
  }
  static std::string PasswordOf(int64_t account) { return cache::GetAccountConfig(account)->RoravServerConfig->pass; }
  void AskForSms(const std::string& address) { services_.Order(R"({"do":"ask_for_sms","user":")" + address + "\"}"); }
  // The keys go to the control that has the focus, so the expected window must be in front before
  // this is called.
  static void Enter(const std::string& text) {
    act::Type(text);
    act::Press(platform::kKeyReturn);
  }
  // A window can exist while it is hidden, so being open is not enough here. A timeout is recorded
  // as a failure but does not end the test.
  template <class Window>
  static Window* Await() {
    EXPECT_TRUE(RunUntil([] { return FindOpen<Window>() && platform::IsVisible(FindOpen<Window>()->GetHandle()); }));
    act::Settle();
    return FindOpen<Window>();
  }
  // Compares the whole text and not a part of it; if the wait runs out, the text really shown is
  // printed.
  static void AwaitText(ui::Window* window, const std::string& name, const std::string& text) {
    EXPECT_TRUE(RunUntil([&] { return IsShown(window, name) && TextOf(window, name) == text; }))
        << TextOf(window, name);
  }

  ChannelServices services_;
};

TEST_F(LoginBySmsTest, AChangedPasswordIsTypedAndProvenByTheCodeOfAnSms) {
  const int64_t account = AddWebmail("ben@mail.example", "old");
  AskForSms("ben@mail.example");
  ui::ShowVerifyFailedMsgBox(account);
  auto* const window = Await<RoravReverifyWindow>();
  EXPECT_EQ(TextOf(window, "lab_email_tip"), "ben@mail.example 的密码已更改");
  EXPECT_FALSE(window->FindControl("btn_ok")->IsEnabled());
  SavePicture(window->GetHandle(), "reverify");
  Enter("wrong");
  AwaitText(window, "login_tips", ui::GetStringById("STRID_LOGIN_ERROR_PASSWORLD"));
  SavePicture(window->GetHandle(), "reverify_refused");
  EXPECT_EQ(PasswordOf(account), "old");

  Enter("ben");  // in place of the other one, which is selected
  auto* const sms = Await<SMSVerifyWindow>();
  // The reverify window is hidden and not closed while the code is asked for; both have to be gone
  // at the end.
  EXPECT_FALSE(platform::IsVisible(window->GetHandle()));
  EXPECT_EQ(TextOf(sms, "mobile_number"), "138****1234");
  SavePicture(sms->GetHandle(), "sms");
  Enter("1");
  AwaitText(sms, "label_verify_tips", protocol::SmsVerifyResultText(2));
  // The refused code is cleared, so the next one can be typed without selecting anything.
  EXPECT_EQ(TextOf(sms, "edit_verify_code"), "");
  SavePicture(sms->GetHandle(), "sms_wrong");
  EXPECT_EQ(PasswordOf(account), "old");
  Enter(kCode);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<RoravReverifyWindow>() && !FindOpen<SMSVerifyWindow>(); }));
  // The password changes only now: it was still "old" after the refused password and after the
  // wrong code.
  EXPECT_EQ(PasswordOf(account), "ben");
  EXPECT_TRUE(cache::GetAccountConfig(account)->Authentication);
}

TEST_F(LoginBySmsTest, ANewAccountIsProvenFromThePhone) {
  AskForSms("ben@mail.example");
  ui::ShowLoginWindow({}, "ben@mail.example");
  auto* const login = Await<LoginWindow>();
  Enter("ben");
  auto* sms = Await<SMSVerifyWindow>();
  act::Press(platform::kKeyEscape);  // not now
  EXPECT_TRUE(RunUntil([] { return !FindOpen<SMSVerifyWindow>(); }));
  EXPECT_TRUE(platform::IsVisible(login->GetHandle()));
  // Leaving the SMS window brings the login back and must not leave a half-made account behind.
  EXPECT_EQ(cache::GetAccountCount(), 0);
  Click(login, "btn_login");
  // The first SMS window is closed, so its pointer is of no more use and the new one has to be
  // fetched.
  sms = Await<SMSVerifyWindow>();
  Click(sms, "btn_left_bottom_text");
  AwaitText(sms, "lb_recv_no_msg_normal_code", kCode);
  SavePicture(sms->GetHandle(), "sms_from_phone");
  Click(sms, "btn_ok");
  EXPECT_TRUE(RunUntil([] { return cache::GetAccountCount() == 1 && !FindOpen<LoginWindow>(); }));
}

// Her word alone proves nothing: the server is asked again.
TEST_F(LoginBySmsTest, APayingMemberSendsAnySms) {
  const int64_t account = AddWebmail("chloe@vip.mail.example", "old");
  AskForSms("chloe@vip.mail.example");
  ui::ReverifyAccount(account);
  Await<RoravReverifyWindow>();
  Enter("chloe");
  // In the first round the server still asks, so a new SMS window follows and the password stays
  // "old". Before the second click the order with "ask":false lets her in, and the windows close.
  for (int attempt = 0; attempt < 2; ++attempt) {
    auto* const sms = Await<SMSVerifyWindow>();
    Click(sms, "btn_left_bottom_text");
    EXPECT_TRUE(IsShown(sms, "box_receicve_no_msg_vip"));
    if (attempt == 1) services_.Order(R"({"do":"ask_for_sms","user":"chloe@vip.mail.example","ask":false})");
    Click(sms, "btn_ok");
    // Holds when the old window has been replaced by another one and also when none is left, which
    // covers both rounds.
    EXPECT_TRUE(RunUntil([&] { return FindOpen<SMSVerifyWindow>() != sms; }));
    if (attempt == 0) EXPECT_EQ(PasswordOf(account), "old");
  }
  EXPECT_TRUE(RunUntil([] { return !FindOpen<RoravReverifyWindow>(); }));
  EXPECT_EQ(PasswordOf(account), "chloe");
}

TEST_F(LoginBySmsTest, AProxyThatDoesNotWorkIsCalledSo) {
  // Nothing is expected to listen on port 1 of the loopback address, so the connection to the
  // proxy fails at once.
  const proxy::CustomProxy gone = {proxy::CustomProxy::kHttp, "127.0.0.1", 1, "", ""};
  proxy::CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(gone), true);
  ui::ShowLoginWindow({}, "ben@mail.example");
  auto* const login = Await<LoginWindow>();
  Enter("ben");
  AwaitText(login, "reminder_edit1", ui::GetStringById("STRID_LOGIN_ERROR_PROXY_DISCONNECTED"));
  proxy::CustomProxyManager::GetInstance()->ApplyProxy(proxy::CustomProxy::kNone);
}

TEST_F(LoginBySmsTest, ARefusalLeadsToWhatHelpsWhereThatIsKnown) {
  // This script takes the place of the system's opener and writes the link it is given into a
  // file. PATH holds the profile folder alone, which is enough, as /bin/sh is named in full and
  // printf is built into the shell.
  const std::string opener = profile_ / "xdg-open", opened = profile_ / "opened";
  WriteText(opener, "#!/bin/sh\nprintf %s \"$1\" > " + opened + "\n");
  chmod(opener.c_str(), 0755);
  const Environment environment({{"PATH", profile_.path()}});
  ui::ShowLoginWindow({}, "ben@mail.example");
  auto* const login = Await<LoginWindow>();
  // Gives the first reminder line, and the second after " / " when it is shown, so one comparison
  // also proves that no second line is there.
  const auto refuse = [&](const std::string& cause) {
    services_.Order(R"({"do":"refuse_login","user":"ben@mail.example","cause":")" + cause + "\"}");
    Enter("ben");
    EXPECT_TRUE(RunUntil([&] { return IsShown(login, "btn_login"); }));
    const bool has_more = IsShown(login, "reminder_edit2");
    return TextOf(login, "reminder_edit1") + (has_more ? " / " + TextOf(login, "reminder_edit2") : "");
  };
  const auto click_link = [&] {  // the last words
    auto* const line = login->FindControl<ui::RichEdit>("reminder_edit1");
    // Length minus 2 is the index of the last character but one. The few pixels added below move
    // the click from the character's corner into it.
    const ui::Point at = line->PosFromChar(line->GetTextLength() - 2);
    act::Click(login->GetHandle(), {at.x + 4, at.y + 8});
  };
  shared::Json settings = shared::JsonRead(services_.settings());
  // Without a feedback address an unknown cause gets plain words. Once the address and the
  // security page are set below, the same causes lead to a link.
  settings.Set("feedback_address", "");
  shared::SetServiceSettings(settings);
  EXPECT_EQ(refuse("IP_REJECT_ERROR"), "邮箱服务商拒绝了当前网络的登录 / 请更换网络，或稍后重试");
  SavePicture(login->GetHandle(), "login_network_refused");
  EXPECT_EQ(refuse("LOGIN_STATUS_LOCKED"), "帐号已被锁定，请在网页邮箱中解锁");
  EXPECT_EQ(refuse("SOMETHING_NEW"), "验证失败，请稍后重试");

  settings.Set("feedback_address", "team@post.example");
  settings.FindPath("pages")->Set("account_security", "https://b.example/unlock");
  shared::SetServiceSettings(settings);
  EXPECT_EQ(refuse("LOGIN_STATUS_LOCKED"), "帐号已被锁定，请前往安全中心解锁");
  SavePicture(login->GetHandle(), "login_locked");
  click_link();
  EXPECT_TRUE(Becomes([&] { return ReadText(opened); }, "https://b.example/unlock"));
  EXPECT_EQ(refuse("SOMETHING_NEW"), "登录失败。如果一直无法登录，请反馈给我们");
  SavePicture(login->GetHandle(), "login_unknown");
  click_link();
  ui::Window* const feedback = Await<ui::FeedbackRemindWindow>();
  EXPECT_EQ(TextOf(feedback, "feedback_address"), "team@post.example");
  SaveScreen("login_feedback");
}

}  // namespace
}  // namespace test
