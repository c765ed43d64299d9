#include "engine/accounts/log_in.h"

#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"

namespace qx {

void LogIn(int64_t account, int priority, DoneCallback done) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return done(MakeNoAccountError("qx::LogIn"));
  if (!entity::TraitsOf(config->Type).keeps_folders) {
    return MailServer::Of(config->Type)->CheckLogin(*config, priority, std::move(done));
  }
  SyncFolders(
      account, priority,
      [done = std::move(done)](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& error) { done(error); });
}

}  // namespace qx
