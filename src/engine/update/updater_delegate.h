#pragma once

#include <string>

#include "platform/base/exit_manager.h"

namespace updater {

// What the user has answered to offers: whether he wants to see one again. UI thread.
class UpdaterDelegate {
 public:
  static UpdaterDelegate* GetInstance() { return platform::Lazy<UpdaterDelegate>::Get(); }

  bool ShouldRemind(const std::string& version) const;
  // Each ends the offer of now.
  void RemindLater();      // at the next start
  void SkipThisVersion();  // never

 private:
  std::string session_skip_version_;
};

}  // namespace updater
