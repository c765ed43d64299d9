/*
 * Checks how the main window reacts to things that happen outside it: mail coming in, accounts
 * coming and going, expired logins, updates, the network and the clock. The tests set these off
 * through notification lists, engine calls or a mail server, then look at popups, tips, tabs and
 * the calls the mail page has recorded. The fixture's constructor sets the recording hook, so it
 * is in place before a test calls Open. Much of the work ends later on the loop, which is why many
 * checks wait with RunUntil or Settle first.
 */
#include "engine/accounts/account_life_span.h"
#include "engine/accounts/heard_logins.h"
#include "engine/care/import_eml_files.h"
#include "engine/care/mail_backup_manager.h"
#include "engine/listing/new_mail_notifier.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/time.h"
#include "protocol/base/certificate_fault.h"
#include "protocol/base/error_code.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/ui/support/written_mail.h"
#include "tests/ui/tray/tray_test_support.h"
#include "ui/login_window/entrance_window.h"
#include "ui/login_window/login_window.h"
#include "ui/main_window/main_window_notifications.h"
#include "ui/popups/attachment_notification_window.h"
#include "ui/popups/mail_notification_window.h"

namespace test {
namespace {

using notify::CloudNotification;

class NotificationsTest : public ShellTest {
 protected:
  NotificationsTest() { UseRecordingPages(); }
  // Removal ends later, so this waits until the cache has lost the account and then lets the
  // window react. A failed ASSERT leaves only this helper, and the calling test goes on.
  void Remove(int64_t account) {
    qx::AccountLifeSpan::DoRemove(account, true, [](bool) {});
    ASSERT_TRUE(RunUntil([&] { return !cache::GetAccount(account); }));
    act::Settle();
  }
  ui::WindowHooks& hooks_ = ui::GetWindowHooks();
};

// Takes one mail the whole way, from delivery on the server to the popup, the tray icon and the
// recorded page.
TEST_F(NotificationsTest, NewMailOfARealServerReachesPopupTrayAndList) {
  constexpr char kUser[] = "anna@example.org";
  Dovecot server;
  server.AddUser(kUser, "secret");
  Open();
  const int64_t account = client_.AddIMAPAccount(server, kUser, "secret");
  qx::SetNotifiedStamp(account, "INBOX", 1);
  client_.StartBackgroundWorks();
  // Hidden before the delivery, so the mail arrives while nobody can see the list.
  window_->ShowWindow(false);
  server.Deliver(kUser, "INBOX",
                 "From: Ben <ben@example.org>\r\nSubject: Lunch\r\nMessage-ID: <1@b>\r\n\r\nAt noon?\r\n");

  // Logging in and fetching are real here, hence the longer limit.
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MailNotificationWindow>() != nullptr; }, 30000));
  EXPECT_EQ(TextOf(FindOpen<ui::MailNotificationWindow>(), "subject"), "Lunch");
  EXPECT_EQ(ui::GetTrayIcon()->state(), ui::TrayIcon::kNewMail);
  // Other calls may stand in the list as well, so only the presence of this one is checked.
  EXPECT_TRUE(std::ranges::count(calls_, "mail listed INBOX"));
}

TEST_F(NotificationsTest, WhoseMailsStayAwayIsToldWhyUntilTheyCome) {
  const int64_t account = AddAccount("anna@example.org");
  Open();
  // Reports one result of reaching the server and returns whether the tip is up afterwards. The
  // steps below build on each other, as they all concern the same account.
  const auto reach = [&](mail::ErrorCode code, const std::string& text) {
    qx::HearReach(account, mail::MakeMailError("IMAP", code, text));
    return IsTipShown(ui::MainBottomTips::kMissingMails);
  };
  // Comes first, while no tip is up, to show that a lost connection alone does not raise one.
  EXPECT_FALSE(reach(mail::ErrorCode::Connection, "")) << "it may be back at once";
  EXPECT_TRUE(reach(mail::ErrorCode::Certificate, mail::kCertificateUnknown));
  EXPECT_EQ(TextOf(window_, "lab_missing_mails"),
            "anna@example.org 收不到邮件：服务器的证书不是由受信任的机构签发的，密码没有发出");
  SavePicture(handle(), "missing_mails");
  EXPECT_TRUE(reach(mail::ErrorCode::TLSNotAvailable, ""));
  // None stands for success and takes the tip away again.
  EXPECT_FALSE(reach(mail::ErrorCode::None, ""));
}

TEST_F(NotificationsTest, ThePopupCanBeSwitchedOff) {
  const int64_t account = AddAccount("anna@example.org");
  Open();
  window_->ShowWindow(false);
  // Dated a second ahead of now, so it is later than anything the test has done before.
  entity::MailMeta mail{.account_id = account, .account_kind = entity::kImap, .ReceivedDate = platform::NowMs() + 1000};
  mail.Unread = true;
  mail.Mailbox = cache::GetMailboxByType(account, 1).Id;
  // The order matters: a popup opened in the wanted round would still be found in the unwanted
  // one.
  for (const bool wanted : {false, true}) {
    config::SetAppBool("NewMailFloatWindow", wanted);
    // Each round needs a mail with an id of its own. The notifier gets a copy, so this step does
    // not change the mail of the round before.
    ++mail.LocalId;
    qx::NewMailNotifier::GetInstance()->OnMailsListed(cache::GetMailboxByType(account, 1),
                                                      {std::make_shared<entity::MailMeta>(mail)});
    act::Settle();
    EXPECT_EQ(FindOpen<ui::MailNotificationWindow>() != nullptr, wanted);
  }
}

TEST_F(NotificationsTest, MailFilesThatMissTheirFolderAreNamed) {
  const int64_t account = AddAccount("anna@example.org");
  Open();
  // The test writes neither file, so both imports fail and the box has to count two and list them
  // by name, without their folder.
  qx::ImportEmlFiles(cache::GetMailboxByType(account, entity::kInbox),
                     {profile_ / "Invoice.eml", profile_ / "Minutes.eml"});
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; }));
  EXPECT_EQ(TextOf(FindOpen<ui::MsgBox>(), "subject"), "2封邮件没有放入“收件箱”：\nInvoice.eml\nMinutes.eml");
  SavePicture(FindOpen<ui::MsgBox>()->GetHandle(), "mail_import_failed");
}

// Follows the number of accounts from two to none, to one and to none again. The last removal
// differs because a bound cloud account with a related address still gives the window something to
// show.
TEST_F(NotificationsTest, TheWindowGivesWayToTheLoginAndComesBackWithTheFirstAccount) {
  const int64_t second = AddAccount("ben@example.org"), third = AddAccount("carl@example.org");
  Open();
  window_->ShowContactsTab();
  // One account is left, so the window stays.
  Remove(second);
  EXPECT_TRUE(IsOnDesktop());
  // With the last account gone, the page is cleared and the login takes the window's place.
  Remove(third);
  EXPECT_TRUE(std::ranges::count(calls_, "mail clear"));
  EXPECT_FALSE(IsOnDesktop());
  ASSERT_TRUE(FindOpen<ui::LoginWindow>());
  Click(FindOpen<ui::LoginWindow>(), "bb_to_entrance");
  ASSERT_TRUE(FindOpen<ui::EntranceWindow>()) << "earlier data are loaded from there";
  Click(FindOpen<ui::EntranceWindow>(), "btn_add_account");

  const int64_t fourth = AddAccount("dora@example.org");
  // The contacts tab was open before the window went, yet it comes back with the mail tab.
  EXPECT_TRUE(IsOnDesktop() && window_->IsMailTabActive());

  cache::GetAppCloudCache()->SetBinding(1, {"id", "Dora"});
  cache::GetAppCloudCache()->SetRelateEmails({"dora@example.org"});
  Remove(fourth);
  EXPECT_TRUE(IsOnDesktop() && window_->IsCurrentTab(ui::kTabCloud));
  // Emptied before the observers are told, so that they find no related address left.
  cache::GetAppCloudCache()->SetRelateEmails({});  // he has removed it there, too
  CloudNotification::GetList()->Notify(&CloudNotification::Observer::OnCloudBindingsChanged);
  EXPECT_TRUE(FindOpen<ui::LoginWindow>() && !IsOnDesktop());
}

TEST_F(NotificationsTest, TheCloudAccountInvitesAndAsksOnceForANewLogin) {
  platform::WindowId login_owner = 0;
  // Stands in for the login window and keeps only its owner; 0 would mean it was never asked for.
  hooks_.show_cloud_login_window = [&](platform::WindowId owner, auto) { login_owner = owner; };
  AddAccount("anna@example.org");
  Open();
  window_->ShowContactsTab();
  EXPECT_TRUE(IsTipShown(ui::MainBottomTips::kSyncCloudContacts));
  CloudNotification::GetList()->Notify(&CloudNotification::Observer::OnCloudLoginChanged, true);
  EXPECT_FALSE(IsTipShown(ui::MainBottomTips::kSyncCloudContacts));

  // The token expires twice while the first box is still unanswered. One reply must then leave no
  // box open, which shows that the second notice did not add another.
  for (int times = 0; times < 2; ++times) {
    CloudNotification::GetList()->Notify(&CloudNotification::Observer::OnCloudTokenExpired);
    ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; }));
  }
  EXPECT_TRUE(Reply("STRID_CLOUD_MSGBOX_TOKEN_EXPIRED", "btn_yes"));
  EXPECT_FALSE(FindOpen<ui::MsgBox>());
  EXPECT_EQ(login_owner, handle());
  // The box must not leave its owner disabled once it has been answered.
  EXPECT_TRUE(platform::IsEnabled(handle()));
}

TEST_F(NotificationsTest, MailsThatMissedTheirTimeLeadToTheDrafts) {
  const int64_t account = AddAccount("anna@example.org");
  // Added before Open, so the draft is already overdue when the window starts.
  AddTimedDraft(account, 1000);
  Open();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; }));
  TakeWrittenMail();  // the draft opens again, which it cannot here
  ASSERT_TRUE(Reply("STRID_TIMED_MAIL_OUTTIME", "btn_yes"));
  // The final 0 is the mail id handed to SelectMailbox.
  EXPECT_TRUE(std::ranges::count(calls_, "mail select " + cache::GetMailboxByType(account, 2).Id + " 0"));
}

TEST_F(NotificationsTest, ASavedAttachmentIsShown) {
  Open();
  // The file is never written here; the notice alone brings up the window.
  notify::AttachmentNotification::GetList()->Notify(&notify::AttachmentNotification::Observer::OnAttachmentSaved, 0, 0,
                                                    0, profile_ / "plan.pdf");
  EXPECT_TRUE(FindOpen<ui::AttachmentNotificationWindow>());
}

TEST_F(NotificationsTest, AnUpdateIsOfferedAsFarAsItCanBeInstalled) {
  Open();
  ui::MainWindowNotifications* const notifications = window_->GetNotifications();
  // Has to come before the states, as this text is what the boxes show.
  notifications->OnProductInfo("news");
  // Writes kind and text together: "1news" is kind 1 with the text from above, "4" is kind 4 with
  // no text.
  hooks_.show_update_box = [&](int kind, const std::string& text) { calls_.push_back(std::to_string(kind) + text); };
  for (const bool may : {true, false}) {
    hooks_.can_install_updates = [may] { return may; };
    for (const int state : {7, 8, 12}) notifications->OnUpdaterStateChanged(state, false);
    notifications->OnUpdaterStateChanged(7, true);
  }
  hooks_.is_updating = [] { return true; };
  notifications->OnUpdaterStateChanged(7, false);
  // Nine state changes, four in each round and one while updating, lead to just four boxes.
  EXPECT_EQ(TakeCalls(), (Calls{"1news", "2news", "1news", "4"}));
}

TEST_F(NotificationsTest, WhatWaitedForTheNetworkOrTheNextDayGoesOn) {
  const int64_t account = AddAccount("anna@example.org");
  cache::ChangeAccount(account, [](entity::AccountInfo* info) { info->config.MailBackupType = 7; });
  Open();
  LoseNetwork();
  // Losing the network must not ask anything of the page.
  EXPECT_EQ(TakeCalls(), Calls{});
  const FakeServices services = FakeServices::Install();
  services.calendars->sync = [this](int64_t) { calls_.push_back("calendars"); };  // though none was ever found
  SetNetwork(true);
  // The order is part of the check: first the mail list, then the calendars, then the open mail.
  EXPECT_EQ(TakeCalls(), (Calls{"mail refresh", "calendars", "mail reload"}));

  services.calendars->other = [this](const std::string& what) { calls_.push_back(what); };
  hooks_.request_vip_status = [this] { calls_.push_back("membership"); };
  auto* const clock = notify::TimeChangedNotification::GetList();
  using Observer = notify::TimeChangedNotification::Observer;
  clock->Notify(&Observer::OnResumed);
  EXPECT_EQ(TakeCalls(), (Calls{"new alerts", "reminders"}));
  const auto* const backups = qx::MailBackupManager::GetInstance();
  // Pins down that the first resume started no backup, so the later one can only come from the
  // clock's jump.
  EXPECT_FALSE(backups->IsRunning(account));
  // 86,400,000 ms are 24 * 60 * 60 * 1000, one whole day.
  platform::SetClockForTests(platform::NowMs() + 86'400'000);
  clock->Notify(&Observer::OnResumed);
  EXPECT_TRUE(backups->IsRunning(account));
  clock->Notify(&Observer::OnResumed);
  // Holds two resumes, the one that started the backup and the one after it, so each pair appears
  // twice.
  EXPECT_EQ(TakeCalls(), (Calls{"new alerts", "reminders", "new alerts", "reminders"}));
  clock->Notify(&Observer::OnDateChanged);
  // A new date does what a resume does and also asks for the membership.
  EXPECT_EQ(TakeCalls(), (Calls{"new alerts", "reminders", "membership"}));
}

}  // namespace
}  // namespace test
