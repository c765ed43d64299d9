#pragma once

#include <string>

#include "platform/base/observer_list.h"

namespace platform {

class SessionObserver {
 public:
  virtual ~SessionObserver() = default;
  virtual void OnSaveRequested() {}    // the session may be about to end: save, then go on
  virtual void OnSessionEnding() {}    // it ends, or somebody asks the process to: quit. May come more than once
  virtual void OnSessionSleeping() {}  // the machine is about to sleep
  virtual void OnSessionResumed() {}   // after sleep
  virtual void OnTimeChanged() {}      // clock set or zone changed
};

// The first call begins to watch; from then on SIGTERM, SIGINT and SIGHUP end the process only through an observer.
SharedObserverList<SessionObserver>& SessionObservers();

// UI, at start: the desktop then waits for us, a few seconds. False: it cannot, and only the signals remain.
bool HoldSessionEnd(const std::string& reason);
void ReleaseSessionEnd();  // everything is saved

// The same for each sleep of the machine. It blocks; once released it is to be held anew after the sleep.
bool HoldSleep(const std::string& reason);
void ReleaseSleep();

}  // namespace platform
