#pragma once

#include <string>

#include "platform/base/exit_manager.h"
#include "shared/dotted_version.h"

namespace updater {

// What the maker may make an update depend on. Gathered once, by the first caller.
class MachineState {
 public:
  static MachineState* GetInstance() { return platform::Lazy<MachineState>::Get(); }

  const shared::DottedVersion& os_version() const { return os_version_; }    // three parts
  const shared::DottedVersion& app_version() const { return app_version_; }  // of the client that runs
  const std::string& ip() const { return ip_; }                              // IPv4; "" without a network

 private:
  friend class platform::Lazy<MachineState>;
  MachineState();

  shared::DottedVersion os_version_, app_version_;
  std::string ip_;
};

}  // namespace updater
