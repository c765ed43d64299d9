#include "install/setup_notifier.h"

#include "platform/base/exit_manager.h"

namespace installer {

SetupNotifier* SetupNotifier::GetInstance() {
  return platform::Lazy<SetupNotifier>::Get();
}

void SetupNotifier::NotifyProgress(int percent) {
  observers_.Notify([percent](SetupObserver& observer) { observer.OnProgress(percent); });
}

void SetupNotifier::NotifySetupFinish(int result) {
  observers_.Notify([result](SetupObserver& observer) { observer.OnSetupFinish(result); });
}

}  // namespace installer
