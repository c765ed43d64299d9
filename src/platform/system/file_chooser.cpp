#include "platform/system/file_chooser.h"

#include <systemd/sd-bus.h>

#include "platform/base/log.h"
#include "platform/system/bus.h"

namespace platform {
namespace {

uint32_t AskForVersion() {
  constexpr uint64_t kPatienceUs = 1'000'000;
  const Bus bus = OpenBus(BusKind::kUser);
  uint32_t version = 0;
  if (!bus) return version;
  sd_bus_set_method_call_timeout(bus.get(), kPatienceUs);
  sd_bus_error error = SD_BUS_ERROR_NULL;
  if (sd_bus_get_property_trivial(bus.get(), "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                  "org.freedesktop.portal.FileChooser", "version", &error, 'u', &version) < 0) {
    LOG(INFO) << "The desktop has no dialogs for files: " << (error.message ? error.message : "no answer");
  }
  sd_bus_error_free(&error);
  return version;
}

}  // namespace

uint32_t GetFileChooserVersion() {
  static const uint32_t version = AskForVersion();
  return version;
}

}  // namespace platform
