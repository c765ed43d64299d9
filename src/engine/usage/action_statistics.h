#pragma once

#include <cstdint>
#include <string>

#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/json.h"

namespace qx {

// Keeps the day of Statistics stored, and reports it on the day after, until it has arrived. A day that lies further
// back is dropped. Without a server (statistic_log.h) it does nothing. UI thread.
class ActionStatistics {
 public:
  static ActionStatistics* GetInstance() { return platform::Lazy<ActionStatistics>::Get(); }

  void Load(const shared::Json& stored);
  void StartTimer();  // every five minutes, or as many as the switch "test-action-stat" says: the next two
  void CheckUpdateDB();
  void CheckDaily();

 private:
  void LoadDBAndSave();
  void SendActionStat();
  void DidReadActionStat(const std::string& text);
  void DidSendActionStat(bool sent);

  int64_t date_ = 0;  // of the stored report, in seconds
  bool sent_ = false, sending_ = false;
  platform::Timer timer_;
  platform::WeakBinder weak_;  // of the stored report: a late answer about an older one does not count
};

}  // namespace qx
