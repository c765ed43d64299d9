/*
 * Runs an import to its end and returns how it went, by observing the migration's notifications
 * while RunUntil keeps the loop going. Both functions set up their observer before Start, so that
 * no report is missed.
 */
#include "tests/engine_harness/import.h"

#include <gtest/gtest.h>

#include "engine/application/startup_state.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "tests/engine_harness/client.h"

namespace test {

std::string RunImport(Client* client, const std::string& folder, int reports) {
  bool ended = false;
  std::string failure;
  notify::MigrateNotificationDelegate observer;
  observer.OnMigrateProgress = [&](int stage, const std::string&, double) {
    client->TellStep();
    // With `reports` at 3 the waiting ends at the third report, though the import itself is not
    // stopped. With 0 the count goes to -1 and on, so only the end of the import counts.
    ended = ended || stage == migration::MigrationContext::kEnd || --reports == 0;
  };
  observer.OnMigrateFinished = [&](const shared::ErrorPtr& error) {
    ended = true;
    failure = shared::ToText(error);
  };
  const bool interrupted = qx::StartupState::GetInstance()->migration_pending;
  migration::MigrationManager::GetInstance()->Start(interrupted ? "" : folder,
                                                    {.mailboxes_imported = cache::UpdateMailboxes});
  return RunUntil([&] { return ended; }, 600'000) ? failure : "it did not end";
}

shared::ErrorPtr RunImport(const std::string& folder, migration::MigrationEvents events) {
  bool finished = false;
  shared::ErrorPtr error;
  notify::MigrateNotificationDelegate observer;
  observer.OnMigrateFinished = [&](const shared::ErrorPtr& reported) { error = reported; };
  observer.OnMigrateProgress = [&](int stage, const std::string&, double) {
    finished = finished || stage == notify::MigrateNotification::kFinishedState;
  };
  auto* const imports = migration::MigrationManager::GetInstance();
  imports->Start(folder, std::move(events));
  // The last report is not enough: the observer and the locals it writes to go away on return, so
  // the manager must have stopped as well.
  EXPECT_TRUE(RunUntil([&] { return (finished || error) && !imports->IsRunning(); }, 60000));
  return error;
}

}  // namespace test
