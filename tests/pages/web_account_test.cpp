/*
 * Drives logins on a provider's own page through the login window, the renewed login, the mail
 * sessions and the app lock, against the local provider that WebLoginTest starts. The window tests
 * type an address or press a button, wait for the OAuthWindow, answer its page and then read the
 * outcome from the window's callback, the account cache or the lock. The test with ten sessions
 * opens no window: it puts an account with a granted token straight into the client and counts how
 * often the provider is asked for a renewal. Windows, browser and sessions answer later, so each
 * step is polled with a time limit.
 */
#include <gmock/gmock.h>

#include "engine/frame/mail_server.h"
#include "engine/listing/mail_list_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/base/session_manager.h"
#include "protocol/config/local_config.h"
#include "tests/pages/web_login_support.h"
#include "tests/support/becomes.h"
#include "tests/ui/network/network_test_support.h"
#include "ui/lock/app_locker_window.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/reverify_util.h"

namespace ui {
namespace {

constexpr char kOther[] = "guo@letterbox.example", kAlias[] = "l.lin@letterbox.example";
constexpr char kRenewals[] = R"(["token", "refresh_token"])";

// Accounts that log in on their provider's page, from the login window to the mails.
class WebAccountTest : public WebLoginTest {
 protected:
  // The one mail delivered here is what the first test finds in its INBOX listing, where it
  // expects a size of 1. A further delivery here would break that count.
  void SetUp() override {
    WebLoginTest::SetUp();
    test::SetNetwork(true);
    provider_.mails().Deliver(kUser, "INBOX", "Subject: a\r\n\r\nHello\r\n");
  }

  // The callback writes to ended_ whenever the login ends, so the fixture has to outlive the
  // window.
  LoginWindow* OpenLogin() {
    ShowLoginWindow([this](bool success, const std::string& address) { ended_ = success ? address : "closed"; });
    test::act::Settle();
    return test::FindOpen<LoginWindow>();
  }
  static OAuthWindow* AwaitPage() {
    EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<OAuthWindow>(); }, 20000));
    return test::FindOpen<OAuthWindow>();
  }
  // The login window still exists while the page is open and is merely hidden, so finding it
  // proves nothing. The page has to be gone and the window visible as well.
  static bool AwaitLogin() {  // the login window has come back
    return test::RunUntil(
        [] {
          LoginWindow* const login = test::FindOpen<LoginWindow>();
          return !test::FindOpen<OAuthWindow>() && login && platform::IsVisible(login->GetHandle());
        },
        20000);
  }
  // Replaces the account on the page before SignIn types the password, so somebody other than the
  // address typed in the login window can sign in. The name is pasted between single quotes in a
  // script and must not contain one. A failed ASSERT leaves just this helper, and the calling test
  // goes on.
  static void SignInAs(OAuthWindow* page, const std::string& user) {
    ASSERT_TRUE(WaitForPage(page));
    ASSERT_TRUE(WaitFor(page, "document.querySelector('[name=loginfmt]')"));
    Eval(page, "document.querySelector('[name=loginfmt]').value = '" + user + "'; ''");
    SignIn(page);
    Answer(page, "yes");
  }
  // Goes past the windows. The account gets a refresh token that the provider has granted, but
  // neither a password nor an access token, so its first login has to renew.
  int64_t AddWebAccount() {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.meta.name = account.config.Email = kUser;
    const auto imap = std::make_shared<entity::IMAPServerConfig>();
    imap->host = "localhost";
    imap->port = provider_.mails().imaps_port();
    imap->user = kUser;
    imap->verifyMethod = 1;
    imap->refreshToken = provider_.Grant(kUser);
    account.config.IMAPServerConfig = imap;
    return client_.AddAccount(std::move(account));
  }
  // Gives the error of the listing, which is null on success. That is why a test expects it to be
  // false.
  shared::ErrorPtr List(int64_t account) {
    const auto listed = client_.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, qx::kAllMails, 2, listed);
    return std::get<0>(listed.Wait());
  }
  static std::string TokenOf(int64_t account) {
    return cache::GetAccountConfig(account)->IMAPServerConfig->refreshToken;
  }

  // Empty while the login is still going on, then the address that was added, or "closed" if it
  // ended without success.
  std::string ended_;
};

TEST_F(WebAccountTest, AnAccountIsAddedWithoutAPassword) {
  LoginWindow* const login = OpenLogin();
  test::act::Type(kUser);
  // The password box goes as soon as the address is typed, before Return is pressed.
  EXPECT_TRUE(test::RunUntil([&] { return !test::IsShown(login, "box_password_edit"); }));
  test::SavePicture(login->GetHandle(), "web_login_address");
  test::act::Press(platform::kKeyReturn);
  // Who gives up while the codes become tokens finds all as it was.
  services_.Order(R"({"do":"next","service":129,"held":true})");
  OAuthWindow* page = AwaitPage();
  EXPECT_FALSE(platform::IsVisible(login->GetHandle()));
  SignIn(page);
  Answer(page, "yes");
  // This text shows that the page has been answered and the tokens are still awaited. The order to
  // hold that service has to come before the sign-in, or the step could be over before the window
  // is closed.
  ASSERT_TRUE(test::Becomes([&] { return test::TextOf(page, "label_host"); }, "正在完成登录", 20000));
  test::act::Close(page->GetHandle());
  ASSERT_TRUE(AwaitLogin());
  EXPECT_EQ(test::TextOf(login, "account_edit"), kUser);
  services_.Order(R"({"do":"let_go"})");
  // The held answer is now let go, and it must not add an account after all. The expected result
  // is false, so a passing run waits the full three seconds.
  EXPECT_FALSE(test::RunUntil([] { return cache::GetAccountCount() > 0; }, 3000));

  // The address is still in its field from the first attempt, so the button is enough to open the
  // page again.
  test::Click(login, "btn_login");
  page = AwaitPage();
  SignIn(page);
  Answer(page, "yes");
  ASSERT_TRUE(test::Becomes([this] { return ended_; }, kUser, 30000));
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(kUser);
  ASSERT_TRUE(account);
  // The account holds no password, and it is its configuration that makes later logins use OAuth.
  EXPECT_EQ(account->config.IMAPServerConfig->pass, "");
  EXPECT_TRUE(SignsInWithOAuth(account->config));
  EXPECT_FALSE(List(account->meta.id));
  EXPECT_EQ(client_.ReadStoredMails(account->meta.id, "INBOX").size(), 1u);
}

TEST_F(WebAccountTest, TheMailsOfACompanyMayLieWithTheProvider) {
  constexpr char kAddress[] = "lin@company.test";
  // The provider has to know the address with the password "secret", since that is what SignIn
  // types on the page.
  provider_.Order(R"({"add":"lin@company.test:secret"})");
  ServerConfig servers;  // as its exchangers lead there
  servers.imap_server = servers.smtp_server = "localhost";
  servers.imap_count = servers.smtp_count = 1;
  // Leads company.test to localhost for IMAP and SMTP, with one server each, so the test needs no
  // lookup of the real domain.
  LocalConfig::GetInstance()->SetTableForTests({{"company.test", servers}});
  LoginWindow* const login = OpenLogin();
  test::act::Type(kAddress);
  test::act::Press(platform::kKeyReturn);
  // Here the password field stays, unlike for kUser, whose address alone hides it. The password is
  // typed and sent, and the provider's page opens all the same.
  EXPECT_TRUE(test::IsShown(login, "password_edit"));
  test::act::Type("secret");
  test::act::Press(platform::kKeyReturn);
  OAuthWindow* const page = AwaitPage();
  SignIn(page);
  Answer(page, "yes");
  // Waits for either outcome, so that a failed login shows up at once as "closed" in the next
  // check instead of running into the time limit.
  ASSERT_TRUE(test::RunUntil([this] { return !ended_.empty(); }, 30000));
  EXPECT_EQ(ended_, kAddress);
  // The password typed in the login window must not end up in the stored account, although
  // "secret" was entered there.
  EXPECT_EQ(cache::FindAccountByEmail(kAddress)->config.IMAPServerConfig->pass, "");
}

TEST_F(WebAccountTest, ANewAccountIsNamedAfterTheMailboxThatOpens) {
  provider_.Order(R"({"add":"guo@letterbox.example:secret"})");
  OpenLogin();
  test::act::Type("lin@other.letterbox.example");
  test::act::Press(platform::kKeyReturn);
  SignInAs(AwaitPage(), kOther);  // which the page does not tell
  ASSERT_TRUE(test::RunUntil([this] { return !ended_.empty(); }, 30000));
  EXPECT_EQ(ended_, kOther);
  EXPECT_EQ(cache::GetAccountCount(), 1);
}

TEST_F(WebAccountTest, TenSessionsRenewAnOldTokenOnce) {
  const int64_t account = AddWebAccount();
  const entity::AccountConfig config = *cache::GetAccountConfig(account);
  // One round of ten logins at the same time, giving the number that failed. Sessions are removed
  // first, because an open one could answer without a new login. The callbacks write to locals of
  // this lambda, so it must wait for all ten before it returns.
  const auto log_in = [&] {
    mail::SessionManager::GetInstance()->RemoveAllSessions();
    int done = 0, failed = 0;
    for (int i = 0; i < 10; ++i) {
      qx::MailServer::Of(config.Type)->CheckLogin(config, 2, [&](const shared::ErrorPtr& error) {
        ++done;
        // The comparison counts as 1 for an error and 0 for none.
        failed += error != nullptr;
      });
    }
    EXPECT_TRUE(test::Becomes([&] { return done; }, 10, 30000));
    return failed;
  };
  EXPECT_EQ(log_in(), 0);
  // Ten logins start without an access token, but share a single renewal. After the tokens expire
  // the next ten share another, which makes 2.
  EXPECT_EQ(provider_.Count(kRenewals), 1);
  provider_.Order(R"({"expire":true})");
  EXPECT_EQ(log_in(), 0);
  EXPECT_EQ(provider_.Count(kRenewals), 2);
  provider_.Order(R"({"revoke":"lin@letterbox.example"})");
  // The first round after the revocation asks the provider once more and is refused, which makes 3
  // renewals. The second round fails ten times without asking, so the count stays at 3.
  EXPECT_EQ(log_in(), 10);
  EXPECT_EQ(log_in(), 10);
  EXPECT_EQ(provider_.Count(kRenewals), 3);  // what was taken back is not asked for again
}

// A permission of somebody else opens nothing, that of an alias does.
TEST_F(WebAccountTest, ARenewedLoginHasToOpenTheAccountsOwnMailbox) {
  // Both orders make the page itself accept guo and the alias. Whatever is refused below is
  // therefore refused by the client, not by the provider.
  provider_.Order(R"({"add":"guo@letterbox.example:secret"})");
  provider_.Order(R"({"alias":["l.lin@letterbox.example","lin@letterbox.example"]})");
  const int64_t account = AddWebAccount();
  const std::string before = TokenOf(account);
  bool renewed = false;
  ShowReloginWindow([&](bool success, const std::string&) { renewed = success; }, kUser, false);
  SignInAs(AwaitPage(), kOther);
  ASSERT_TRUE(AwaitLogin());
  LoginWindow* const login = test::FindOpen<LoginWindow>();
  EXPECT_EQ(test::TextOf(login, "reminder_edit1"), std::string("登录的不是") + kUser + "，请使用这个邮箱登录");
  test::SavePicture(login->GetHandle(), "web_login_of_other");
  // The foreign login must leave the stored token as it was and must not report success to the
  // caller of the window.
  EXPECT_EQ(TokenOf(account), before);
  EXPECT_FALSE(renewed);
  test::Click(login, "btn_login");
  EXPECT_EQ(test::TextOf(AwaitPage(), "label_about"), std::string("请用 ") + kUser);
  SignInAs(AwaitPage(), kAlias);
  EXPECT_TRUE(test::RunUntil([&] { return renewed; }, 30000));
  // The alias leads to the same mailbox, so its login is taken and the new token replaces the old
  // one.
  EXPECT_NE(TokenOf(account), before);
}

// Who has forgotten the code of the lock.
TEST_F(WebAccountTest, TheLockOpensForWhoSignsIn) {
  // The account has to be there before the lock is shown, as signing in to it is what opens the
  // lock.
  AddWebAccount();
  Lock();
  ShowAppLockerWindow(0, AppLockerWindow::kUnlock);
  test::act::Settle();
  auto* const lock = test::FindOpen<AppLockerWindow>();
  test::Click(lock, "forget");
  test::Click(lock, "btn_yes");
  OAuthWindow* const page = AwaitPage();
  EXPECT_TRUE(platform::IsVisible(page->GetHandle()));
  SignIn(page);
  // The password alone is not enough. The lock stays closed until the page's last question is
  // answered with yes as well.
  EXPECT_TRUE(qx::AppLocker::GetInstance()->IsLocked());
  Answer(page, "yes");
  EXPECT_TRUE(test::RunUntil([] { return !qx::AppLocker::GetInstance()->IsLocked(); }, 30000));
}

}  // namespace
}  // namespace ui
