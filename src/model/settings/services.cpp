/*
 * Holds the process's one set of services in a lazily made Holder, which SetServices fills and
 * GetServices reads.
 */
#include "model/settings/services.h"

#include "platform/base/exit_manager.h"

namespace qx {
namespace {

struct Holder {
  std::unique_ptr<Services> services;
};

}  // namespace

Services::Services(std::unique_ptr<PushChannel> push, std::unique_ptr<CloudAccount> cloud,
                   std::unique_ptr<CalendarService> calendars, std::unique_ptr<LoginService> logins,
                   std::unique_ptr<DataImport> import, std::unique_ptr<Updater> updater)
    : push(std::move(push)),
      cloud(std::move(cloud)),
      calendars(std::move(calendars)),
      logins(std::move(logins)),
      import(std::move(import)),
      updater(std::move(updater)) {}

Services::~Services() = default;

void SetServices(std::unique_ptr<Services> services) {
  // A second call destroys the former set, and with it what earlier references from GetServices
  // point to.
  platform::Lazy<Holder>::Get()->services = std::move(services);
}

Services& GetServices() {
  // There is no null check: SetServices must have run before the first call.
  return *platform::Lazy<Holder>::Get()->services;
}

}  // namespace qx
