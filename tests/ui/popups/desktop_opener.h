#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "tests/support/test_support.h"

namespace test {

// Takes the place of the desktop's program that opens files and addresses, for the rest of the test's process.
class DesktopOpener {
 public:
  DesktopOpener() {
    WriteText(folder_ / "xdg-open", "#!/bin/sh\nprintf '%s\\n' \"$1\" >> " + folder_ / "opened\n");
    std::filesystem::permissions(folder_ / "xdg-open", std::filesystem::perms::owner_all);
    setenv("PATH", (folder_.path() + ":/usr/bin:/bin").c_str(), 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  }

  // Waits for what it is given next.
  std::string Take() const {
    std::string opened;
    RunUntil([&] { return (opened = ReadText(folder_ / "opened")).ends_with('\n'); });
    WriteText(folder_ / "opened", "");
    return opened.substr(0, opened.size() - 1);
  }

 private:
  const TemporaryFolder folder_;
};

}  // namespace test
