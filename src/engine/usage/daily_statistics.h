#pragma once

#include <cstdint>
#include <string>

#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/json.h"

namespace qx {

// Reports which accounts there are: at each start, when one is added, and once a day. Only the last is tried again.
// Without a server (statistic_log.h) it does nothing. UI thread.
class DailyStatistics {
 public:
  static DailyStatistics* GetInstance() { return platform::Lazy<DailyStatistics>::Get(); }

  void Load(const shared::Json& stored);
  void SendStartupStat();
  void SendNewAccount(const std::string& email);
  void StartDailyCheck();
  void Check();  // every five minutes

 private:
  void SendTotalAccounts();
  void DidSendStat(bool sent);
  void Save();

  int64_t date_ = 0;  // of the last daily report, in seconds
  bool sent_ = false, sending_ = false;
  platform::Timer timer_;
  platform::WeakBinder weak_;
};

}  // namespace qx
