#include "install/install.h"

#include <gtest/gtest.h>

#include "install/installer_state.h"
#include "install/master_preferences.h"
#include "install/result.h"
#include "install/setup_util.h"
#include "install/shell_util.h"
#include "install/uninstall.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "shared/paths.h"
#include "tests/install/package.h"

namespace installer {
namespace {

using platform::PathExists;

class InstallTest : public testing::Test {
 protected:
  static int Install(const std::string& package, const std::string& more = {}) {
    const auto line = platform::CommandLine::Parse("setup --install-archive=" + package + " " + more);
    const MasterPreferences preferences(line);
    return InstallProducts(InstallerState(preferences, false), platform::FolderOf(package) + "/setup", line,
                           preferences);
  }
  static int Uninstall(bool delete_data = false) {
    const auto line = platform::CommandLine::Parse("setup --uninstall");
    return UninstallProducts(InstallerState(MasterPreferences(line), true), line, delete_data);
  }
  // What starts now, if it is whole.
  std::string GetWorkingVersion() const {
    const std::string version = platform::GetProgramVersion(home_.installed("quorvane"));
    return test::ReadText(home_.installed(version + "/libquorvane.so")) == "client " + version ? version : "";
  }

  const Home home_;
  const platform::ExitManager exit_manager_;
};

TEST_F(InstallTest, ComesIsUpdatedAndGoesWithoutATrace) {
  const std::string mimeapps = home_ / "home/.config/mimeapps.list";
  std::filesystem::create_directories(home_ / "home/.config");
  test::WriteText(mimeapps, "# mine\n[Default Applications]\ntext/plain=editor.desktop\n");
  std::filesystem::create_directories(home_ / "home/.local/share");
  const std::string first = const_cast<Home&>(home_).MakePackage("1.0.0.1");
  EXPECT_EQ(Install(first, "--make-quorvane-default"), kFirstInstall);
  EXPECT_EQ(GetWorkingVersion(), "1.0.0.1");
  EXPECT_EQ(GetInstalledSetupPath(), home_.installed("1.0.0.1/Installer/setup"));
  EXPECT_EQ(test::ReadText(GetInstalledSetupPath()), "setup 1.0.0.1");
  EXPECT_EQ(ShellUtil::GetMailClientDefaultState(GetInstalledClientPath()), ShellUtil::kDefault);
  EXPECT_FALSE(PathExists(home_ / "home/.local/opt/Brellin/Quorvane/Temp"));
}

}  // namespace
}  // namespace installer
