#include "engine/accounts/log_in.h"

#include "engine/accounts/refused_logins.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "protocol/base/session_manager.h"

namespace qx {

void LetLoginBeTried(int64_t account) {
  RefusedLogins::GetInstance()->LetBeTried(account);
  if (const mail::SessionInfoPtr login = CreateReceivingSessionInfo(account)) {
    mail::SessionManager::GetInstance()->LetLoginBeTried(*login);
  }
}

void LogIn(int64_t account, int priority, DoneCallback done) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return done(MakeNoAccountError("qx::LogIn"));
  LetLoginBeTried(account);
  if (!entity::TraitsOf(config->Type).keeps_folders) {
    return MailServer::Of(config->Type)->CheckLogin(*config, priority, std::move(done));
  }
  SyncFolders(
      account, priority,
      [done = std::move(done)](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& error) { done(error); });
}

}  // namespace qx
