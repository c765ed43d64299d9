/*
 * Checks how the client enters itself among the desktop's programs and becomes the default for
 * mailto links. The environment points the home, data and config folders into a temporary folder,
 * so the tests read and write real desktop files without touching those of the user. Offering the
 * client writes an entry and a picture; becoming the default is a separate step.
 */
#include "engine/pages/default_mail_client.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/base/exit_manager.h"
#include "platform/files/known_folders.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

constexpr char kMailto[] = "x-scheme-handler/mailto";

class DefaultMailClientTest : public testing::Test {
 protected:
  DefaultMailClientTest() {
    for (const char* folder : {"share/applications", "data/applications"}) {
      std::filesystem::create_directories(home_ / folder);
    }
  }

  // Counts how often the picture is asked for, which shows whether an offer did any work.
  void Offer() {
    OfferMailClient([this] {
      ++drawn_;
      return std::string("picture");
    });
  }

  test::TemporaryFolder home_;
  const test::Environment environment_{{{"HOME", home_.path()},
                                        {"PATH", home_ / "bin"},  // nothing that would write lists meanwhile
                                        {"XDG_DATA_HOME", home_ / "data"},
                                        {"XDG_CONFIG_HOME", home_ / "config"},
                                        {"XDG_DATA_DIRS", home_ / "share"},
                                        {"XDG_CONFIG_DIRS", home_ / "etc"},
                                        {"XDG_CURRENT_DESKTOP", "GNOME"}}};
  const std::string entry_ = home_ / "data/applications/quorvane.desktop";
  int drawn_ = 0;
  // Declared after the environment, so it starts when the folders are already set and ends before
  // they are set back.
  const platform::ExitManager exit_manager_;  // the registry is that of this home
};

// Another program handles mailto from the shared folder. Offering must leave it the default until
// MakeDefaultMailClient is called.
TEST_F(DefaultMailClientTest, StandsAmongTheProgramsWithoutTakingAnothersPlace) {
  const std::string other = home_ / "share/applications/other.desktop";
  test::WriteText(other, "[Desktop Entry]\nExec=/bin/true\n");
  test::WriteText(home_ / "share/applications/mimeinfo.cache", "[MIME Cache]\nx-scheme-handler/mailto=other.desktop\n");
  Offer();
  Offer();
  // The second offer finds a working entry and does not draw again.
  EXPECT_EQ(drawn_, 1);
  const auto entry = platform::ReadDesktopEntry(entry_);
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->command.front(), platform::GetProgramFile());
  EXPECT_EQ(test::ReadText(entry->icon), "picture");
  // Now the user's own folder lists this client for mailto as well. Being listed is not being
  // chosen, so the other program must still come first.
  test::WriteText(home_ / "data/applications/mimeinfo.cache",
                  "[MIME Cache]\nx-scheme-handler/mailto=quorvane.desktop\n");
  EXPECT_EQ(platform::GetDefaultApp(kMailto), other);
  EXPECT_FALSE(IsDefaultMailClient());
  EXPECT_TRUE(MakeDefaultMailClient());
  EXPECT_TRUE(IsDefaultMailClient());
}

// An entry whose program exists is kept word for word, even though it starts something else. One
// that points to a missing program is written anew.
TEST_F(DefaultMailClientTest, OnlyAnEntryThatStartsNothingIsReplaced) {
  for (const auto& [command, replaced] : {std::pair("/bin/true %u", false), {"/no/such/program %u", true}}) {
    const std::string text = "[Desktop Entry]\nExec=" + std::string(command) + "\n";
    test::WriteText(entry_, text);
    Offer();
    EXPECT_EQ(test::ReadText(entry_) != text, replaced) << command;
  }
}

}  // namespace
}  // namespace qx
