/*
 * Runs passes over the stored jobs of an account. Start resets the pass, Load fetches a page on
 * QX_DB, Next takes one job from it, and DidRun or RemoveRunAutomator leads back to Next until a
 * load brings nothing and EndPass closes. status_ is idle just between passes, which keeps two
 * from running at once. Results from QX_DB and from the runner come back through weak_, and
 * current_ stays the job at hand until Next replaces it.
 */
#include "engine/rules/automator_cache.h"

#include <algorithm>
#include <map>

#include "engine/frame/flow_manager.h"
#include "engine/frame/mail_server.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/queue_providers.h"

namespace qx {
namespace {

constexpr int kJobsAtOnce = 100;
constexpr int64_t kFirstPause = 2'000, kLongestPause = 600'000;  // ms

struct Registry final : FlowScheduler {
  void OnAccountEvent(const entity::AccountMeta& account) override { caches.erase(account.id); }
  std::map<int64_t, AutomatorCache> caches;
};

storage::AutomatorProvider* GetProvider(int64_t account) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  return storage ? storage->automator_provider() : nullptr;
}

std::shared_ptr<AutomatorRunner> MakeRunner(const entity::AccountKey& account, const entity::Automator& job) {
  if (job.Type != kForwardJob) return nullptr;
  auto made = MailServer::Of(account.kind)->MakeForwardRunner(account, job);
  if (made.refusal) LOG(ERROR) << "AutomatorCache drops a job of account " << account.id << ": " << made.refusal;
  return std::move(made.flow);
}

}  // namespace

void AutomatorCache::Kick(int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // try_emplace keeps an existing entry with its status, so a kick during a pass reaches that pass
  // and starts no second one beside it.
  if (meta) FlowManager::GetInstance()->Get<Registry>()->caches.try_emplace(account, meta->key()).first->second.Start();
}

void AutomatorCache::Start() {
  // Three kicks during a pass give one more pass: EndPass sets kIdle before it calls Start, which
  // then clears the flag.
  again_ = status_ != kIdle;
  if (again_) {
    LOG(INFO) << "AutomatorCache is running with status " << int{status_} << ", account " << account_.id;
    return;
  }
  retry_timer_.Stop();
  retries_ = false;
  last_loaded_id_ = 0;
  Load();
}

void AutomatorCache::Load() {
  LOG(INFO) << "AutomatorCache load " << last_loaded_id_ << ", account " << account_.id;
  status_ = kLoading;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_.id, after = last_loaded_id_] {
        storage::AutomatorProvider* const provider = GetProvider(account);
        Jobs jobs;
        // nullopt is a failure and brings a retry; an empty list means that no job is left after
        // this id.
        return provider && provider->Load(after, kJobsAtOnce, &jobs) ? std::optional(jobs) : std::nullopt;
      },
      weak_.Bind([this](const std::optional<Jobs>& jobs) { DidLoad(jobs); }));
}

void AutomatorCache::DidLoad(const std::optional<Jobs>& jobs) {
  if (!jobs) {
    LOG(ERROR) << "AutomatorCache load failure. " << account_.id;
    retries_ = true;
  }
  if (!jobs || jobs->empty()) return EndPass();
  loaded_.assign(jobs->begin(), jobs->end());
  // 250 jobs come as 100, 100 and 50, and a fourth, empty load ends the pass. This needs the ids
  // in rising order.
  last_loaded_id_ = jobs->back().Id;
  Next();
}

void AutomatorCache::Next() {
  if (loaded_.empty()) return Load();
  LOG(INFO) << "AutomatorCache run. " << account_.id;
  current_ = std::move(loaded_.front());
  loaded_.pop_front();
  // A job that is over but whose row could not be deleted is not run again, which could forward
  // the mail twice; it goes straight to another try at removal.
  runner_ = unremovable_.contains(current_.MailId) ? nullptr : MakeRunner(account_, current_);
  if (!runner_) return RemoveRunAutomator();
  status_ = kRunning;
  runner_->Run([this](const AutomatorRunner::Outcome& outcome) {
    // DidRun lets go of runner_, so it must not run inside the runner's own callback.
    shared::PostTaskToMain(weak_.Bind([this, outcome] { DidRun(outcome); }));
  });
}

void AutomatorCache::DidRun(const AutomatorRunner::Outcome& outcome) {
  runner_ = nullptr;
  if (!outcome.error) return outcome.removed ? Next() : RemoveRunAutomator();
  LOG(ERROR) << "AutomatorCache run error " << outcome.error;
  // A server that delivers and never says so would bring the receiver a copy with every pass.
  if (outcome.unconfirmed && !unconfirmed_.insert(current_.MailId).second) return RemoveRunAutomator();
  if (mail::IsSignInError(outcome.error) || mail::MeaningOf(outcome.error) == mail::Meaning::kLoginRefused) {
    // Servers lock out who insists on a wrong password.
    loaded_.clear();
    // Failures earlier in this pass would otherwise start the timer, and the refused password
    // would be tried again.
    retries_ = false;
    return EndPass();
  }
  retries_ = true;
  Next();
}

void AutomatorCache::RemoveRunAutomator() {
  status_ = kRemoving;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_.id, id = current_.Id] {
        storage::AutomatorProvider* const provider = GetProvider(account);
        return provider && provider->Remove(id);
      },
      weak_.Bind([this](bool removed) {
        if (!removed) {
          LOG(ERROR) << "AutomatorCache remove failure. " << account_.id;
          unremovable_.insert(current_.MailId);
        }
        Next();
      }));
}

void AutomatorCache::EndPass() {
  status_ = kIdle;
  if (again_) return Start();
  LOG(INFO) << "AutomatorCache empty. Quit. " << account_.id;
  // The pauses are 2, 4, 8 seconds and so on up to 512, then 600; a pass that leaves nothing to
  // retry sets the pause back to 0.
  pause_ = retries_ ? std::clamp(2 * pause_, kFirstPause, kLongestPause) : 0;
  if (retries_) retry_timer_.Start(pause_, [this] { Start(); });
}

}  // namespace qx
