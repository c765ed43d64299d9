/*
 * Passes calls from other threads to the PushServiceCore as tasks on QX_MAIL. The lock covers only
 * the pointer; the core itself is used inside the tasks.
 */
#include "protocol/push/push_service.h"

#include "shared/thread_check.h"

namespace xqp {

void PushServiceHolder::Startup(const std::string& device_id) {
  shared::CheckThread(shared::QX_MAIL);
  std::lock_guard guard(lock_);
  if (core_) return;
  core_ = std::make_shared<PushServiceCore>(device_id);
}

void PushServiceHolder::Shutdown() {
  // Declared before the guard and so destroyed after it: the core ends with the lock already
  // released.
  std::shared_ptr<PushServiceCore> core;
  std::lock_guard guard(lock_);
  core.swap(core_);
}

void PushServiceHolder::Post(std::function<void(PushServiceCore& core)> task) {
  std::lock_guard guard(lock_);
  if (!core_) return;
  // A waiting task does not keep the core alive, and does nothing once it is gone.
  shared::PostTaskToMail([core = std::weak_ptr(core_), task = std::move(task)] {
    if (const auto alive = core.lock()) task(*alive);
  });
}

void PushServiceHolder::Subscribe(SubscribeType type, int64_t id) {
  Post([type, id](PushServiceCore& core) { core.Subscribe({type, id}); });
}

void PushServiceHolder::Unsubscribe(SubscribeType type, int64_t id) {
  Post([type, id](PushServiceCore& core) { core.Unsubscribe({type, id}); });
}

void PushServiceHolder::RefreshTokens() {
  Post([](PushServiceCore& core) { core.RefreshTokens(); });
}

void PushServiceHolder::RegisterClassifier(std::unique_ptr<PushMessageClassifier> classifier) {
  // std::function needs a copyable lambda, which one that holds a unique_ptr is not.
  Post([classifier = std::shared_ptr<PushMessageClassifier>(std::move(classifier))](PushServiceCore& core) {
    core.RegisterClassifier(classifier);
  });
}

}  // namespace xqp
