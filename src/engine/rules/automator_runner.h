#pragma once

#include <functional>
#include <memory>

#include "engine/rules/automator_job.h"
#include "entity/account.h"
#include "shared/error.h"

namespace qx {

// Does one job of the automator. UI thread; a deleted one tells nothing more.
class AutomatorRunner {
 public:
  struct Outcome {
    shared::ErrorPtr error;    // the job is to be tried again; null: it is over, done or not
    bool removed = false;      // its row is gone already, and its id may be another job's
    bool unconfirmed = false;  // in spite of the error it may be done
  };
  using Callback = std::function<void(const Outcome& outcome)>;

  virtual ~AutomatorRunner() = default;
  virtual void Run(Callback done) = 0;  // `done` must not delete the runner
};

}  // namespace qx
