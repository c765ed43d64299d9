#pragma once

#include <memory>

#include "engine/update/quorvane_updater.h"
#include "model/settings/services.h"

namespace qx {

// Logs how updates go on.
class AutoUpdateObserver final : public updater::QuorvaneUpdater::Observer {
 public:
  static AutoUpdateObserver* GetInstance() { return platform::Lazy<AutoUpdateObserver>::Get(); }

 private:
  friend class platform::Lazy<AutoUpdateObserver>;
  AutoUpdateObserver() { updater::QuorvaneUpdater::GetInstance()->AddObserver(this); }
  ~AutoUpdateObserver() { updater::QuorvaneUpdater::GetInstance()->RemoveObserver(this); }
  void OnStateChanged(int state, int error) override;
};

// Asks by itself: the first time a minute after the start, then every hour until something new is installed. Switches:
// "no-auto-update", "urgent-update" (after 5 seconds), "update-check-interval" (minutes, 1 to 1439). UI thread.
void ScheduleUpdate();

std::unique_ptr<Updater> MakeUpdater();

}  // namespace qx
