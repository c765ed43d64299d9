/*
 * Sets up the UI framework for as long as an object lives, with the theme and the texts from the
 * package beside the program. Without that package the program ends with status 1.
 */
#pragma once

#include <stdio.h>
#include <stdlib.h>

#include <string>

#include "platform/base/exit_manager.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/desktop_loop.h"
#include "ui/framework/framework.h"
#include "ui/framework/resource_package.h"

namespace bench {

// The toolkit with our own look and without a display, until the end of the measurement.
class Toolkit {
 public:
  Toolkit() {
    if (!ui::OpenResourcePackage(package_)) {
      fprintf(stderr, "There is no package.zip beside the program.\n");
      exit(1);
    }
    ui::InitUiFramework("package/themes/default", "", "package/lang", {});
  }
  ~Toolkit() { ui::ShutdownUiFramework(); }
  Toolkit(const Toolkit&) = delete;

 private:
  // The first member, so that the variable is set before the loop below is made: Qt reads it when
  // its application starts.
  const int no_display_ = setenv("QT_QPA_PLATFORM", "offscreen", 1);
  platform::ExitManager exit_manager_;
  platform::DesktopLoop loop_;
  const std::string package_ =
      platform::ReadFile(platform::JoinPath(platform::FolderOf(platform::GetProgramFile()), "package.zip"), 100 << 20)
          .value_or("");
};

}  // namespace bench
