/*
 * Opens the tray menu in each state of account and lock, and then tries to quit while something
 * could still be lost. TrayMenuTest reads the visible items as one string. QuitTest starts Quit,
 * answers the message boxes through Reply and checks with Ends or GoesOn whether the main window
 * survives. Draft stands for an open compose window whose saving finishes only when the test calls
 * Answer, which lets a test act while a quit is under way.
 */
#include "engine/lock/app_locker.h"
#include "engine/sending/mail_send_service.h"
#include "model/settings/services.h"
#include "platform/base/time.h"
#include "tests/engine/offline_account.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/ui/tray/tray_test_support.h"
#include "ui/base/unsaved_mails.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_template/mail_template_window.h"
#include "ui/menu/menu_ex.h"
#include "ui/tray/main_tray_menu.h"

namespace test {
namespace {

using ui::MainTrayMenu;

// A mail that is being written. The test says when it is saved, and whether.
class Draft final : public ui::WindowEx, public ui::ComposeWindow {
 public:
  static Draft* Open() {
    auto* draft = new Draft;
    draft->Create({.rect = {0, 0, 300, 200}});
    draft->ShowWindow();
    return draft;
  }
  void Answer(bool saved) {
    // The callback moves to a local variable first, because Destroy can take the Draft and its
    // members away. Nothing after Destroy touches the object. Clearing saving also lets the
    // callback ask for another save.
    const auto done = std::exchange(saving, nullptr);
    // A saved draft is gone before the callback runs, so whoever looks for open drafts then no
    // longer finds it. One that failed stays open.
    if (saved) Destroy();
    done(saved);
    act::Settle();
  }

  bool HasUnsavedChanges() const override { return changed; }
  bool NeedsHugeAttachmentsAgain() const override { return huge; }
  // Only keeps the callback, so the quit hangs until Answer calls it.
  void SaveDraftAndClose(std::function<void(bool saved)> done) override { saving = std::move(done); }
  void CloseWithoutSaving() override { Destroy(); }
  std::string GetWindowClassName() const override { return "MailWriteWindow"; }
  std::string GetSkinFolder() const override { return "shadow"; }
  std::string GetSkinFile() const override { return "shadow.xml"; }

  // A new Draft counts as unsaved unless a test says otherwise.
  bool changed = true, huge = false;
  std::function<void(bool saved)> saving;
};

class TrayMenuTest : public ShellTest {
 protected:
  // As a right click on the icon does. Answers the items that show.
  std::string OpenMenu(const std::string& picture) {
    const qx::AppLocker* locker = qx::AppLocker::GetInstance();
    // Both facts are needed: the lock item shows only when a lock is set up and open, the unlock
    // item only when it is closed.
    menu_ = MainTrayMenu::Show(locker->IsEnabled(), locker->IsLocked());
    act::Settle();
    std::string shown;
    // Names are joined in this fixed order, each with a space after it, so a menu with one item
    // gives "quit " and not "quit".
    for (const std::string name : {"show_main_window", "fetch_new_mail", "lock", "setting", "unlock", "quit"}) {
      shown += IsShown(menu_, name) ? name + " " : "";
    }
    SavePicture(menu_->GetHandle(), picture);
    return shown;
  }
  ui::Window* menu_ = nullptr;
};

TEST_F(TrayMenuTest, OffersWhatAccountsAndLockAllow) {
  // Comes before Open, so that the pages of the new window are the recording ones.
  UseRecordingPages();
  Open();
  EXPECT_EQ(OpenMenu("tray_menu_no_account"), "quit ");
  act::Press(platform::kKeyEscape);

  AddAccount("anna@example.org");
  EXPECT_EQ(OpenMenu("tray_menu_no_lock"), "show_main_window fetch_new_mail setting quit ");
  // Empties the record, so that the next TakeCalls holds only what the click caused.
  TakeCalls();
  Click(menu_, "fetch_new_mail");
  EXPECT_EQ(TakeCalls(), Calls{"mail fetch all"});

  // Leaves a lock that is set up but open, which is what adds the lock item.
  Lock();
  Unlock();
  EXPECT_EQ(OpenMenu("tray_menu"), "show_main_window fetch_new_mail lock setting quit ");
  Click(menu_, "lock");
  EXPECT_EQ(OpenMenu("tray_menu_locked"), "unlock quit ");
  act::Press(platform::kKeyEscape);
  const auto of_panel = MainTrayMenu::GetItemsForPanel();
  ASSERT_EQ(of_panel.size(), 2u);
  // The texts of the two items, unlock and quit, are compared as one string.
  EXPECT_EQ(of_panel[0].text + of_panel[1].text, "解锁退出");
  TakeCalls();
  // A click can arrive after the client was locked, from a menu opened earlier. It must neither
  // show a window nor reach a page.
  for (const char* late : {"show_main_window", "fetch_new_mail", "setting"}) MainTrayMenu::OnMenuItemClick(late);
  EXPECT_TRUE(GetVisibleWindows().empty());
  EXPECT_EQ(TakeCalls(), Calls{});

  Unlock();
  // The window is hidden first, so the settings item has to bring it back as well as change the
  // tab.
  window_->ShowWindow(false);
  OpenMenu("tray_menu");
  Click(menu_, "setting");
  EXPECT_TRUE(RunUntil([&] { return IsOnDesktop() && window_->IsCurrentTab(ui::kTabSettings); }));
}

class QuitTest : public ShellTest {
 protected:
  // The account is added in the initializer list, and so before Open runs in the body.
  QuitTest() : account_(AddAccount("anna@example.org")) { Open(); }
  static bool Ends() {
    // The result of the wait is not used; the window is looked up once more for the answer.
    RunUntil([] { return !ui::GetMainWindow(); });
    return !ui::GetMainWindow();
  }
  // For longer than the client waits before it ends.
  static bool GoesOn() {
    RunUntil([] { return !ui::GetMainWindow(); }, 400);
    // A box that is still open counts as a failure too, so this also proves that no further
    // question has come.
    return ui::GetMainWindow() && !FindOpen<ui::MsgBox>();
  }
  const int64_t account_;
};

TEST_F(QuitTest, AsksNothingWhenNothingIsLost) {
  Draft::Open()->changed = false;
  // The lock alone does not hold up a quit when no draft has changes.
  Lock();
  MainTrayMenu::Quit();
  EXPECT_TRUE(Ends());
}

TEST_F(QuitTest, WaitsForAMailThatIsBeingSent) {
  std::atomic<bool> takes = false;
  // Speaks just enough SMTP: 354 to DATA, 250 to other commands. After the closing dot it holds
  // back its answer until takes is set, so the mail stays on its way as long as the test wants.
  // The flag is atomic because the server waits on it beside the test, and it is declared before
  // the server so that it outlives it.
  test::Server slow([&](test::Peer& peer) {
    peer.Write("220 slow\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      peer.Write(line == "DATA" ? "354 go on\r\n" : "250 well\r\n");
      if (line != "DATA") continue;
      while (peer.ReadLine() != ".") continue;
      while (!takes) usleep(1000);
      peer.Write("250 taken\r\n");
    }
  });
  // Sends the account's mail to the server above, without encryption.
  cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
    auto config = std::make_shared<entity::SMTPServerConfig>();
    config->host = "127.0.0.1";
    config->port = slow.port();
    config->sslType = entity::ConnectionSecurity::Clear;
    info->config.SMTPServerConfig = config;
  });
  // Sending starts in the callback, once the mail is stored. Quit below runs before that and still
  // has to notice the mail.
  qx::SaveMailToOutbox(MakeIMAPMail(account_, "last words"), {},
                       [](const entity::MailPtr& stored) { qx::SendMail(stored, {}, {}, {}); });
  MainTrayMenu::Quit();  // before it is stored
  ASSERT_TRUE(Reply("STRID_TRAY_MAIL_ON_ITS_WAY", "btn_cancel"));
  EXPECT_TRUE(GoesOn());
  MainTrayMenu::Quit();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>() != nullptr; }));
  SavePicture(FindOpen<ui::MsgBox>()->GetHandle(), "tray_quit_sending");
  ASSERT_TRUE(Reply("STRID_TRAY_MAIL_ON_ITS_WAY", "btn_yes"));
  // Having agreed to wait, the client stays until the server takes the mail, and then ends without
  // another question.
  EXPECT_TRUE(GoesOn());
  takes = true;
  EXPECT_TRUE(Ends());
}

TEST_F(QuitTest, GoesOnOnlyWhenEveryDraftIsSaved) {
  Draft *first = Draft::Open(), *second = Draft::Open();
  MainTrayMenu::Quit();
  // The second call must not bring a second box: after one reply GoesOn finds none open.
  MainTrayMenu::Quit();
  ASSERT_TRUE(Reply("STRID_TRAY_QUERY_SAVE_DRAFT", "btn_cancel"));
  EXPECT_TRUE(GoesOn());

  MainTrayMenu::Quit();
  ASSERT_TRUE(Reply("STRID_TRAY_QUERY_SAVE_DRAFT", "btn_yes"));
  // One draft is saved and the other still pending, so the client may not end yet.
  first->Answer(true);
  EXPECT_TRUE(GoesOn());
  // One failed save calls off the whole quit. The second draft stays open and is used again below.
  second->Answer(false);
  ASSERT_TRUE(GoesOn());

  // A draft that needs its huge attachments again changes the wording of the question.
  second->huge = true;
  MainTrayMenu::Quit();
  ASSERT_TRUE(Reply("STRID_HUGE_ATTACHMENT_NEED_RE_ADD_SAVE_DRAFT", "btn_yes"));
  // Opened after the question was answered, so that answer does not cover it. When the second
  // draft is saved, the client has to ask again.
  Draft::Open();  // begun meanwhile
  second->Answer(true);
  ASSERT_TRUE(Reply("STRID_TRAY_QUERY_SAVE_DRAFT", "btn_yes"));
  // The first two drafts were destroyed when they were saved, so this finds the new one.
  FindOpen<Draft>()->Answer(true);
  EXPECT_TRUE(Ends());
}

TEST_F(QuitTest, EachQuestionCanStopIt) {
  test::FakeServices::Install().import->running = true;
  // Due 3,600,000 ms from now, one hour, so it does not fall due during the test.
  AddTimedDraft(account_, platform::NowMs() + 3'600'000);
  Draft::Open();
  constexpr char kImport[] = "STRID_MIGRATE_CONTENT_OF_INTERRUPT",
                 kTimed[] = "STRID_MAIL_WRITE_HAS_TIMED_MAIL_IN_DRAFT";

  // Three rounds go one question further each time. With the import, btn_yes stops the quit, while
  // btn_close and btn_no lead on. With the timed mail, btn_close stops it and btn_yes leads on.
  // Only the third round gets as far as the draft.
  MainTrayMenu::Quit();
  ASSERT_TRUE(Reply(kImport, "btn_yes"));
  EXPECT_TRUE(GoesOn());
  MainTrayMenu::Quit();
  ASSERT_TRUE(Reply(kImport, "btn_close"));
  ASSERT_TRUE(Reply(kTimed, "btn_close"));
  EXPECT_TRUE(GoesOn());
  MainTrayMenu::Quit();
  ASSERT_TRUE(Reply(kImport, "btn_no"));
  ASSERT_TRUE(Reply(kTimed, "btn_yes"));
  ASSERT_TRUE(Reply("STRID_TRAY_QUERY_SAVE_DRAFT", "btn_no"));
  EXPECT_TRUE(Ends());
}

TEST_F(QuitTest, AnOpenTemplateHasItsSay) {
  ui::MailTemplateController::CreateTemplate("Minutes", "<p>Hello");
  ui::MailTemplateWindow* const window = ui::ShowMailTemplateWindow();
  // The changed subject is what the template window has to ask about.
  window->FindControl<ui::RichEdit>("rch_edt_sbj")->SetText("Of today");
  MainTrayMenu::Quit();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  Click(FindOpen<ui::MsgBox>(), "btn_cancel");
  EXPECT_TRUE(GoesOn());
  MainTrayMenu::Quit();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  Click(FindOpen<ui::MsgBox>(), "btn_no");
  EXPECT_TRUE(Ends());
}

TEST_F(QuitTest, ALockedClientKeepsItsDraftsUntilItHasItsCode) {
  Draft::Open();
  Lock();
  MainTrayMenu::Quit();
  // Neither ends nor asks: a question would show a window on a locked desktop. It comes after
  // Unlock.
  EXPECT_TRUE(GoesOn());
  EXPECT_TRUE(GetVisibleWindows().empty());
  Unlock();
  EXPECT_TRUE(Reply("STRID_TRAY_QUERY_SAVE_DRAFT", "btn_cancel"));
}

}  // namespace
}  // namespace test
