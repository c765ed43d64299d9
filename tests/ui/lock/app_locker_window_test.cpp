/*
 * Drives the lock window with simulated keys and clicks and checks what the locker makes of them.
 * The fixture gives the client one mail account on a test server, and gives the locker a callback
 * that opens the unlock window. From there a test opens the window in a chosen mode itself, or
 * locks the client and waits for the callback to bring it. Keys go to whatever has the focus, so a
 * window is settled before a test types.
 */
#include "ui/lock/app_locker_window.h"

#include "platform/system/session.h"
#include "tests/support/becomes.h"
#include "tests/ui/tray/tray_test_support.h"
#include "ui/framework/rich_edit.h"
#include "ui/lock/lock_tips_window.h"
#include "ui/login_window/login_window.h"

namespace test {
namespace {

using ui::AppLockerWindow;
using ui::GetStringById;

class AppLockerWindowTest : public ShellTest {
 protected:
  AppLockerWindowTest() {
    UseRecordingPages();
    server_.AddUser(kAddress, "secret");
    account_ = client_.AddIMAPAccount(server_, kAddress, "secret");
    SetLockDesktop();
    Locker()->Start();
    Open();
  }
  static qx::AppLocker* Locker() { return qx::AppLocker::GetInstance(); }
  static void SetLockDesktop() {
    Locker()->SetDesktop({.show_unlock_window = [] { ui::ShowAppLockerWindow(0, AppLockerWindow::kUnlock); }});
  }
  // Owned by the main window, while the callback above passes no owner. Declaring this overload
  // hides the one of the base class, which the using line brings back for the constructor.
  AppLockerWindow* Open(AppLockerWindow::Mode mode) {
    ui::ShowAppLockerWindow(window_->GetHandle(), mode);
    act::Settle();
    return FindOpen<AppLockerWindow>();
  }
  using ShellTest::Open;
  static AppLockerWindow* LockAndWait() {  // there is no tray, so the window comes by itself
    Locker()->Lock();
    EXPECT_TRUE(RunUntil([] { return FindOpen<AppLockerWindow>() != nullptr; }));
    act::Settle();
    return FindOpen<AppLockerWindow>();
  }
  // Compares the whole list, so one more visible window fails it, and so does an empty list. A
  // minimized window still counts as visible; a test below relies on that after Escape.
  static bool IsOnlyWindow(const ui::Window* window) {
    return GetVisibleWindows() == std::vector<platform::WindowId>{window->GetHandle()};
  }
  static bool IsGone() {
    return RunUntil([] { return !FindOpen<AppLockerWindow>(); });
  }

  static constexpr char kAddress[] = "anna@example.org";
  Dovecot server_;
  int64_t account_ = 0;
};

TEST_F(AppLockerWindowTest, DataOfAnotherComputerOpensWithAnAccount) {
  // Nothing here sealed this text, so no code can be checked against it. The record alone is
  // enough to lock, and the password of the account is then the way in.
  Locker()->Load({.sealed_code = "sealed there"});
  AppLockerWindow* const window = LockAndWait();
  SavePicture(window->GetHandle(), "lock_of_other");
  EXPECT_EQ(TextOf(window, "text"), GetStringById("STRID_GUIDE_CODE_OF_OTHER"));
  act::Type("secret");
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(RunUntil([] { return !Locker()->IsLocked(); }));
}

TEST_F(AppLockerWindowTest, AnAccountWhoseServerIsGoneIsNotTheOnlyWayIn) {
  Dovecot other;
  other.AddUser("ben@example.org", "open");
  client_.AddIMAPAccount(other, "ben@example.org", "open");
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    // The configuration is held by a shared pointer, so a copy is changed and swapped in. Port 1
    // leads away from the test server, so a login there fails.
    auto server = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    server->port = 1;
    server->pass = "";
    info->config.IMAPServerConfig = server;
  });
  Locker()->Load({.sealed_code = "sealed there"});
  AppLockerWindow* const window = LockAndWait();
  act::Type("secret");
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "error_box"); }));
  // The failed login moves the window on to the second account. Its password is typed without
  // clearing the field, so the first one must not be left in it.
  EXPECT_EQ(TextOf(window, "account_label"), "ben@example.org");
  SavePicture(window->GetHandle(), "lock_other_account");
  act::Type("open");
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(RunUntil([] { return !Locker()->IsLocked(); }));
}

TEST_F(AppLockerWindowTest, ACodeIsSetChangedAndRemoved) {
  AppLockerWindow* window = Open(AppLockerWindow::kSetCode);
  // The x is refused and does not enter the code: Backspace then takes the 2, and 1 followed by
  // 234 makes the 1234 that is to be repeated.
  act::Type("12x");
  EXPECT_TRUE(IsShown(window, "input_warning"));
  act::Press(platform::kKeyBackspace);
  EXPECT_FALSE(IsShown(window, "input_warning"));
  SavePicture(window->GetHandle(), "lock_set");
  act::Type("234");
  EXPECT_EQ(TextOf(window, "text"), GetStringById("STRID_GUIDE_REINPUT"));
  act::Type("1235");
  EXPECT_EQ(TextOf(window, "text"), GetStringById("STRID_GUIDE_NOT_MATCH"));
  EXPECT_FALSE(Locker()->IsEnabled());
  // A mismatch discards both entries, so the code is due twice again. The fourth digit completes
  // an entry without Return, hence eight digits in one go.
  act::Type("12341234");
  ASSERT_TRUE(IsGone());
  EXPECT_TRUE(Locker()->VerifyCode("1234", nullptr));
  EXPECT_TRUE(RunUntil([] { return FindOpen<ui::LockTipsWindow>() != nullptr; }));
  SaveScreen("lock_tip");

  window = Open(AppLockerWindow::kChangeCode);
  act::Type("1234");
  EXPECT_EQ(TextOf(window, "text"), GetStringById("STRID_GUIDE_INPUT_NEW_PASS"));
  act::Type("56785678");
  ASSERT_TRUE(IsGone());
  EXPECT_TRUE(Locker()->VerifyCode("5678", nullptr));

  Open(AppLockerWindow::kRemoveLock);
  act::Type("5678");
  ASSERT_TRUE(IsGone());
  EXPECT_FALSE(Locker()->IsEnabled());
}

TEST_F(AppLockerWindowTest, AfterFiveWrongCodesOnlyAnAccountOpensTheClient) {
  ASSERT_TRUE(Locker()->EnableLock("1234"));
  AppLockerWindow* window = LockAndWait();
  SavePicture(window->GetHandle(), "lock_unlock");
  // The second, third and fourth wrong code must tell of 3, 2 and 1 tries left; the fifth, after
  // the loop, replaces the code by the password of an account.
  for (const char* left : {"", "3", "2", "1"}) {
    act::Type("0000");
    EXPECT_NE(TextOf(window, "text").find(left), std::string::npos);
  }
  act::Type("0000");
  EXPECT_TRUE(IsShown(window, "password_edit"));
  act::Type("1234");
  EXPECT_TRUE(Locker()->IsLocked());

  // A new start changes nothing about it.
  window->Destroy();
  // The record is read back from the database, so the used-up tries must have been stored there,
  // not just kept in the window or the locker.
  Locker()->Load(client_.OnDb([] { return qx::AppLocker::ReadLockRecord(); }));
  ASSERT_TRUE(Locker()->Start());
  Locker()->ShowUnlockWindow();
  act::Settle();
  window = FindOpen<AppLockerWindow>();
  ASSERT_TRUE(IsShown(window, "password_edit"));
  EXPECT_TRUE(IsOnlyWindow(window));

  act::Type("guess");
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "error_box"); }));
  EXPECT_EQ(TextOf(window, "login_tips"), GetStringById("STRID_TIP_ERROR_AUTH"));
  SavePicture(window->GetHandle(), "lock_account");
  act::Press('A', {.ctrl = true});
  act::Type("secret");
  Click(window, "btn_yes");
  ASSERT_TRUE(IsGone());
  // Coming in by the account drops the code, so the client asks whether to set one again, and yes
  // opens the window.
  EXPECT_FALSE(Locker()->IsEnabled());
  EXPECT_TRUE(Reply("STRID_GUIDE_REOPEN_LOCK", "btn_yes"));
  EXPECT_TRUE(RunUntil([] { return FindOpen<AppLockerWindow>() != nullptr; }));
}

// It is locked before, so that the machine does not wake with the mails on its screen; and after it when nobody told.
TEST_F(AppLockerWindowTest, TheMachineSleepsWithALockedClient) {
  ASSERT_TRUE(Locker()->EnableLock("1234"));
  platform::SessionObservers().Notify(&platform::SessionObserver::OnSessionSleeping);
  ASSERT_TRUE(RunUntil([] { return Locker()->IsLocked(); }));
  EXPECT_FALSE(IsOnDesktop());
  platform::SessionObservers().Notify(&platform::SessionObserver::OnSessionResumed);
  ASSERT_TRUE(Becomes([] { return GetVisibleWindows().size(); }, 1));
  EXPECT_TRUE(IsOnlyWindow(FindOpen<AppLockerWindow>()));
}

TEST_F(AppLockerWindowTest, AfterSleepNothingIsThereButTheCode) {
  ASSERT_TRUE(Locker()->EnableLock("1234"));
  // This window is left halfway, with the old code accepted; the lock at the resume must take it
  // away as well.
  Open(AppLockerWindow::kChangeCode);
  act::Type("1234");  // whoever comes next must not choose the new one
  platform::SessionObservers().Notify(&platform::SessionObserver::OnSessionResumed);
  ASSERT_TRUE(RunUntil([] { return Locker()->IsLocked(); }));
  ASSERT_TRUE(Becomes([] { return GetVisibleWindows().size(); }, 1));
  AppLockerWindow* const window = FindOpen<AppLockerWindow>();
  ASSERT_TRUE(IsOnlyWindow(window));

  bool ran = false;
  Locker()->RunWhenUnlocked([&] { ran = true; });  // as a second start does
  window_->ShowMainWindow();
  ui::ShowLoginWindow();
  (new ui::MsgBox)->Show();
  act::Press(platform::kKeyEscape);  // there is no tray, so it only steps aside
  EXPECT_TRUE(IsOnlyWindow(window));
  EXPECT_EQ(platform::GetState(window->GetHandle()), platform::WindowState::kMinimized);
  EXPECT_FALSE(ran);

  Locker()->ShowUnlockWindow();
  act::Settle();
  act::Type("1234");
  EXPECT_TRUE(RunUntil([&] { return ran; }));
  EXPECT_TRUE(RunUntil([&] { return IsOnDesktop(); }));
}

TEST_F(AppLockerWindowTest, WhoeverComesNextFindsTheWindowAsNew) {
  ASSERT_TRUE(Locker()->EnableLock("1234"));
  AppLockerWindow* const window = LockAndWait();
  Click(window, "forget");  // by mistake
  act::Type("secret");
  act::Press(platform::kKeyEscape);
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "password_boxes"); }));
  // Escape put the window aside, and showing it again must not bring back the password typed
  // before.
  Locker()->ShowUnlockWindow();
  act::Settle();
  Click(window, "forget");
  EXPECT_EQ(TextOf(window, "password_edit"), "");
  act::Press(platform::kKeyReturn);
  act::Press(platform::kKeyEscape);
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "password_boxes"); }));
  EXPECT_TRUE(Locker()->IsLocked());

  Locker()->ShowUnlockWindow();
  act::Settle();
  act::Type("1234");
  ASSERT_TRUE(IsGone());
  EXPECT_FALSE(Locker()->IsLocked());
}

TEST_F(AppLockerWindowTest, APasswordThatTheUserLeftInAWindowOpensNothing) {
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto server = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    server->verifyMethod = 1;  // it has no password to compare, so the login window asks
    info->config.IMAPServerConfig = server;
  });
  // Collects each listener's name with + or - in the order of the calls, so one string shows who
  // was answered and how.
  std::string heard;
  const auto listen = [&heard](const std::string& who) {
    return [&heard, who](bool success, const std::string&) { heard += who + (success ? "+" : "-"); };
  };
  ui::ShowReloginWindow(listen("user"), kAddress, false);
  act::Settle();
  act::Type("secret");
  ASSERT_TRUE(Locker()->EnableLock("1234"));
  AppLockerWindow* const window = LockAndWait();
  Click(window, "forget");
  // The lock now needs the login for itself: the user's request ends as failed, and the password
  // typed for it is not carried over.
  Click(window, "btn_yes");
  EXPECT_EQ(heard, "user-");
  auto* const login = FindOpen<ui::LoginWindow>();
  ASSERT_TRUE(login);
  login->ShowWindow(true, platform::Show::kMinimized);
  Locker()->ShowUnlockWindow();
  EXPECT_EQ(platform::GetState(login->GetHandle()), platform::WindowState::kNormal);
  EXPECT_TRUE(IsOnlyWindow(login));
  EXPECT_EQ(TextOf(login, "password_edit"), "");
  EXPECT_FALSE(IsShown(login, "btn_forget_pass"));

  // A request made while the lock uses the login window ends as failed too, and closing that
  // window leads back to the lock.
  ui::ShowReloginWindow(listen("another"), kAddress, false);
  act::Close(login->GetHandle());
  EXPECT_EQ(heard, "user-another-");
  EXPECT_TRUE(IsOnlyWindow(window));
  EXPECT_TRUE(Locker()->IsLocked());
}

}  // namespace
}  // namespace test
