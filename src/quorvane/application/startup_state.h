#pragma once

#include <string>

#include "platform/base/exit_manager.h"

namespace qx {

// What the start found out, for the choice of the first window.
struct StartupState {
  static StartupState* GetInstance() { return platform::Lazy<StartupState>::Get(); }
  bool no_account = false;                  // none was loaded, nor imported since
  bool migration_pending = false;           // an import was interrupted
  bool first_run = false;                   // there was no application database
  bool migration_found_no_account = false;  // an import ended without any
};

}  // namespace qx
