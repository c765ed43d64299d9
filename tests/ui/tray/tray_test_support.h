/*
 * Sets up the main window with a tray icon object and gives the tray tests their common steps. A
 * test adds its accounts first if it wants them there from the start, then calls Open, and works
 * through window_ from then on. Reply answers message boxes one at a time and so fixes the order
 * in which questions must come.
 */
#pragma once

#include <string>

#include "engine/sending/schedule_mail_checker.h"
#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "tests/ui/network/network_test_support.h"
#include "ui/framework/global_resources.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tray/tray_icon.h"

namespace test {

// The main window on a desktop with a network and without a tray.
class ShellTest : public MainWindowTest {
 protected:
  ShellTest() {
    SetNetwork(true);
    config::SetAppBool("PlayAudio", false);
  }
  // Runs before the destructor of MainWindowTest, so the icon is taken down while the base fixture
  // still stands.
  ~ShellTest() override { ui::GetTrayIcon()->Uninit(); }

  void Open() {
    MainWindowTest::Open();
    // Comes after the main window has been opened.
    ui::InitTrayIcon();
  }
  bool IsOnDesktop() const { return platform::IsVisible(window_->GetHandle()); }
  bool IsTipShown(ui::MainBottomTips::Kind kind) const { return window_->GetBottomTips()->IsTipShown(kind); }

  // As a start finds it in the store.
  void AddTimedDraft(int64_t account, int64_t time_ms) {
    const entity::AccountKey key{account, cache::GetAccountMeta(account)->type};
    const auto draft = std::make_shared<entity::MailMeta>();
    draft->account_id = account;
    draft->account_kind = key.kind;
    draft->Mailbox = storage::GetLocalDraftMailboxId(key);
    // When this fails, only the helper returns; the calling test goes on with a recorded failure.
    // Within the job, && keeps the time from being set for a mail that was not stored.
    ASSERT_TRUE(client_.OnDb([&] {
      const storage::AccountStorage* storage = storage::GetAccountStorage(account);
      return storage->mailmeta_provider()->InsertMailMetas({draft}) &&
             storage->schedule_mail_provider()->Set(draft->LocalId, time_ms);
    }));
    // Stopping and adding the account makes the checker take it up afresh, now that the draft is
    // in the store.
    qx::ScheduleMailChecker::GetInstance()->Stop(account);
    qx::ScheduleMailChecker::GetInstance()->AddAccount(key);
    client_.OnDb([] { return true; });
    act::Settle();
  }

  // Waits for a message box with this text, and presses one of its buttons.
  static testing::AssertionResult Reply(const std::string& text_id, const std::string& button) {
    if (!RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; })) return testing::AssertionFailure() << "no box";
    ui::MsgBox* box = FindOpen<ui::MsgBox>();
    const std::string text = TextOf(box, "subject");
    // A box with another text is not pressed, and the failure names what it said.
    if (text != ui::GetStringById(text_id)) return testing::AssertionFailure() << "the box says " << text;
    Click(box, button);
    return testing::AssertionSuccess();
  }
};

}  // namespace test
