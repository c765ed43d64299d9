/*
 * Opens a connection to the system or user bus, owned by a pointer whose deleter flushes it before
 * closing.
 */
#include "platform/system/bus.h"

#include <string.h>
#include <systemd/sd-bus.h>

#include "platform/base/log.h"

namespace platform {

void CloseBus::operator()(sd_bus* bus) const {
  sd_bus_flush_close_unref(bus);
}

Bus OpenBus(BusKind kind) {
  constexpr uint64_t kAnswerMicroseconds = 3'000'000;
  sd_bus* bus = nullptr;
  const int result = kind == BusKind::kSystem ? sd_bus_open_system(&bus) : sd_bus_open_user(&bus);
  if (result < 0) {
    LOG(WARNING) << "No " << (kind == BusKind::kSystem ? "system" : "user") << " bus: " << strerror(-result);
    return nullptr;
  }
  // Calls that set no timeout of their own fail after 3 s, so a silent service cannot block the
  // caller for longer.
  sd_bus_set_method_call_timeout(bus, kAnswerMicroseconds);
  return Bus(bus);
}

}  // namespace platform
