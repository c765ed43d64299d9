/*
 * Checks the tips of the main window: which show on which page, when they go, and what the tip of
 * the mail import offers. The fixture adds an account before it opens the window, then drives the
 * tips in two ways, by calls on the tips themselves and by import events sent through the shared
 * notification object. Results are mostly read from the controls of the window. Two tests go on to
 * what follows a failure: one signs in to local mail servers with a corrected password, the other
 * reads back what skipping an account has stored.
 */
#include "entity/migration_context.h"
#include "model/notify/notification_center.h"
#include "platform/sockets/trust.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "tests/ui/login_window/server_setting_support.h"
#include "tests/ui/tray/tray_test_support.h"
#include "ui/application/migrate_msg_box.h"
#include "ui/login_window/server_setting_window.h"

namespace test {
namespace {

using Tips = ui::MainBottomTips;

class BottomTipsTest : public ShellTest {
 protected:
  BottomTipsTest() : account_(AddAccount("anna@example.org")) {
    Open();
    tips_ = window_->GetBottomTips();
  }
  // Those of `names` that can be seen.
  std::string Shown(std::initializer_list<const char*> names) {
    std::string shown;
    // The names come back in the order asked, with a blank after each, so expected strings end in
    // a blank and an empty one means that none is seen.
    for (const char* name : names) shown += IsShown(window_, name) ? std::string(name) + " " : "";
    return shown;
  }
  std::string Offers() { return Shown({"btn_relaunch", "btn_reverify", "btn_ignore_account"}); }
  void Fail(int code, const std::string& details) {
    migration_->InvokeMigrateFinished(std::make_shared<shared::Error>(shared::Error::kMigration, code, "", details));
    // The user leaves the box that says it, too, for later.
    if (auto* const box = FindOpen<ui::MigrateMsgBox>()) box->Destroy();
  }
  // The address holds printf conversions on purpose: it has to reach the label as it stands, not
  // as a format.
  std::string Details() const { return R"({"account_id":)" + std::to_string(account_) + R"(,"email":"%s%n@b.org"})"; }

  const int64_t account_;
  Tips* tips_ = nullptr;
  notify::MigrateNotification* const migration_ = notify::MigrateNotification::GetList();
};

TEST_F(BottomTipsTest, EachShowsOnItsPagesAndTakesRoomOnlyThen) {
  const ui::Control* content = window_->FindControl("main_content");
  // Measured before a tip is asked for, as the height that the content has to return to where none
  // shows, such as on the cloud page.
  const int whole = content->GetHeight();
  for (const auto kind : {Tips::kSyncCloudContacts, Tips::kMailboxRemind, Tips::kProxyError, Tips::kNetError}) {
    tips_->Show(kind, true, true);
  }
  const std::pair<Tips::Page, std::string> cases[] = {
      {Tips::kContactsPage, "sync_cloud_contact_tips box_net_error_tips "},
      {Tips::kCloudPage, ""},
      {Tips::kCalendarPage, "box_net_error_tips "},
      {Tips::kMailPage, "box_mailbox_remind_tips box_net_error_tips "},
  };
  for (const auto& [page, shown] : cases) {
    tips_->SetPage(page);
    act::Settle();
    EXPECT_EQ(Shown({"sync_cloud_contact_tips", "box_mailbox_remind_tips", "box_net_error_tips"}), shown);
    EXPECT_EQ(content->GetHeight() == whole, shown.empty());
  }
  tips_->ShowDefaultClient(true, true, true);
  migration_->InvokeMigrateProgress(2, "anna@example.org", 0.6);
  SavePicture(window_->GetHandle(), "bottom_tips_mail");
  window_->ShowContactsTab();
  tips_->ShowDefaultClient(false, true, true);
  Fail(1, R"({"account_id":1,"email":"anna@example.org"})");
  SavePicture(window_->GetHandle(), "bottom_tips_contacts");
}

TEST_F(BottomTipsTest, AConfirmationGoesByItselfButTakesNoLaterQuestionWithIt) {
  migration_->InvokeMigrateProgress(6, "", 0);
  tips_->ShowDefaultClient(false, true, true);
  EXPECT_EQ(Shown({"box_default_client_choice", "box_default_client_success"}), "box_default_client_success ");
  EXPECT_TRUE(RunUntil([&] { return !tips_->IsVisible(); }));

  tips_->ShowDefaultClient(false, true, true);
  tips_->ShowDefaultClient(true, true, true);
  tips_->Show(Tips::kNetError, true, false);
  EXPECT_FALSE(IsTipShown(Tips::kNetError));
  // The network tip, asked for with false at the end, comes with a delay. Waiting for it lets time
  // pass after the confirmation, before the question that replaced it is looked at.
  EXPECT_TRUE(RunUntil([&] { return IsTipShown(Tips::kNetError); }));
  EXPECT_EQ(Shown({"box_default_client_choice", "box_default_client_success"}), "box_default_client_choice ");
}

TEST_F(BottomTipsTest, TheImportFillsItsBarByTheWeightOfItsStages) {
  // Stages 7 and -1 leave the bar at 80%, and a fraction of 9 in stage 5 stops at 100%.
  const std::tuple<int, double, std::string> steps[] = {
      {0, 1, "5%"}, {2, 0.2, "20%"}, {2, 0.8, "80%"}, {7, 1, "80%"}, {-1, 1, "80%"}, {5, 0, "95%"}, {5, 9, "100%"},
  };
  for (const auto& [stage, fraction, percent] : steps) {
    migration_->InvokeMigrateProgress(stage, "anna@example.org", fraction);
    EXPECT_EQ(TextOf(window_, "lab_progress_num"), percent) << stage;
    // These are compared as strings, where "100%" sorts before "95%", so it has to be left out by
    // name. The address is thus expected in the steps before stage 5.
    EXPECT_EQ(TextOf(window_, "lab_migration_info").contains("anna@example.org"), percent < "95%" && percent != "100%");
  }
  migration_->InvokeMigrateProgress(6, "", 0);
  EXPECT_EQ(Shown({"box_migration_progress", "box_migration_error", "box_migration_success"}),
            "box_migration_success ");
  // After the success a new import may start again from 5%, though the bar had reached 100%.
  migration_->InvokeMigrateProgress(0, "", 1);  // the user brings another folder
  EXPECT_EQ(TextOf(window_, "lab_progress_num"), "5%");
}

TEST_F(BottomTipsTest, AFailedImportOffersWhatHelps) {
  Fail(0, "");
  EXPECT_FALSE(IsTipShown(Tips::kMigration));
  // Code 3 offers to verify again when its details name an account; with "{}" it falls back to a
  // relaunch.
  const std::tuple<int, std::string, std::string> cases[] = {
      {2, "", "btn_relaunch "},
      {1, Details(), "btn_relaunch btn_ignore_account "},
      {3, "{}", "btn_relaunch btn_ignore_account "},
      {3, Details(), "btn_reverify btn_ignore_account "},
  };
  for (const auto& [code, details, offers] : cases) {
    Fail(code, details);
    EXPECT_EQ(Offers(), offers) << code;
  }
  EXPECT_TRUE(TextOf(window_, "lab_error_detail").starts_with("%s%n@b.org"));
  platform::SetExtraCaFile(CertificateAuthority::Get().file());
  Dovecot server;
  server.AddUser("anna@example.org", "secret");
  const SmtpServer sending(server);
  Click(window_, "btn_reverify");
  ASSERT_TRUE(FindOpen<ui::ServerSettingWindow>());
  auto* const settings = FindOpen<ui::ServerSettingWindow>();
  TypeServers(settings, server, sending, "anna@example.org", "wrong");
  Click(settings, "btn_verify_and_save");
  // Both servers refuse the one password.
  ASSERT_TRUE(RunUntil([&] { return settings->FindControl("lab_error")->IsVisible(); }, 30000));
  EXPECT_EQ(settings->GetFocusControl()->GetName(), "rch_receive_server_password");
  TypeServers(settings, server, sending, "anna@example.org", "secret");
  Click(settings, "btn_verify_and_save");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::ServerSettingWindow>(); }, 30000));
  EXPECT_EQ(cache::GetAccounts().front()->config.MailBackupType, 0);  // a refusal changes nothing else
  // With the account dealt with, a no to the question leaves the relaunch as the one offer of the
  // three.
  EXPECT_TRUE(Reply("STRID_MIGRATE_AUTH_ERROR_NEXT", "btn_no"));
  EXPECT_EQ(Offers(), "btn_relaunch ");
}

TEST_F(BottomTipsTest, OfASkippedAccountWhatLiesHereStillComes) {
  // Fetches the provider anew at each use, which happens inside OnDb both times.
  const auto provider = [this] { return storage::GetAccountStorage(account_)->config_provider(); };
  ASSERT_TRUE(client_.OnDb(
      [&] { return provider()->SetMigrationContext(std::make_shared<entity::AccountMigrationContext>()); }));
  Fail(1, Details());
  Click(window_, "btn_ignore_account");
  EXPECT_TRUE(Reply("STRID_MIGRATE_IGNORE_ERROR_ACOUNT_NEXT", "btn_no"));
  EXPECT_EQ(Offers(), "btn_relaunch ");
  std::shared_ptr<const entity::AccountMigrationContext> stored;
  ASSERT_TRUE(client_.OnDb([&] { return provider()->GetMigrationContext(&stored); }));
  // Skipping does not end the account's import: its stored state moves on to the taking of mails.
  EXPECT_EQ(stored->currentMigrationType, migration::kTakingMails);
}

}  // namespace
}  // namespace test
