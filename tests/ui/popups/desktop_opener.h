#pragma once

#include <filesystem>
#include <string>

#include "tests/support/test_support.h"

namespace test {

// Takes the place of the desktop's program that opens files and addresses.
class DesktopOpener {
 public:
  DesktopOpener() {
    WriteText(folder_ / "xdg-open", "#!/bin/sh\nprintf '%s\\n' \"$1\" >> " + folder_ / "opened\n");
    std::filesystem::permissions(folder_ / "xdg-open", std::filesystem::perms::owner_all);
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
  const Environment environment_{
      {{"PATH", folder_.path() + ":/usr/bin:/bin"}, {"DBUS_SESSION_BUS_ADDRESS", "disabled:"}}};
};

}  // namespace test
