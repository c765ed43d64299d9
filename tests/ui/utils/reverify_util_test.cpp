/*
 * Feeds results of account checks and answers of the user into the reverify functions and records
 * what they set off. Notifications and window hooks append a word to story_, so one string shows
 * both which steps ran and in what order. TakeStory empties it between steps. No real login window
 * is opened, since the hooks take the place of those windows.
 */
#include "ui/utils/reverify_util.h"

#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "tests/ui/support/window_test.h"

namespace ui {
namespace {

class ReverifyTest : public test::WindowTest {
 protected:
  ReverifyTest() {
    events_.account_login_failed = [this](const auto&) { story_ += "failed "; };
    events_.account_verified = [this](const auto&) { story_ += "verified "; };
    WindowHooks& hooks = GetWindowHooks();
    hooks.show_verify_failed_msg_box = [this](int64_t) { story_ += "asked "; };
    hooks.show_relogin_window_modal = [this](const std::string& address) { story_ += "login of " + address; };
    hooks.show_qq_web_reverify_window = [this](int64_t) { story_ += "web"; };
    hooks.show_server_setting_window = [this](int64_t, auto) { story_ += "servers"; };
  }
  std::string TakeStory() { return std::exchange(story_, ""); }

  const int64_t account_ = AddAccount("anna@example.org");
  std::string story_;
  notify::AccountNotificationDelegate events_;
};

TEST_F(ReverifyTest, OnlyTheServersRefusalIsAWrongPassword) {
  using shared::Error;
  // Account kind, error, and whether it counts as a refused password. The code alone does not
  // decide: 5 counts for kind 2 as a kNet error but not as a kDatabase one, and 401 counts for
  // kind 4 only under the Exchange domain.
  const std::tuple<uint8_t, Error, bool> cases[] = {{2, Error(Error::kNet, 5, "IMAP"), true},
                                                    {3, Error(Error::kLogic, 52, "any"), true},
                                                    {2, Error(Error::kNet, 4, "IMAP"), false},
                                                    {2, Error(Error::kDatabase, 5, "busy"), false},
                                                    {3, Error(Error::kSystem, 5, "input/output"), false},
                                                    {0, Error(Error::kNet, 5, "IMAP"), false},
                                                    {1, Error(Error::kNet, 1, "RORAV Login Error Domain"), true},
                                                    {1, Error(Error::kNet, 5, "RORAV Login Error Domain"), false},
                                                    {4, Error(Error::kNet, 401, "Exchange Http Error"), true},
                                                    {4, Error(Error::kNet, 401, "DAV"), false}};
  for (const auto& [kind, error, refused] : cases) {
    SCOPED_TRACE(ToText(error));
    OnAccountVerifyResult({account_, static_cast<entity::AccountKind>(kind)}, std::make_shared<Error>(error));
    EXPECT_EQ(cache::GetAccountConfig(account_)->Authentication, !refused);
    // Called for every case. A refusal still gives a single "asked", and other errors give none.
    OnRoravReverifyDone(false, account_);
    EXPECT_EQ(TakeStory(), refused ? "failed asked " : "");
    // The success restores Authentication, so the next case starts from the same state.
    OnAccountVerifyResult({account_, static_cast<entity::AccountKind>(kind)}, 0, "");
    EXPECT_TRUE(cache::GetAccountConfig(account_)->Authentication);
    EXPECT_EQ(TakeStory(), "verified ");
  }
}

TEST_F(ReverifyTest, TheUsersAnswerLeadsToTheWindowThatFitsTheAccount) {
  // A copy, so the changes below do not reach the cached account.
  entity::AccountInfo account = *cache::GetAccount(account_);
  OnVerifyFailedChoice(account, 2);
  OnVerifyFailedChoice(account, 1);
  // Of the two choices only one opens a window for this address.
  EXPECT_EQ(TakeStory(), "servers");
  account.meta.email = "anna@qq.com";
  OnVerifyFailedChoice(account, 1);
  OnQQLoginSwitch(account, GetQQLoginSwitch());
  OnQQLoginSwitch(account, 1);
  EXPECT_EQ(TakeStory(), "webserverslogin of anna@qq.com");
  auto server = std::make_shared<entity::IMAPServerConfig>();
  // With this method the same choice leads to the login window and no longer to the web one.
  server->verifyMethod = 1;
  account.config.IMAPServerConfig = server;
  OnVerifyFailedChoice(account, 1);
  EXPECT_EQ(TakeStory(), "login of anna@qq.com");
}

}  // namespace
}  // namespace ui
