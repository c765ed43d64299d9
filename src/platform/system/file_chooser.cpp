/*
 * Asks the desktop portal over the session bus which version of its file dialogs it has, and keeps
 * the answer for the life of the process.
 */
#include "platform/system/file_chooser.h"

#include <errno.h>
#include <systemd/sd-bus.h>

#include <optional>

#include "platform/base/log.h"
#include "platform/system/bus.h"

namespace platform {
namespace {

// None: no answer in time. The desktop may start what answers only now.
std::optional<uint32_t> AskForVersion() {
  constexpr uint64_t kPatienceUs = 1'000'000;
  const Bus bus = OpenBus(BusKind::kUser);
  uint32_t version = 0;
  // Without a bus the answer is 0, which is final, unlike none.
  if (!bus) return version;
  sd_bus_set_method_call_timeout(bus.get(), kPatienceUs);
  sd_bus_error error = SD_BUS_ERROR_NULL;
  const int result =
      sd_bus_get_property_trivial(bus.get(), "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                  "org.freedesktop.portal.FileChooser", "version", &error, 'u', &version);
  if (result < 0) {
    LOG(INFO) << "The desktop has no dialogs for files: " << (error.message ? error.message : "no answer");
  }
  sd_bus_error_free(&error);
  // Only a timeout is worth another try; after other errors `version` is still 0 and counts as the
  // answer.
  if (result == -ETIMEDOUT) return {};
  return version;
}

}  // namespace

uint32_t GetFileChooserVersion() {
  static std::optional<uint32_t> version;
  // After a timeout this stays empty: the caller gets 0 for now, and the next call asks again.
  if (!version) version = AskForVersion();
  return version.value_or(0);
}

}  // namespace platform
