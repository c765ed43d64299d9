#include "library/services.h"

#include "engine/application/absent_services.h"

namespace library {

std::unique_ptr<qx::Services> MakeServices() {
  return std::make_unique<qx::Services>(
      std::make_unique<qx::AbsentPushChannel>(), std::make_unique<qx::AbsentCloudAccount>(),
      std::make_unique<qx::AbsentCalendarService>(), std::make_unique<qx::AbsentLoginService>(),
      std::make_unique<qx::AbsentDataImport>(), std::make_unique<qx::AbsentUpdater>());
}

}  // namespace library
