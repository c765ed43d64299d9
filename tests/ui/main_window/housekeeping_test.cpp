/*
 * Checks chores the client does beside the mail: warning of a full disk, synchronising calendars
 * when their page shows, and keeping window settings. Some disk tests work on made-up volumes or
 * on the thresholds alone, while another runs the real check with thresholds that no disk can
 * meet, passed in through the command line. The settings test writes to the database, changes the
 * values in memory and loads the stored ones back over them.
 */
#include "model/cache/accounts.h"
#include "platform/base/command_line.h"
#include "platform/base/time.h"
#include "storage/app/app_config_provider.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/ui/tray/tray_test_support.h"
#include "ui/base/account_setting.h"
#include "ui/base/sys_setting.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/fields/calendar_settings.h"
#include "ui/login_window/login_window.h"
#include "ui/mail_page/folder_tree_state.h"
#include "ui/main_window/global_settings.h"
#include "ui/main_window/sync_calendar_helper.h"
#include "ui/maintenance/disk_check.h"
#include "ui/maintenance/relocation_box.h"

namespace test {
namespace {

constexpr int64_t kGiB = 1 << 30;
using HousekeepingTest = ShellTest;

void SetRelocationSizes(const std::string& sizes) {
  const std::string word = "--relocation-size=" + sizes;
  platform::CommandLine::Start(2, std::array{"quorvane", word.c_str()}.data());
}

// With a limit of 2 GiB, exactly that much is enough and one byte less is not. A folder whose
// volume is unknown is passed over, and of two strained disks the full one is named, though the
// low one comes first.
TEST(DiskCheckTest, AFullDiskIsStrainedAndAnUnknownOneIsNot) {
  const auto find = [](const std::string& folder) -> std::optional<platform::Volume> {
    const std::map<std::string, int64_t> free = {{"/enough", 2 * kGiB}, {"/full", 0}, {"/low", 2 * kGiB - 1}};
    if (!free.contains(folder)) return std::nullopt;
    return platform::Volume{.mount_point = folder, .free_bytes = free.at(folder)};
  };
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"/enough", "/gone"}, ""},
      {{"/gone"}, ""},
      {{"/enough", "/low"}, "/low"},
      {{"/low", "/gone", "/full"}, "/full"},
  };
  for (const auto& [folders, strained] : cases) {
    EXPECT_EQ(ui::FindStrainedDisk(folders, 2 * kGiB, find).value_or(platform::Volume()).mount_point, strained);
  }
}

TEST(DiskCheckTest, OnlyFourSizesReplaceTheThresholds) {
  // One bad size throws out all four and the default of 2 GiB holds. Blanks and empty pieces are
  // skipped, so "5, 1,,1,1" still counts as four; 99999999999999 would overflow 64 bits once
  // turned into bytes.
  const std::pair<const char*, int64_t> cases[] = {
      {"", 2}, {"5,1,1", 2}, {"5, 1,,1,1", 5}, {"0,1,1,1", 2}, {"5x,1,1,1", 2}, {"99999999999999,1,1,1", 2},
  };
  for (const auto& [sizes, gib] : cases) {
    SetRelocationSizes(sizes);
    EXPECT_EQ(ui::GetRelocationThreshold(ui::kLevelUsage), gib * kGiB) << sizes;
  }
}

TEST_F(HousekeepingTest, TheUserIsWarnedOfTheDiskOfAnAccount) {
  AddAccount("anna@example.org");
  Open();
  // A thousand million GiB is about 1.07e18 bytes: it still fits 64 bits, and no disk has as much.
  SetRelocationSizes("1000000000,1,1,1");
  ui::CheckDiskEnough();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::RelocationBox>(); }));
  EXPECT_EQ(TextOf(FindOpen<ui::RelocationBox>(), "tip1"), ui::GetStringById("STRID_RELOCATION_TIPS_USAGE_TIP1"));
  SavePicture(FindOpen<ui::RelocationBox>()->GetHandle(), "relocation_box");
  Click(FindOpen<ui::RelocationBox>(), "no_more");
  EXPECT_FALSE(ui::GetSysSettingConfig().CheckDiskNotify);
  // The old box has to close first, or the wait below would find it and prove nothing.
  Click(FindOpen<ui::RelocationBox>(), "btn_cancel");

  // Nor is there room for another account.
  config::SetAppString("DataPath", profile_.path());
  SetRelocationSizes("1,1,1,1000000000");
  ui::ShowLoginWindow();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::RelocationBox>(); }));
  EXPECT_FALSE(FindOpen<ui::LoginWindow>());
}

TEST_F(HousekeepingTest, EnteringTheCalendarSynchronisesAtMostEveryTenSeconds) {
  const int64_t wanted = AddAccount("anna@example.org"), unwanted = AddAccount("ben@example.org");
  AddAccount("carl@example.org");  // his server has no calendars
  entity::CalendarConfig server;
  server.host = "127.0.0.1";
  for (const int64_t account : {wanted, unwanted}) cache::SetCalendarConfig(account, &server);
  cache::SetEnableCalendar(unwanted, false);
  std::vector<int64_t> synced;
  FakeServices::Install().calendars->sync = [&](int64_t account) { synced.push_back(account); };
  // Ten seconds after the first sync is still too early, a call with false at 1030 does not count
  // as a visit, and a clock set back to 500 starts no sync.
  const std::tuple<int, bool, bool> steps[] = {
      {1000, true, true}, {1010, true, false}, {1030, false, false}, {1030, true, true}, {500, true, false},
  };
  for (const auto& [second, shown, syncs] : steps) {
    platform::SetClockForTests(second * 1000);
    ui::SyncCalendarHelper::OnCalendarShown(shown);
    // The flag serves as the count, so the expected list holds the wanted account once or not at
    // all; the exchange empties the record for the next step.
    EXPECT_EQ(std::exchange(synced, {}), std::vector<int64_t>(syncs, wanted)) << second;
  }
}

TEST_F(HousekeepingTest, TheSettingsOfTheWindowsAreStoredAsTheyWereWhenAsked) {
  ui::GetMailWriteConfigs().DefaultFontName = "serif";
  ui::GetCalendarSettings().CalendarDuration = 45;
  const int64_t account = AddAccount("anna@example.org");
  ui::GetAccountSetting(account)->Capacity = 5;
  ui::GetAccountSetting(account + 1)->Capacity = 7;  // of an account that is gone
  ui::SetAccountListStatus("open");
  ui::SaveGlobalSettings();
  // Changed right after the saving was asked for, so a save that read the values late would store
  // these instead.
  ui::SetAccountListStatus("closed");
  ui::GetMailWriteConfigs().DefaultFontName = "";
  ui::GetCalendarSettings().CalendarDuration = 60;
  ui::PruneAccountSettings({});

  config::ConfigValueMap stored;
  ASSERT_TRUE(client_.OnDb([&] { return config::LoadAppConfigValues(&stored); }));
  config::GetAppConfigService()->ApplyLoadedValues(stored);
  ui::LoadGlobalSettings();
  EXPECT_EQ(ui::GetAccountListStatus(), "open");
  EXPECT_EQ(ui::GetCalendarSettings().CalendarDuration, 45);
  EXPECT_EQ(ui::GetAccountSetting(account)->Capacity, 5);
  EXPECT_EQ(ui::GetAccountSetting(account + 1)->Capacity, 2);
  EXPECT_EQ(ui::GetMailWriteConfigs().DefaultFontName, "serif");
}

}  // namespace
}  // namespace test
