/*
 * Collects the engine's services into one object and supplies the login service itself, as a thin
 * bridge to the login windows and to rorav. Code in the model reaches the latter through
 * qx::LoginService and so needs to know neither.
 */
#include "library/services.h"

#include "engine/calendar/calendar_service.h"
#include "engine/cloud/cloud_lifespan.h"
#include "engine/import/migration.h"
#include "engine/update/schedule_update.h"
#include "engine/webmail/push_channel.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/token_manager.h"
#include "ui/login_window/reverify_util.h"

namespace library {
namespace {

struct LoginService final : qx::LoginService {
  void LoginOrVerify(const entity::AccountMeta& account) override { ui::LoginOrVerify(account); }
  void OnLoginRefused(const entity::AccountMeta& account) override { ui::OnLoginRefused(account); }
  std::string FindTokenAddress(int64_t account) override {
    // No token gives an empty address, which cache::ResolveWebmailAccount takes as "stay with this
    // account".
    const auto token = rorav::TokenManager::GetInstance()->FindToken(account);
    return token ? token->aid : "";
  }
  void LogOut(int64_t account) override { rorav::Core::GetInstance()->Logout(account); }
};

}  // namespace

std::unique_ptr<qx::Services> MakeServices() {
  // The arguments go by position, so their order must follow the constructor of qx::Services.
  return std::make_unique<qx::Services>(qx::MakePushChannel(), qx::MakeCloudAccount(), qx::MakeCalendarService(),
                                        std::make_unique<LoginService>(), migration::MakeDataImport(),
                                        qx::MakeUpdater());
}

}  // namespace library
