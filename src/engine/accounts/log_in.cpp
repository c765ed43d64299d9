#include "engine/accounts/log_in.h"

#include "engine/accounts/refused_logins.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "protocol/base/session_manager.h"
#include "protocol/smtp/smtp_operations.h"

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

void CheckSending(int64_t account, DoneCallback done) {
  constexpr int kPriority = 1;
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return done(MakeNoAccountError("qx::CheckSending"));
  if (entity::TraitsOf(config->Type).files_sent_mails) {  // it sends them itself
    return SyncFolders(
        account, kPriority,
        [done = std::move(done)](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& error) { done(error); });
  }
  if (!config->SMTPServerConfig) return done(shared::MakeLogicError(0, "qx::CheckSending", "There is no server."));
  auto operation =
      std::make_shared<mail::SMTPCheckAccountOperation>(CreateSMTPSessionInfo(*config->SMTPServerConfig), kPriority);
  operation->WaitForTurn();
  operation->SetCallback([done = std::move(done)](const shared::ErrorPtr& error, mail::Nothing) { done(error); });
  mail::GetSMTPOperationManager()->Add(std::move(operation));
}

}  // namespace qx
