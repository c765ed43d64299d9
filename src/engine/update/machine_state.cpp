#include "engine/update/machine_state.h"

#include "platform/base/log.h"
#include "platform/sockets/adapters.h"
#include "shared/version.h"
#include "shared/win.h"

namespace updater {
namespace {

// Not by the computer's name, which leads to the computer itself.
std::string FindAddress() {
  for (const platform::NetworkAdapter& adapter : platform::ListNetworkAdapters()) {
    if (!adapter.up || adapter.loopback || adapter.is_virtual) continue;
    for (const platform::HostAddress& address : adapter.addresses) {
      if (!address.is_ipv6) return address.text;
    }
  }
  return {};
}

}  // namespace

MachineState::MachineState() : ip_(FindAddress()) {
  LOG(INFO) << "Initializing machine state";
  using shared::DottedVersion;
  os_version_ = DottedVersion::Parse(shared::win::GetOSVersionString()).value_or(DottedVersion());
  app_version_ = DottedVersion::Parse(shared::GetAppVersion()).value_or(DottedVersion());
  LOG(INFO) << "os_ver: " << os_version_.ToString() << " app_ver: " << app_version_.ToString() << " ip: " << ip_;
}

}  // namespace updater
