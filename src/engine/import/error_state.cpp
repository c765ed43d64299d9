/*
 * Turns the error that ended an import into one notification on the main thread, then lets the
 * import quit. For an account that asks its server first, a network error is narrowed to a failed
 * connection or a failed login. A failed connection is reported only after the network itself has
 * been checked, which may change the code once more.
 */
#include "engine/import/migration_states.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/net_util.h"
#include "shared/thread_manager.h"

namespace migration {
namespace {

void Report(const shared::ErrorPtr& error) {
  notify::MigrateNotification::GetList()->InvokeMigrateFinished(error);
}

void ReportNetError(const shared::Error& error) {
  shared::IsNetDisconnection([error](bool down) {
    auto result = std::make_shared<shared::Error>(error);
    // The description stays, so the account can still be told from it when the network is down.
    if (down) result->code = MigrationContext::kNoNetwork;
    Report(result);
  });
}

}  // namespace

bool IsOfNetwork(const shared::ErrorPtr& error) {
  return error->category == shared::Error::kNet && !shared::IsSignInError(error) &&
         mail::MeaningOf(error) != mail::Meaning::kLoginRefused;
}

void ErrorState::Run() {
  LOG(ERROR) << "Migration error: " << shared::ToText(error_);
  const AccountRecord* const account = context_->GetAccount();
  // A copy: the shared error_ keeps the category that IsOfNetwork tests, whatever is rewritten
  // here.
  auto error = std::make_shared<shared::Error>(*error_);
  const bool of_server = account && account->AsksServerFirst() && error->category == shared::Error::kNet;
  bool check_network = false;
  if (of_server) {
    check_network = IsOfNetwork(error_);
    error->category = shared::Error::kMigration;
    error->code = check_network ? MigrationContext::kCannotConnect : MigrationContext::kCannotLogIn;
    error->description =
        shared::JsonWrite(shared::Json::Object{{"account_id", account->qxId}, {"email", account->email}});
  }
  if (context_->is_late) context_->MigrateFinished();  // all but this has come, and it may take days
  shared::PostTaskToMain([error, check_network] { check_network ? ReportNetError(*error) : Report(error); });
  context_->quit_callback();
}

}  // namespace migration
