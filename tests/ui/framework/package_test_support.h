/*
 * Starts the toolkit on the package that PACKAGE leads to, which must be open before its themes
 * are read, and shuts it down while loop and exit manager still exist.
 */
#pragma once

#include <string>

#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/resource_package.h"

namespace test {

// The toolkit with the client's own resources.
class PackageToolkitTest : public testing::Test {
 protected:
  PackageToolkitTest() {
    EXPECT_TRUE(ui::OpenResourcePackage(package_));
    ui::InitUiFramework("package/themes/default", "", "package/lang", {});
  }
  ~PackageToolkitTest() override { ui::ShutdownUiFramework(); }

  const std::string package_ = ReadText(getenv("PACKAGE"));
  platform::ExitManager exit_manager_;
  platform::DesktopLoop loop_;
};

}  // namespace test
