#pragma once

// A rule that forwards leaves a job in that transaction; AutomatorCache works the jobs off. One ends, and its mail goes
// to the deleted ones, in one transaction after the SMTP server has taken the mail. A job waits while its server cannot
// be reached or refuses the login, and for five days while it says "later" (4xx). It is dropped when the mail is
// refused, or twice not confirmed; the mail stays then. What is forwarded carries a header by which no rule forwards it
// again, and automatic answers are never forwarded.

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "engine/rules/automator_runner.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Works off the stored jobs of one account, one at a time and the oldest first; MailFilterContext stores them. A job
// that could not reach its server stays, holds up no other, and comes again with the next pass: after a pause that
// grows, or when the account is kicked. After a refused password all wait for a kick. UI thread.
class AutomatorCache {
 public:
  // There may be jobs, or they may succeed now.
  static void Kick(int64_t account);

  explicit AutomatorCache(entity::AccountKey account) : account_(account) {}

 private:
  using Jobs = std::vector<entity::Automator>;

  // The steps, in the order in which they run.
  void Start();
  void Load();
  void DidLoad(const std::optional<Jobs>& jobs);
  void Next();
  void DidRun(const AutomatorRunner::Outcome& outcome);
  void RemoveRunAutomator();
  void EndPass();

  const entity::AccountKey account_;
  enum Status { kIdle, kLoading, kRemoving = 3, kRunning } status_ = kIdle;
  std::deque<entity::Automator> loaded_;
  entity::Automator current_;
  std::shared_ptr<AutomatorRunner> runner_;
  int64_t last_loaded_id_ = 0;
  bool again_ = false;             // a job that is stored during a pass may get an id that the pass has left behind
  bool retries_ = false;           // in this pass
  int64_t pause_ = 0;              // ms
  std::set<int64_t> unremovable_;  // jobs that are over, by their mails
  std::set<int64_t> unconfirmed_;  // jobs that may be done and get one more try, by their mails
  platform::Timer retry_timer_;
  platform::WeakBinder weak_;
};

}  // namespace qx
