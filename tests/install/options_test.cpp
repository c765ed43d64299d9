/*
 * Tests the choices that setup makes around an installation: options from a file and the command
 * line, the language, and the names under which a copy of the program is registered for mail. The
 * option and language tests make a new object for each case, so no case sees another's values. In
 * the last test the order counts: both copies are registered before their state is asked for and
 * the default is set.
 */
#include <gtest/gtest.h>

#include "install/language_selector.h"
#include "install/master_preferences.h"
#include "install/shell_util.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "tests/install/package.h"

namespace installer {
namespace {

TEST(MasterPreferencesTest, SwitchesWinOverTheFile) {
  const test::TemporaryFolder folder;
  const std::string file = folder / "prefs";
  const std::string options = R"({"distribution": {"system_level": false, "verbose_logging": false, "auto_run": false,
                                                   "product_dir": "", "log_file": "a"}})";
  // The second text is JSON but not an object, the third doesn't parse. Both must act like a file
  // without values, while the switch still counts.
  for (const std::string& text : {options, std::string("[]"), std::string("{broken")}) {
    test::WriteText(file, text);
    MasterPreferences preferences(platform::CommandLine::Parse("setup --verbose-logging --installerdata=" + file));
    EXPECT_EQ(preferences.GetBool("system_level"), true);
    EXPECT_EQ(preferences.GetBool("verbose_logging"), true);
    // The optional keeps a stored false apart from a value that isn't there; a missing string just
    // reads as empty.
    EXPECT_EQ(preferences.GetBool("auto_run"), text == options ? std::optional(false) : std::nullopt);
    EXPECT_EQ(preferences.GetString("log_file"), text == options ? "a" : "");
  }
  MasterPreferences bare(platform::CommandLine::Parse("setup --no-system-level"));
  bare.SetString("product_dir", "/opt");
  EXPECT_EQ(bare.GetString("product_dir"), "/opt");
}

TEST(LanguageSelectorTest, TakesTheFirstThatItSpeaks) {
  // The number is the expected offset. zh-TW is passed over for en-US, ZH-CN matches in capitals
  // and keeps its spelling, and without a match the answer is en-us in small letters, which tells
  // it from a matched en-US.
  const std::tuple<std::vector<std::string>, const char*, int> cases[] = {{{"zh-TW", "en-US"}, "en-US", 0},
                                                                          {{"zh-HK"}, "zh-HK", 1},
                                                                          {{"fr-FR", "de-DE"}, "en-us", 0},
                                                                          {{"ZH-CN", "en-US"}, "ZH-CN", 1},
                                                                          {{}, "en-us", 0}};
  for (const auto& [candidates, language, offset] : cases) {
    LanguageSelector selector;
    selector.SelectLanguage(candidates);
    EXPECT_EQ(selector.selected_language(), language);
    EXPECT_EQ(selector.offset(), offset);
  }
}

TEST(ShellUtilTest, Base32IsThatOfTheStandard) {
  // Each letter holds five bits, and no padding follows: f is 01100110, cut into 01100 and 110
  // with two zeros added, so 12 and 24, which are M and Y.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""}, {"f", "MY"}, {"foob", "MZXW6YQ"}, {"foobar", "MZXW6YTBOI"}};
  for (const auto& [text, encoded] : cases) EXPECT_EQ(ShellUtil::EncodeBase32(text), encoded);
}

TEST(ShellUtilTest, CopiesElsewhereHaveNamesOfTheirOwn) {
  const Home home;
  const platform::ExitManager exit_manager;
  const std::string own = home / "build/quorvane";
  std::filesystem::create_directories(home.installed());
  std::filesystem::create_directories(home / "build");
  for (const std::string& program : {own, home.installed("quorvane")}) {
    std::filesystem::copy("/bin/true", program);
    EXPECT_TRUE(ShellUtil::RegisterMailClient(program));
  }
  EXPECT_EQ(ShellUtil::FindInstallSuffix(home.installed("quorvane")), "");
  // If this were empty, both copies would share their names.
  EXPECT_NE(ShellUtil::ComputeUserSuffix(), "");
  EXPECT_EQ(ShellUtil::FindInstallSuffix(own), ShellUtil::ComputeUserSuffix());
  EXPECT_EQ(ShellUtil::GetMailClientDefaultState(own), ShellUtil::kNotDefault);
  EXPECT_TRUE(ShellUtil::SetAsDefaultMailClient(ShellUtil::kCurrentUser, own));
  EXPECT_EQ(ShellUtil::GetMailClientDefaultState(own), ShellUtil::kDefault);
  EXPECT_TRUE(ShellUtil::SetAsDefaultMailClient(ShellUtil::kCurrentUser, own));
  // Without a shortcut it is all that the menu has.
  EXPECT_FALSE(platform::ReadDesktopEntry(platform::FindDesktopEntry(ShellUtil::kDesktopEntryName))->no_display);
  // The default is a matter of one copy: setting it for own must not show up here.
  EXPECT_EQ(ShellUtil::GetMailClientDefaultState(home.installed("quorvane")), ShellUtil::kNotDefault);
}

}  // namespace
}  // namespace installer
