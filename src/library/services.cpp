#include "library/services.h"

#include "engine/application/absent_services.h"
#include "engine/calendar/calendar_service.h"
#include "engine/webmail/push_channel.h"
#include "ui/login_window/reverify_util.h"

namespace library {
namespace {

// Webmail accounts, which alone have tokens, are still absent.
struct LoginService final : qx::AbsentLoginService {
  void LoginOrVerify(const entity::AccountMeta& account) override { ui::LoginOrVerify(account); }
  void OnLoginRefused(const entity::AccountMeta& account) override { ui::OnLoginRefused(account); }
};

}  // namespace

std::unique_ptr<qx::Services> MakeServices() {
  return std::make_unique<qx::Services>(qx::MakePushChannel(), std::make_unique<qx::AbsentCloudAccount>(),
                                        qx::MakeCalendarService(), std::make_unique<LoginService>(),
                                        std::make_unique<qx::AbsentDataImport>(),
                                        std::make_unique<qx::AbsentUpdater>());
}

}  // namespace library
