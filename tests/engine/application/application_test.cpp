/*
 * Runs the whole application inside the test process, on a temporary data folder and with fake
 * services, and checks what a start, an end or a refused start leaves behind. Tests prepare the
 * databases through MainStorage and close it, give Run a Frontend full of hooks, then look at the
 * exit code, the notes of the hooks and the files. A start that succeeds is ended from within a
 * hook, by Quit or a signal. The last two tests ask the readers of the command line directly,
 * without a run.
 */
#include "engine/application/application.h"
#include "tests/engine_harness/fake_services.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include "engine/application/run_modes.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/files/files.h"
#include "platform/system/system_info.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

// A run of the whole client without a desktop; one for each test.
class ApplicationTest : public testing::Test {
 protected:
  // Environment and path provider are set before a test touches the storage, so its databases lie
  // in folder_ and not in the home of whoever runs the tests.
  ApplicationTest() {
    setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), 1);
    setenv("XDG_DATA_HOME", (folder_ / "home").c_str(), 1);  // a start empties the temporary folder there
    shared::RegisterPathProvider(folder_ / "data");
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
  }

  // Returns the exit code. Services that a test has prepared in services_ are given away by the
  // move; where there are none, fresh fakes are made, which lets a test call Run several times.
  // One switch at most can be passed.
  int Run(Frontend frontend, const std::string& word = "") {
    if (!services_) services_ = test::MakeFakeServices();
    const char* words[] = {"quorvane", word.c_str()};
    platform::CommandLine::Start(word.empty() ? 1 : 2, words);
    return Application(std::move(frontend), std::move(services_)).Run();
  }

  // Leaves a row behind as an earlier run would. The storage is closed again because the run that
  // follows opens the databases on its own.
  void AddAccountRow(const std::string& folder) {
    entity::AccountMeta account;
    account.data_path = folder;
    storage::MainStorage* main = storage::MainStorage::GetInstance();
    ASSERT_TRUE(main->Initialize() && main->account_meta_provider()->Insert(&account));
    main->Close();
  }

  const test::TemporaryFolder folder_;
  const platform::ExitManager exit_manager_;
  std::unique_ptr<Services> services_;
};

TEST_F(ApplicationTest, ASettingOutlivesTheEndOfTheSession) {
  Frontend frontend;
  // The second value is set after Serialize and the signal follows at once, so it reaches the
  // database only if the end of the run writes what is still unsaved.
  frontend.start_ui = [] {
    config::SetAppString("RecentBrowseFolder", "first");
    config::GetAppConfigService()->Serialize();
    config::SetAppString("RecentBrowseFolder", "second");  // while the first is being written
    kill(getpid(), SIGTERM);
  };
  EXPECT_EQ(Run(frontend), 0);
  ASSERT_TRUE(storage::MainStorage::GetInstance()->Initialize());
  std::string stored;
  EXPECT_TRUE(storage::GetAppConfigProvider()->Get("RecentBrowseFolder", &stored));
  EXPECT_EQ(stored, "second");
}

TEST_F(ApplicationTest, ThePushChannelKnowsTheStoredIdAndOutlivesTheMigration) {
  storage::MainStorage* main = storage::MainStorage::GetInstance();
  // The / binds tighter than the +, so this is the identity, a colon and then the path. The user
  // is the same and just the folder differs, which counts as moved data: the stored id is kept.
  const std::string old_place = platform::GetUserIdentity() + ":" + folder_ / "moved away";
  ASSERT_TRUE(main->Initialize() && storage::GetAppConfigProvider()->SetFakeDeviceId("STORED") &&
              storage::GetAppConfigProvider()->Set("FakeDevicePlace", old_place));
  main->Close();
  std::string story;
  services_ = test::MakeFakeServices();
  const test::FakeServices fakes(services_.get());
  // A call on another thread writes ? instead and so spoils the comparison below.
  fakes.push->start = [&](const std::string& id) { story += shared::IsOnThread(shared::QX_MAIL) ? id : "?"; };
  fakes.import->quit = [&] { story += " quit"; };
  fakes.push->stop = [&] { story += shared::IsOnThread(shared::QX_MAIL) ? " stop" : "?"; };
  Frontend frontend;
  frontend.start_ui = [&] {
    story += " window";
    Application::GetCurrent()->Quit();
  };
  EXPECT_EQ(Run(frontend), 0);
  // The channel has its id before the window opens, and it stops after the import was told to
  // quit.
  EXPECT_EQ(story, "STORED window quit stop");
  // The key of the passwords is made from it: a copy of the data must not have it, nowhere in the file.
  EXPECT_FALSE(test::ReadText(folder_ / "data/app.db").contains(old_place));
}

TEST_F(ApplicationTest, ACopyOfTheDataHasAnIdOfItsOwn) {
  storage::MainStorage* main = storage::MainStorage::GetInstance();
  // A place that does not name this user marks the data as a copy, so the stored id has to give
  // way to a new one.
  ASSERT_TRUE(main->Initialize() && storage::GetAppConfigProvider()->SetFakeDeviceId("STORED") &&
              storage::GetAppConfigProvider()->Set("FakeDevicePlace", "another computer"));
  const auto server = std::make_shared<entity::ActiveSyncServerConfig>();
  // The account carries the id too. It must be renewed along with that of the application, and the
  // policy key emptied.
  server->device_id = server->policy_key = "STORED";
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kActiveSync;
  account.meta.email = account.config.Email = "anna@example.org";
  account.config.ActiveSyncServerConfig = server;
  account.meta.data_path = folder_ / "data/anna";
  ASSERT_TRUE(main->AddAccount(&account));
  main->Close();
  std::string used;
  services_ = test::MakeFakeServices();
  // The wrapper is a temporary that points into services_, so the hook stays when it is gone. It
  // has to be set before Run moves services_ away.
  test::FakeServices(services_.get()).push->start = [&](const std::string& id) { used = id; };
  Frontend frontend;
  frontend.start_ui = [] { Application::GetCurrent()->Quit(); };
  EXPECT_EQ(Run(frontend), 0);
  ASSERT_TRUE(main->Initialize());
  EXPECT_EQ(used, storage::GetAppConfigProvider()->GetFakeDeviceId());
  EXPECT_NE(used, "STORED");
  std::shared_ptr<const entity::ActiveSyncServerConfig> renewed;
  // The id in account.meta was filled in by AddAccount.
  ASSERT_TRUE(storage::GetAccountConfigProvider(account.meta.id)->GetActiveSyncServerConfig(&renewed));
  EXPECT_EQ(renewed->device_id.size(), 32u) << renewed->device_id;
  EXPECT_EQ(renewed->policy_key, "");
}

TEST_F(ApplicationTest, ADatabaseThatCannotBeOpenedEndsTheStart) {
  // A folder in the place of the database file makes opening it fail, whatever rights the test
  // runs with.
  platform::CreateFolder(folder_ / "data/contacts.db");
  std::string reason;
  Frontend frontend;
  frontend.start_ui = [] { ADD_FAILURE() << "A window opened"; };
  frontend.show_failure = [&](const std::string& text) { reason = text; };
  EXPECT_EQ(Run(frontend), 1);
  EXPECT_TRUE(reason.starts_with("无法打开数据库")) << reason;
}

TEST_F(ApplicationTest, WhoseDiskIsNotThereIsNotGreetedAsANewUser) {
  const std::string missing = folder_ / "disk/mails";
  // Takes back the folder that the constructor registered. With an empty one, the place of the
  // data is read from DataPath in the profile file.
  shared::RegisterPathProvider("");
  platform::CreateFolder(shared::GetPath(shared::paths::DIR_ROOT));
  test::WriteText(shared::GetPath(shared::paths::FILE_PROFILE_INI), "DataPath=" + missing + "\n");
  int asked = 0;
  Frontend frontend;
  frontend.start_ui = [] { ADD_FAILURE() << "A window opened"; };
  frontend.ask_to_retry = [&](const std::string& text) {
    EXPECT_TRUE(text.contains(missing)) << text;
    // Says yes at the first question, when asked becomes 1, and no at the second, so the start
    // looks for the folder once more and then gives up.
    return ++asked < 2;
  };
  EXPECT_EQ(Run(frontend), 1);
  EXPECT_EQ(asked, 2);
  // A database created in some other place would make the user look like one without accounts.
  EXPECT_FALSE(platform::PathExists(shared::GetPath(shared::paths::FILE_APP_DB)));

  frontend.start_ui = [&] {
    EXPECT_EQ(shared::GetPath(shared::paths::DIR_DATA), missing);
    Application::GetCurrent()->Quit();
  };
  // The folder appears while the question is open, and the yes lets the same start go on with the
  // data found there.
  frontend.ask_to_retry = [&](const std::string&) { return platform::CreateFolder(missing); };
  EXPECT_EQ(Run(frontend), 0);
  shared::RegisterPathProvider("");  // the disk comes just after the process has begun
  EXPECT_EQ(Run(frontend), 0);
}

TEST_F(ApplicationTest, WithoutABrowserNoWindowOpens) {
  std::string reason;
  Frontend frontend;
  // A text returned here is the reason of a failure: it ends the start before start_ui and is
  // passed on to show_failure.
  frontend.start_browser = [] { return "没有浏览器组件"; };
  frontend.start_ui = [] { ADD_FAILURE() << "A window opened"; };
  frontend.show_failure = [&](const std::string& text) { reason = text; };
  EXPECT_EQ(Run(frontend), 1);
  EXPECT_TRUE(reason.contains("浏览器组件")) << reason;
}

TEST_F(ApplicationTest, WithoutTheirResourcesNoWindowOpens) {
  std::string reason;
  Frontend frontend;
  frontend.open_ui_resources = [] { return false; };
  frontend.start_ui = [] { ADD_FAILURE() << "A window opened"; };
  frontend.show_failure = [&](const std::string& text) { reason = text; };
  EXPECT_EQ(Run(frontend), 1);
  EXPECT_TRUE(reason.contains("package.zip")) << reason;
}

// Another session of the same user has a folder of its own for what runs, but the same data.
TEST_F(ApplicationTest, DataThatAreInUseAreLeftAlone) {
  platform::CreateFolder(folder_ / "data");
  platform::FileLock other;
  // Held until the test ends, so the run finds its data taken.
  ASSERT_EQ(other.Take(folder_ / "data/lock"), platform::FileLock::kTaken);
  Frontend frontend;
  frontend.start_ui = [] { ADD_FAILURE() << "A window opened"; };
  frontend.show_failure = [&](const std::string& text) {
    EXPECT_TRUE(text.contains("已在另一个会话中运行")) << text;
    kill(getpid(), SIGTERM);  // is heard, although nothing runs yet
    // Comes back because the signal ends the loop; if it went unheard, the test would hang here.
    platform::RunLoop().Run();
  };
  EXPECT_EQ(Run(frontend), 1);
  // The lock has to be tried before the database is opened, since opening would create this file.
  EXPECT_FALSE(platform::PathExists(folder_ / "data/app.db"));
}

TEST_F(ApplicationTest, DataMovesWhileTheDatabasesAreClosed) {
  AddAccountRow(folder_ / "li");
  platform::CreateFolder(folder_ / "new");
  storage::RelocationInfo info;
  std::string destination;
  Frontend frontend;
  frontend.start_ui = [] { ADD_FAILURE() << "A normal start"; };
  frontend.show_relocation = [&](const storage::RelocationInfo& found, const std::string& folder) {
    // No provider means that the main storage is closed and its files can be moved. What the hook
    // must know of the accounts comes to it in found.
    EXPECT_FALSE(storage::GetAppConfigProvider());
    info = found;
    destination = folder;
    Application::GetCurrent()->Quit();
  };
  // The slash at the end is dropped on the way: new/ arrives as new.
  EXPECT_EQ(Run(frontend, "--relocation-path=" + (folder_ / "new/")), 0);
  EXPECT_EQ(destination, folder_ / "new");
  ASSERT_EQ(info.accounts.size(), 1u);
  EXPECT_EQ(info.accounts[0].folder, folder_ / "li");
  EXPECT_FALSE(storage::RelocationStorage::GetInstance()->account_meta_provider());
}

TEST_F(ApplicationTest, DatabasesAreCompactedInTheUsersSkin) {
  storage::MainStorage* const main = storage::MainStorage::GetInstance();
  // Both values are read out of the database before the hook runs and travel in RelocationInfo, as
  // the storage is closed again by then.
  ASSERT_TRUE(main->Initialize() && storage::GetAppConfigProvider()->Set("SelectSkin", std::string("night")) &&
              storage::GetAppConfigProvider()->Set("SysSetting", std::string(R"({"CustomDpi":144})")));
  main->Close();
  std::string asked;
  Frontend frontend;
  frontend.start_ui = [] { ADD_FAILURE() << "A normal start"; };
  frontend.show_db_optimization = [&](const storage::RelocationInfo& info, int kind, const std::string& value) {
    EXPECT_FALSE(storage::RelocationStorage::GetInstance()->app_config_provider()) << "it would be in the way";
    // With the skin night, 144 dpi, kind 1 and value 7 this makes night144/17.
    asked = info.skin + std::to_string(info.custom_dpi) + "/" + std::to_string(kind) + value;
    Application::GetCurrent()->Quit();
  };
  EXPECT_EQ(Run(frontend, "--account-db-optimization=7"), 0);
  EXPECT_EQ(asked, "night144/17");
}

TEST_F(ApplicationTest, DataDoesNotMoveIntoItself) {
  // The name database begins with the letters of data without lying inside it, so a comparison of
  // mere text would refuse it wrongly.
  for (const char* name : {"data/inner", "database", "li/inner"}) platform::CreateFolder(folder_ / name);
  // By its name the link stands outside li, but it leads into it, so the decision has to be made
  // on the real path.
  std::filesystem::create_directory_symlink(folder_ / "li/inner", folder_ / "link");
  const auto get_destination = [&](const std::string& folder) {
    platform::CommandLine line("quorvane");
    line.Append("relocation-path", folder);
    return GetRelocationDestination(line);
  };
  EXPECT_EQ(get_destination(folder_ / "database"), folder_ / "database");
  // A refused destination comes back as an empty string, among these a folder inside the data, one
  // that does not exist and one that is not absolute.
  for (const std::string& folder :
       {folder_ / "data/inner", folder_ / "missing", std::string("relative"), std::string("/dev/shm"), std::string()}) {
    EXPECT_EQ(get_destination(folder), "") << folder;
  }
  storage::RelocationInfo info;
  // Without accounts there is nothing to move. The same folder is accepted as soon as one is
  // listed.
  EXPECT_FALSE(CanRelocate(info, folder_ / "database"));
  info.accounts = {{1, folder_ / "li"}};
  EXPECT_TRUE(CanRelocate(info, folder_ / "database"));
  EXPECT_FALSE(CanRelocate(info, folder_ / "li"));
  EXPECT_FALSE(CanRelocate(info, get_destination(folder_ / "link")));
}

TEST(DBOptimizationTest, IsNamedBySwitches) {
  // A job begins with the digit of its kind, so an empty string can only mean that there is no
  // job.
  const auto get = [](const std::string& words) -> std::string {
    const auto job = GetDBOptimization(platform::CommandLine::Parse("quorvane " + words));
    return job ? std::to_string(job->kind) + job->value : "";
  };
  // The switch without a value wins over the one for an account, whose 7 is dropped.
  EXPECT_EQ(get("--account-db-optimization=7 --db-optimization"), "0");
  EXPECT_EQ(get("--account-db-optimization=7"), "17");
  EXPECT_EQ(get("--especial-db-optimization=x"), "2x");
  // Without the number of an account this switch names no job.
  EXPECT_EQ(get("--account-db-optimization"), "");
  EXPECT_EQ(get("--auto-run"), "");
}

}  // namespace
}  // namespace qx
