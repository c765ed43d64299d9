#include "ui/login_window/reverify_util.h"

#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

class ReverifyTest : public test::WindowTest {
 protected:
  ReverifyTest() {
    events_.OnAccountLoginFailed = [this](const auto&) { story_ += "failed "; };
    events_.OnAccountVerified = [this](const auto&) { story_ += "verified "; };
  }
  std::string TakeStory() {
    if (auto* const box = test::FindOpen<MsgBox>()) {
      story_ += "asked ";
      box->Destroy();
    }
    if (auto* const login = test::FindOpen<LoginWindow>()) {
      story_ += "login of " + test::TextOf(login, "account_edit");
      login->Destroy();
    }
    if (auto* const servers = test::FindOpen<ServerSettingWindow>()) {
      test::SavePicture(servers->GetHandle(), "server_settings");
      story_ += "servers of " + test::TextOf(servers, "lab_address");
      servers->Destroy();
    }
    return std::exchange(story_, "");
  }

  const int64_t account_ = AddAccount("anna@example.org");
  std::string story_;
  notify::AccountNotificationDelegate events_;
};

TEST_F(ReverifyTest, OnlyTheServersRefusalIsAWrongPassword) {
  using shared::Error;
  const std::tuple<uint8_t, Error, bool> cases[] = {{2, Error(Error::kNet, 5, "IMAP"), true},
                                                    {3, Error(Error::kLogic, 52, "any"), true},
                                                    {2, Error(Error::kNet, 4, "IMAP"), false},
                                                    {2, Error(Error::kDatabase, 5, "busy"), false},
                                                    {3, Error(Error::kSystem, 5, "input/output"), false},
                                                    {1, Error(Error::kNet, 1, "RORAV Login Error Domain"), true},
                                                    {1, Error(Error::kNet, 5, "RORAV Login Error Domain"), false},
                                                    {4, Error(Error::kNet, 401, "Exchange Http Error"), true},
                                                    {4, Error(Error::kNet, 401, "DAV"), false}};
  for (const auto& [kind, error, refused] : cases) {
    SCOPED_TRACE(ToText(error));
    OnAccountVerifyResult({account_, static_cast<entity::AccountKind>(kind)}, std::make_shared<Error>(error));
    EXPECT_EQ(cache::GetAccountConfig(account_)->Authentication, !refused);
    EXPECT_EQ(TakeStory(), refused ? "failed asked " : "");
    OnAccountVerifyResult({account_, static_cast<entity::AccountKind>(kind)}, nullptr);
    EXPECT_TRUE(cache::GetAccountConfig(account_)->Authentication);
    EXPECT_EQ(TakeStory(), "verified ");
  }
}

TEST_F(ReverifyTest, TheUsersAnswerLeadsToTheWindowThatFitsTheAccount) {
  OnVerifyFailedChoice(*cache::GetAccount(account_), 2);
  EXPECT_EQ(TakeStory(), "");
  OnVerifyFailedChoice(*cache::GetAccount(account_), 1);
  EXPECT_EQ(TakeStory(), "servers of anna@example.org");
  const int64_t qq = AddAccount("anna@qq.com");
  OnQQLoginSwitch(*cache::GetAccount(qq), GetQQLoginSwitch());
  EXPECT_EQ(TakeStory(), "servers of anna@qq.com");
  OnQQLoginSwitch(*cache::GetAccount(qq), 1);
  EXPECT_EQ(TakeStory(), "login of anna@qq.com");
  cache::ChangeAccount(qq, [](entity::AccountInfo* info) {
    auto server = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    server->verifyMethod = 1;
    info->config.IMAPServerConfig = server;
  });
  ReverifyAccount(qq);
  EXPECT_EQ(TakeStory(), "login of anna@qq.com");
}

TEST_F(ReverifyTest, ManyFailuresAskOnce) {
  const auto fail = [this] {
    PromptIfVerifyFailed({account_, entity::kImap}, std::make_shared<shared::Error>(shared::Error::kNet, 5, "IMAP"));
  };
  for (int folder = 0; folder < 3; ++folder) fail();
  EXPECT_EQ(std::ranges::count_if(WindowsManager::GetInstance()->GetWindows(),
                                  [](WindowEx* window) { return dynamic_cast<MsgBox*>(window); }),
            1);
  test::Click(test::FindOpen<MsgBox>(), "btn_cancel");
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<MsgBox>(); }));
  fail();
  EXPECT_FALSE(test::FindOpen<MsgBox>());
}

TEST_F(ReverifyTest, ANewPasswordIsTypedOnceAndInPeace) {
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto server = std::make_shared<entity::SMTPServerConfig>();
    server->host = "smtp.example.org";
    server->user = "anna";
    server->pass = info->config.IMAPServerConfig->pass;
    info->config.SMTPServerConfig = server;
  });
  ReverifyAccount(account_);
  auto* const servers = test::FindOpen<ServerSettingWindow>();
  ASSERT_TRUE(servers);
  EXPECT_EQ(test::TextOf(servers, "rch_sent_server_username"), "anna");
  EXPECT_EQ(test::TextOf(servers, "rch_sent_server_password"), "");
  PromptIfVerifyFailed({account_, entity::kImap}, std::make_shared<shared::Error>(shared::Error::kNet, 5, "IMAP"));
  EXPECT_EQ(TakeStory(), "failed servers of anna@example.org");
}

// Also when the servers are only stored: what the user types for his calendars is not lost in a closed window.
TEST_F(ReverifyTest, ACalendarServerThatDoesNotOpenIsSaidBelowItsField) {
  ShowServerSettingWindow(account_);
  auto* const servers = test::FindOpen<ServerSettingWindow>();
  ASSERT_TRUE(servers);
  auto* const calendars = servers->FindControl<RichEdit>("rch_calendar_server");
  servers->FindControl<RichEdit>("rch_sent_server")->SetText("127.0.0.1");
  servers->FindControl<RichEdit>("rch_sent_server_port")->SetText("1");
  const auto save = [&](const char* server) {
    calendars->SetText(server);
    test::Click(servers, "btn_save");
    EXPECT_TRUE(
        test::RunUntil([&] { return !test::FindOpen<ServerSettingWindow>() || test::IsShown(servers, "dav_error"); }));
  };
  save("127.0.0.1:1");
  test::SavePicture(servers->GetHandle(), "calendar_server");
  EXPECT_EQ(test::TextOf(servers, "dav_error"), "连不上日历服务器，请检查地址和网络");
  EXPECT_TRUE(calendars->IsFocused());
  EXPECT_FALSE(cache::GetAccountConfig(account_)->CalendarConfig);
  save("");
  EXPECT_FALSE(test::FindOpen<ServerSettingWindow>());
}

}  // namespace
}  // namespace ui
