#pragma once

#include "platform/base/observer_list.h"

namespace installer {

// A window that waits for the job. Called on the thread that added it.
class SetupObserver {
 public:
  virtual void OnSetupFinish(int result) = 0;
  virtual void OnProgress(int percent) = 0;

 protected:
  ~SetupObserver() = default;
};

// Carries progress and end of the job to the windows. Any thread.
class SetupNotifier {
 public:
  static SetupNotifier* GetInstance();
  void AddObserver(SetupObserver* observer) { observers_.Add(observer); }
  void RemoveObserver(SetupObserver* observer) { observers_.Remove(observer); }
  void NotifyProgress(int percent);
  void NotifySetupFinish(int result);

 private:
  platform::SharedObserverList<SetupObserver> observers_;
};

}  // namespace installer
