#pragma once

#include <map>
#include <string>

#include "tests/support/test_support.h"

namespace installer {

// A home of its own, and packages of a client that is a program of a few kilobytes.
class Home {
 public:
  Home();
  std::string operator/(const std::string& name) const { return folder_ / name; }
  std::string installed(const std::string& name = {}) const {
    return folder_ / ("home/.local/opt/Brellin/Quorvane/Application" + (name.empty() ? "" : "/" + name));
  }

  // The path of the archive, with setup beside it.
  std::string MakePackage(const std::string& version) const;

 private:
  test::TemporaryFolder folder_;
  const test::Environment environment_;
};

// Names and contents; "a -> b" is a link, and a content of "/" a folder.
void WriteArchive(const std::string& path, const std::map<std::string, std::string>& entries);
std::string MakeLauncher(const std::string& folder, const std::string& version);  // its bytes

}  // namespace installer
