#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/import/migration_context.h"
#include "model/settings/services.h"
#include "platform/base/exit_manager.h"
#include "platform/base/thread.h"

namespace migration {

// One run of the machine, from its first state until one ends it. Made, started and destroyed on the UI thread.
class Migration {
 public:
  // `ended` is called on the UI thread when the machine has stopped by itself.
  Migration(ContextPtr context, StatePtr first, std::function<void()> ended);
  ~Migration();  // stops it behind the mail that it reads, and waits for that
  bool Run();

 private:
  void Step(StatePtr next);

  const ContextPtr context_;
  const std::function<void()> ended_;
  StatePtr state_;  // of the import's thread, once that runs
  platform::WeakBinder binder_;
  platform::Thread thread_;
};

// The import that runs, if any. UI thread.
class MigrationManager {
 public:
  static MigrationManager* GetInstance() { return platform::Lazy<MigrationManager>::Get(); }

  // From the earlier product's data folder; "" goes on with what was interrupted. In place of one that has stopped.
  void Start(const std::string& path, MigrationEvents events);
  bool IsRunning() const { return running_; }
  void Quit();
  void GoOn();  // with an unfinished one, if there is any, when another has come to nothing in its place
  // The user does without what lies in this folder: its accounts are like any others from now on. The rest goes on.
  void GiveUp(const std::string& folder);

 private:
  bool running_ = false;
  MigrationEvents events_;  // of the last start
  std::unique_ptr<Migration> migration_;
  platform::WeakBinder to_start_;
};

// The user has seen what could not be taken over; until then each start tells him.
void ForgetLosses();

std::unique_ptr<qx::DataImport> MakeDataImport();

}  // namespace migration
