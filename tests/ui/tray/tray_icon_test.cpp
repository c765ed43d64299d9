/*
 * Follows the state of the tray icon while mail, network, lock and proxy change, and checks what
 * the main window does when there is no tray. Several conditions can hold at once: offline and
 * locked cover new mail or normal, and the covered state comes back when they end. The tests cause
 * each change through the helpers of ShellTest and read the result through State.
 */
#include "engine/lock/app_locker.h"
#include "model/notify/delegates.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "tests/support/becomes.h"
#include "tests/ui/tray/tray_test_support.h"
#include "ui/toast/message_notification_window.h"

namespace test {
namespace {

using ui::TrayIcon;

class TrayIconTest : public ShellTest {
 protected:
  TrayIconTest() {
    // The account has to exist before Open, so that the window starts with one.
    AddAccount("anna@example.org");
    Open();
  }
  static void TellNewMail() {
    // Mailbox and list are both empty: the notification alone has to change the icon.
    notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnNewMails, entity::Mailbox(),
                                                entity::MailMetas());
  }
  static TrayIcon::State State() { return ui::GetTrayIcon()->state(); }
};

TEST_F(TrayIconTest, ShowsNewMailUntilTheUserComesToTheWindow) {
  // New mail leaves the icon normal only while the user is at the window, so the test first waits
  // until it is active.
  ASSERT_TRUE(RunUntil([&] { return platform::GetActiveWindow() == window_->GetHandle(); }));
  TellNewMail();
  EXPECT_EQ(State(), TrayIcon::kNormal);
  window_->ShowWindow(false);
  act::Settle();
  TellNewMail();
  EXPECT_EQ(State(), TrayIcon::kNewMail);
  window_->ShowMainWindow();
  EXPECT_TRUE(Becomes([] { return State(); }, TrayIcon::kNormal));
}

TEST_F(TrayIconTest, OfflineHidesTheOtherStatesAndGivesThemBack) {
  LoseNetwork();
  EXPECT_EQ(State(), TrayIcon::kOffline);
  EXPECT_FALSE(FindOpen<ui::MessageNotificationWindow>()) << "the open window says it itself";
  EXPECT_TRUE(IsTipShown(ui::MainBottomTips::kNetError));
  Lock();
  // The network returns during the lock, so the icon goes from offline to locked and not to
  // normal.
  SetNetwork(true);
  EXPECT_EQ(State(), TrayIcon::kLocked);
  ui::GetTrayIcon()->SetState(TrayIcon::kNormal);  // as a click does
  EXPECT_EQ(State(), TrayIcon::kLocked);
  Unlock();
  EXPECT_EQ(State(), TrayIcon::kNormal);
  EXPECT_FALSE(IsTipShown(ui::MainBottomTips::kNetError));

  act::Settle();
  window_->ShowWindow(false);
  LoseNetwork();
  EXPECT_TRUE(FindOpen<ui::MessageNotificationWindow>());
  // The mail comes while the icon is offline. The state stays kOffline, but the mail is remembered
  // and shows once the network is back.
  TellNewMail();
  EXPECT_EQ(State(), TrayIcon::kOffline);
  SetNetwork(true);
  EXPECT_EQ(State(), TrayIcon::kNewMail);
}

TEST_F(TrayIconTest, ABrokenProxyShowsUntilTheUserGivesItUp) {
  proxy::CustomProxyManager* const proxies = proxy::CustomProxyManager::GetInstance();
  proxies->SetProxyConfig(
      std::make_shared<proxy::CustomProxy>(proxy::CustomProxy{proxy::CustomProxy::kHttp, "127.0.0.1", 1}), true);
  // Losing and regaining the network brings on a new check. The network is there, but the proxy
  // does not answer, so the icon stays offline.
  LoseNetwork();
  SetNetwork(true);
  ASSERT_TRUE(RunUntil([&] { return IsTipShown(ui::MainBottomTips::kProxyError); }));
  EXPECT_EQ(State(), TrayIcon::kOffline);

  proxies->ApplyProxy(proxy::CustomProxy::kNone);
  // The tray has a check of its own, which may end first and give the icon back before the change is told.
  EXPECT_TRUE(RunUntil([&] { return !IsTipShown(ui::MainBottomTips::kProxyError); }));
  EXPECT_EQ(State(), TrayIcon::kNormal);
}

TEST_F(TrayIconTest, WithoutATrayTheClientStaysInReach) {
  ASSERT_FALSE(ui::GetTrayIcon()->IsVisible());
  // With no visible icon to bring it back, a closed window is minimized and not hidden.
  act::Close(window_->GetHandle());
  EXPECT_TRUE(IsOnDesktop());
  EXPECT_EQ(platform::GetState(window_->GetHandle()), platform::WindowState::kMinimized);

  Lock();
  int asked = 0;
  // Counts the requests for the unlock window. The counter starts before the second lock, so only
  // requests from then on count.
  qx::AppLocker::GetInstance()->SetDesktop({.show_unlock_window = [&] { ++asked; }});
  Unlock();
  qx::AppLocker::GetInstance()->Lock();
  EXPECT_TRUE(RunUntil([&] { return asked > 0; }));
  EXPECT_FALSE(IsOnDesktop());
}

}  // namespace
}  // namespace test
