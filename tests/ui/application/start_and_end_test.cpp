/*
 * Follows the program from its first window to its last: which window a start shows, how an import
 * and damaged data are reported, where links and files of a further start go, and how drafts are
 * saved before the session ends or the program starts again. No import runs in the start tests:
 * the fixture keeps the request, and the tests call its events in the order they want to examine.
 * The tests of the end use compose windows that stay in the middle of saving until EndSaving gives
 * the result, which lets a test decide who finishes when.
 */
#include <gmock/gmock.h>

#include "engine/application/startup_state.h"
#include "engine/pages/web_ui_data_loader.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/command_line.h"
#include "platform/system/session.h"
#include "tests/support/becomes.h"
#include "tests/ui/main_window/main_window_test_support.h"
#include "tests/ui/support/written_mail.h"
#include "ui/application/migrate_msg_box.h"
#include "ui/application/startup_report.h"
#include "ui/application/startup_window.h"
#include "ui/base/html_loader.h"
#include "ui/base/quit.h"
#include "ui/base/resume_point.h"
#include "ui/base/window_size_config.h"
#include "ui/login_window/entrance_window.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/login_window.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The hook stores the latest request in place of starting it, so migration_ tells whether an
// import was asked for, and its events let a test play the import's part. A later request replaces
// the earlier one.
class StartTest : public MainWindowTest {
 protected:
  StartTest() {
    hooks_.start_migration = [this](ui::MigrationRequest request) { migration_ = std::move(request); };
  }
  // Existence is not enough: several tests have a main window that is there but hidden.
  static bool MainWindowShows() { return ui::GetMainWindow() && platform::IsVisible(ui::GetMainWindow()->GetHandle()); }

  ui::WindowHooks& hooks_ = ui::GetWindowHooks();
  qx::StartupState* const state_ = qx::StartupState::GetInstance();
  std::optional<ui::MigrationRequest> migration_;
};

// On a first run the entrance comes first, and the user can go from there to the login and back.
// On a later run without accounts the login comes at once. Neither way may ask for an import or
// show an empty main window.
TEST_F(StartTest, WithoutAccountsTheFirstWindowIsTheBestThatExists) {
  state_->first_run = true;
  ui::RunStartupMigrationIfNeed();
  ASSERT_TRUE(FindOpen<ui::EntranceWindow>());
  SaveScreen("entrance");
  Click(FindOpen<ui::EntranceWindow>(), "btn_add_account");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::EntranceWindow>(); }));
  ASSERT_TRUE(FindOpen<ui::LoginWindow>());
  SaveScreen("login_from_entrance");
  Click(FindOpen<ui::LoginWindow>(), "bb_to_entrance");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>(); }));
  ASSERT_TRUE(FindOpen<ui::EntranceWindow>());
  FindOpen<ui::EntranceWindow>()->Destroy();

  state_->first_run = false;
  ui::RunStartupMigrationIfNeed();
  EXPECT_TRUE(FindOpen<ui::LoginWindow>());
  EXPECT_FALSE(MainWindowShows());
  EXPECT_FALSE(migration_);
}

TEST_F(StartTest, ANewImportShowsNothingUntilItIsDoneAndAnInterruptedOneDoes) {
  AddAccount("anna@example.org");
  ui::ImportFromLoadWindow("/old/data");
  ASSERT_TRUE(migration_);
  EXPECT_FALSE(MainWindowShows());
  migration_->events.accounts_imported({{"anna@example.org", migration::AccountOutcome::kImported}});
  EXPECT_TRUE(MainWindowShows());

  ui::GetMainWindow()->Destroy();
  state_->migration_pending = true;
  ui::RunStartupMigrationIfNeed();
  EXPECT_TRUE(MainWindowShows());
  // The request of the first half is still stored, with the path "/old/data". The path becomes
  // empty only when the start has asked for the interrupted import to go on, so this waits for
  // that second request.
  EXPECT_TRUE(RunUntil([&] { return migration_->path.empty(); }));
}

TEST_F(StartTest, WhatAnImportCouldNotBringIsToldBesideTheServerThatItWaitsFor) {
  AddAccount("anna@example.org");
  Open();
  ui::ShowMigrateReport({}, {{.kind = migration::Loss::kMail, .name = "a"}}, 1);
  // The same error arrives twice, as from an import that tries again. Together with the report
  // that makes two boxes, not three: the repetition must not add one, and the error must not push
  // the report away.
  for (int attempt = 0; attempt < 2; ++attempt) {
    ui::ShowMigrateError(handle(), std::make_shared<shared::Error>(shared::Error::kMigration,
                                                                   migration::MigrationContext::kNoNetwork, "", ""));
  }
  const auto count_boxes = [] {
    return std::ranges::count_if(ui::WindowsManager::GetInstance()->GetWindows(),
                                 [](ui::WindowEx* window) { return dynamic_cast<ui::MigrateMsgBox*>(window); });
  };
  EXPECT_TRUE(Becomes(count_boxes, 2));
}

TEST_F(StartTest, AnImportTellsHowManyOldMailsHaveComeIntoAnAccountThatWasHere) {
  const int64_t account = AddAccount("anna@example.org");
  Open();
  // Plays one whole import into an account that exists already. The record with the number of
  // mails has to be in the account before the events come, as the report is made from it. The box
  // is closed and gone before the lambda returns, or the next call could find the old one.
  const auto import = [&](int mails, const std::set<migration::Loss>& losses) {
    auto record = std::make_shared<entity::AccountMigrationContext>();
    record->wasHere = true;
    record->mailsTaken = mails;
    cache::ChangeAccount(account, [&](entity::AccountInfo* info) { info->config.MigrationContext = record; });
    ui::ImportFromLoadWindow("/old/data");
    migration_->events.account_imported(account);
    migration_->events.finished(losses, losses.size());
    auto* const box = ui::WindowsManager::GetInstance()->FindWindow<ui::MigrateMsgBox>("MigrateReport");
    if (!box) return std::string("no report");
    SaveScreen("import_joined_" + std::to_string(mails));
    const std::string text = TextOf(box, "re_error");
    Click(box, "btn_yes");
    EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MigrateMsgBox>(); }));
    return text;
  };
  // Three forms of the report: a number of new mails, the sentence for none, and a loss. The loss
  // comes first, on a line that ends in its name, then an empty line, then the account.
  EXPECT_EQ(import(25, {}), "anna@example.org：新增了25封旧邮件");
  EXPECT_EQ(import(0, {}), "anna@example.org：旧邮件这里都有了");
  EXPECT_THAT(import(3, {{.kind = migration::Loss::kMail, .name = "a"}}),
              testing::MatchesRegex("[^\n]*a\n\nanna@example.org：新增了3封旧邮件"));
}

// The user has looked at the login, so there is a main window that waits unseen for its first account.
TEST_F(StartTest, AnImportThatBringsNoAccountLeavesAWindowToGoOnWith) {
  state_->first_run = true;
  Open()->ShowWindow(false);
  FindOpen<ui::LoginWindow>()->Destroy();
  ui::ImportFromLoadWindow("/old/data");
  ui::ShowMigrateError(handle(), std::make_shared<shared::Error>(shared::Error::kMigration, 0, "", "500"));
  // With no account and only a hidden main window, closing the error would leave the user with
  // nothing on the screen, so the entrance has to appear.
  Click(FindOpen<ui::MigrateMsgBox>(), "btn_yes");
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::EntranceWindow>(); }));
  FindOpen<ui::EntranceWindow>()->Destroy();
  ui::ShowLoadMailDataWindow(0, ui::LoadMailDataWindow::kEarlierProduct, {});
  // These are the events of the request made above; opening the load window has not replaced it.
  // Since the only account failed, the login is still needed, but it waits until the user has
  // closed the window with the outcome.
  migration_->events.accounts_imported({{"anna@example.org", migration::AccountOutcome::kFailed}});
  EXPECT_FALSE(FindOpen<ui::LoginWindow>()) << "it would hide what became of the import";
  Click(FindOpen<ui::LoadMailDataWindow>(), "closebtn");
  EXPECT_TRUE(RunUntil([] { return FindOpen<ui::LoginWindow>(); }));
}

TEST_F(StartTest, StartedWithTheSessionItWorksUnseenAndWithoutATrayWaitsInTheTaskBar) {
  AddAccount("anna@example.org");
  // The window is to come back maximized although it first appears minimized, so the stored state
  // must survive the detour through the task bar.
  ui::ChangeWindowSizeConfig([](config::WindowSizeConfigValue* sizes) { sizes->MainWindowMaximize = true; });
  ui::ShowMainWindowAfterStart(true);
  EXPECT_FALSE(MainWindowShows());
  bool started = false;
  // Registered while the window is still hidden. What waits for the first paint must have run by
  // the time the window is visible, even though the user has not seen it yet.
  ui::MainWindow::Get()->AfterFirstPaint([&] { started = true; });
  ASSERT_TRUE(RunUntil(MainWindowShows));
  EXPECT_TRUE(started);
  EXPECT_EQ(platform::GetState(ui::GetMainWindow()->GetHandle()), platform::WindowState::kMinimized);
  ui::GetMainWindow()->ActivateWindow();  // as the task bar does
  EXPECT_TRUE(RunUntil(
      [] { return platform::GetState(ui::GetMainWindow()->GetHandle()) == platform::WindowState::kMaximized; }));
}

TEST_F(StartTest, DamageThatShowsWhileTheClientRunsIsToldAtOnce) {
  Open();
  // The start is reported before there is any damage, so the box that follows can only come from
  // news that arrives while the program runs.
  ui::ReportStart();
  storage::NoteDamagedDatabase({.name = "/home/li/mail.db"});
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  EXPECT_THAT(TextOf(FindOpen<ui::MsgBox>(), "subject"), HasSubstr("/home/li/mail.db 已损坏"));
  SaveScreen("main_damaged_database");
  storage::WatchDamagedDatabases({});
}

TEST_F(StartTest, WhatCouldNotBeLoadedIsTold) {
  Open();
  // With nothing to tell, no box may open.
  ui::ShowStartupReport({});
  EXPECT_EQ(FindOpen<ui::MsgBox>(), nullptr);
  // The flags choose the reason: the first one says that the folder is missing, the second one
  // that another running instance uses the data. As the address holds a %s, it also shows that
  // names are not taken for formats.
  state_->unavailable_accounts = {{"li%s@example.org", "/media/usb/mail/li", true},
                                  {"wang@example.org", "/home/li/old/data/wang", false, true}};
  state_->damaged_databases = {{"contacts.db", "/home/li/.local/share/Brellin/Quorvane/data/contacts.db.damaged-1"}};
  const int64_t account = AddAccount("anna@example.org");
  state_->interrupted_mails = {{account, 7}, {account, 8}};
  // The search failure is handed over as an argument, while the other troubles are read from the
  // startup state. All of them have to end up in one text.
  ui::ShowStartupReport({{account, "/home/li/full/search.db"}});
  const std::string text = TextOf(FindOpen<ui::MsgBox>(), "subject");
  EXPECT_THAT(text, HasSubstr("li%s@example.org 无法打开：找不到文件夹 /media/usb/mail/li"));
  EXPECT_THAT(text, HasSubstr("wang@example.org 无法打开：另一个 Quorvane 正在使用它，数据在 /home/li/old/data/wang"));
  EXPECT_THAT(text, HasSubstr("contacts.db.damaged-1"));
  EXPECT_THAT(text, HasSubstr("anna@example.org 暂时无法搜索"));
  EXPECT_THAT(text, HasSubstr("anna@example.org 有 2 封邮件上次没有发完"));
  SaveScreen("main_startup_report");

  // They are found among the sent ones.
  const auto settle = [&](int64_t mail) {
    const std::vector<entity::MailKey> mails{{account, mail}};
    notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsDeleted, mails);
  };
  settle(7);
  EXPECT_TRUE(RunUntil([] {
    auto* const box = FindOpen<ui::MsgBox>();
    return box && TextOf(box, "subject").contains("有 1 封邮件上次没有发完");
  }));
  state_->unavailable_accounts.clear();
  state_->damaged_databases.clear();
  // The last interrupted mail is settled, but the box must stay: the search failure was never part
  // of the state that has just been cleared, so there is still something to tell.
  settle(8);
  EXPECT_TRUE(RunUntil([] {
    auto* const box = FindOpen<ui::MsgBox>();
    return box && !TextOf(box, "subject").contains("没有发完");
  }));
  // Now an interrupted mail is the only news, and once it is settled the box has to close by
  // itself.
  state_->interrupted_mails = {{account, 9}};
  FindOpen<ui::MsgBox>()->Destroy();
  ui::ShowStartupReport({});
  EXPECT_TRUE(FindOpen<ui::MsgBox>());
  settle(9);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
}

TEST_F(StartTest, LinksAndFilesOfAFurtherStartReachTheirWindows) {
  UseRecordingPages();
  const int64_t account = AddAccount("anna@example.org");
  Open();
  // Takes the way of a second start whose words reach the running program. They are joined with
  // spaces and parsed again, so a word with a space in it would fall apart; the paths used here
  // must not have any.
  const auto start_again = [](const std::vector<std::string>& words) {
    std::string line = "quorvane";
    for (const std::string& word : words) line += " " + word;
    qx::StartupCommandExecuter(ui::GetStartupCommandWindows()).Execute(platform::CommandLine::Parse(line));
  };
  const std::string letter = profile_ / "letter.eml", other = profile_ / "other.eml";
  WriteText(letter, "From: li@example.org\r\nSubject: From a file\r\n\r\nHello\r\n");
  WriteText(other, "not a mail");

  // No mailbox is selected yet.
  start_again({"MAILTO:li@example.org?subject=Hi"});
  ASSERT_TRUE(FindOpen<ui::MailWriteWindow>());
  EXPECT_EQ(FindOpen<ui::MailWriteWindow>()->FindControl<ui::RichEdit>("rch_edt_sbj")->GetText(), "Hi");
  EXPECT_EQ(TakeWrittenMail(), "0");
  // The file that does not exist is passed over without stopping the one behind it.
  window_->ProcessCommandLine(platform::CommandLine::Parse("quorvane /nowhere.eml " + letter));
  EXPECT_THAT(TakeCalls(), ElementsAre("mail keep " + letter));

  mail_->mailbox = cache::GetMailboxByType(account, 1);
  // As attachments both files are taken, in their order, whether or not they are mails. Opened
  // alone below, the one that is no mail brings a message and no reading window.
  start_again({"--send-as-attachment", letter, other});
  ASSERT_TRUE(FindOpen<ui::MailWriteWindow>());
  EXPECT_THAT(FindOpen<ui::MailWriteWindow>()->GetWaitingFiles(ui::MailWriteWindow::kListedFile),
              ElementsAre(letter, other));
  EXPECT_EQ(TakeWrittenMail(), "0");
  start_again({other});
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  EXPECT_FALSE(FindOpen<ui::MailReadWindow>());
  start_again({letter});
  ASSERT_TRUE(RunUntil([&] { return FindOpen<ui::MailReadWindow>() != nullptr; }));
  const entity::MailMetaPtr opened = FindOpen<ui::MailReadWindow>()->GetMail();
  ASSERT_TRUE(opened);
  EXPECT_EQ(opened->Subject, "From a file");
  // A mail from a file has an id as well, not the zero of one that has none.
  EXPECT_NE(opened->LocalId, 0);

  window_->ShowWindow(false);
  // A start without any words just brings the hidden main window back.
  start_again({});
  EXPECT_TRUE(MainWindowShows());
}

// The scheme is unknown, so the call has to answer false and the user has to see a message.
TEST_F(StartTest, ALinkThatNoWindowTakesIsNotDroppedInSilence) {
  AddAccount("anna@example.org");
  Open();
  EXPECT_FALSE(ui::WriteMailToLink("letter:li@example.org"));
  EXPECT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
}

TEST_F(StartTest, PagesAreThereForWhoAsksAtOnce) {
  ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(DataFile("webui.zip")));
  std::binary_semaphore release(0), released(0);
  // Holds up the thread where pages are read ahead. The pages must be there all the same; if
  // asking for one waited for that thread, the test would hang here, because the release comes
  // only afterwards.
  shared::PostTaskToMisc([&] {  // the reading ahead cannot begin
    release.acquire();
    released.release();
  });
  EXPECT_EQ(ui::HtmlLoader::GetInstance()->GetSettingsPage(), "<p>设置</p>");
  EXPECT_EQ(ui::HtmlLoader::GetInstance()->GetCalendarPage(), "");
  release.release();
  // Both semaphores are on the stack and the task refers to them, so the test may not return
  // before the task has come past its wait.
  released.acquire();
}

using EndTest = MainWindowTest;

TEST_F(EndTest, TheSessionEndsWhenEveryDraftIsSaved) {
  Open();
  WaitingComposeWindow *const first = WaitingComposeWindow::Open(), *const second = WaitingComposeWindow::Open();
  platform::SessionObservers().Notify(&platform::SessionObserver::OnSaveRequested);  // always comes before
  ASSERT_TRUE(RunUntil([&] { return first->saving(); }));
  ui::QuitWithSession();
  first->EndSaving(true);
  bool passed = false;
  // Runs inside the loop below, after the first draft has been saved. The main window must still
  // be there, as the second draft is not finished. Only then is the second window touched: had the
  // quit gone on without it, the pointer might no longer be valid.
  shared::PostTaskToMain([&] {
    passed = ui::GetMainWindow();
    if (passed) second->EndSaving(true);
  });
  platform::RunLoop().Run();
  EXPECT_TRUE(passed);
  EXPECT_TRUE(ui::WindowsManager::GetInstance()->GetWindows().empty());
  EXPECT_FALSE(ui::GetWindowSizeConfig().MainWindowPos.empty());
}

TEST_F(EndTest, ADraftThatHangsDoesNotHoldTheSession) {
  Open();
  WaitingComposeWindow::Open();
  // Nobody ends the saving in this test, so the loop returns only if the quit stops waiting by
  // itself.
  ui::QuitWithSession();
  platform::RunLoop().Run();
  EXPECT_EQ(ui::GetMainWindow(), nullptr);
}

TEST_F(EndTest, AnEndThatMayBeCalledOffOnlySaves) {
  Open();
  WaitingComposeWindow* const compose = WaitingComposeWindow::Open();
  // Only the request to save is sent, without the quit that follows when the session really ends.
  // The drafts are saved, and the program must go on.
  platform::SessionObservers().Notify(&platform::SessionObserver::OnSaveRequested);
  ASSERT_TRUE(RunUntil([&] { return compose->saving(); }));
  compose->EndSaving(true);
  act::Settle();
  EXPECT_TRUE(ui::GetMainWindow());
}

TEST_F(EndTest, ADraftThatCannotBeSavedStopsARelaunch) {
  Open();
  WaitingComposeWindow *const good = WaitingComposeWindow::Open(), *const bad = WaitingComposeWindow::Open();
  ui::ReLaunchApp();
  ASSERT_TRUE(RunUntil([&] { return good->saving() && bad->saving(); }));
  // The failure comes first and the success after it. The relaunch is off, but the saved draft
  // still closes its window, which leaves one: that of the draft that could not be saved.
  bad->EndSaving(false);
  good->EndSaving(true);
  act::Settle();
  EXPECT_TRUE(ui::GetMainWindow());
  EXPECT_EQ(ui::GetComposeWindows().size(), 1u);

  ui::ReLaunchApp();
  ASSERT_TRUE(RunUntil([&] { return bad->saving(); }));
  // Opened after the relaunch has asked for drafts to be saved, so it was not among those asked.
  // The relaunch must notice it and have it saved, too, before it ends anything.
  WaitingComposeWindow* const begun_meanwhile = WaitingComposeWindow::Open();
  bad->EndSaving(true);
  // Ends with the right outcome or the wrong one, and the next line tells them apart. The main
  // window is checked first, because without it the compose window may be gone as well.
  ASSERT_TRUE(RunUntil([&] { return !ui::GetMainWindow() || begun_meanwhile->saving(); }));
  ASSERT_TRUE(ui::GetMainWindow());
  begun_meanwhile->EndSaving(false);
}

TEST_F(EndTest, ARelaunchLeadsBackToWhereTheUserWas) {
  UseRecordingPages();
  Open();
  const auto read = std::make_shared<entity::MailMeta>();
  read->account_id = mail_->mailbox.account_id = 1;
  read->LocalId = 7;
  // The space and the quotation marks have to survive the way through a command line.
  mail_->mailbox.Id = "Projects \"2\"";
  mail_->shown = read;
  window_->ShowContactsTab();
  platform::CommandLine line("quorvane");
  // Taken while the window still exists, since tab, mailbox and shown mail are read from it. The
  // draft is given by the caller.
  ui::ResumePoint::Take({{1, 9}}).AddTo(&line);
  window_->Destroy();

  // Plays the new process. Only one word is handed on, so the whole resume point has to fit into
  // it. The changed command line does not reach other tests: the listener in main.cpp sets the
  // original words again before each one.
  platform::CommandLine::Start(2, std::array{"quorvane", line.words().front().c_str()}.data());
  EXPECT_THAT(ui::ResumePoint::Read(platform::CommandLine::ForProcess()).drafts, ElementsAre(entity::MailKey{1, 9}));
  window_ = ui::GetOrCreateMainWindow();
  window_->ShowAtStart(false);
  EXPECT_TRUE(Becomes([&] { return std::ranges::count(calls_, "mail select Projects \"2\" 7"); }, 1));
  EXPECT_TRUE(window_->IsCurrentTab(ui::kTabContacts));
}

TEST_F(EndTest, AWindowThatGoesWithoutAnAnswerHasNotSaved) {
  std::vector<bool> answers;
  WaitingComposeWindow* const compose = WaitingComposeWindow::Open();
  ui::SaveAllDrafts([&](bool saved) { answers.push_back(saved); });
  // A window that is destroyed while it saves must count as not saved, or whoever waits for the
  // answer would wait for ever. The second call finds no draft left and so answers true at once.
  compose->Destroy();
  ui::SaveAllDrafts([&](bool saved) { answers.push_back(saved); });
  EXPECT_THAT(answers, ElementsAre(false, true));
}

}  // namespace
}  // namespace test
