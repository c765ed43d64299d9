#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "shared/json.h"

namespace qx {

// How long things take and how often they fail, reported every hour. Without a server (statistic_log.h) nothing is
// kept. UI thread.
class PerfStat {
 public:
  static PerfStat* GetInstance() { return platform::Lazy<PerfStat>::Get(); }

  void RecordStartupCost(int64_t process_start_ms);  // as platform::NowMs

  void RecordSetupAccount(const std::string& email, bool failed);
  void RecordFetchMail(const std::string& email, bool failed);
  void RecordContactSync(const std::string& email, bool failed);

  // `type`: of the account. `start`: platform::TicksMs when it began.
  void RecordVerifyAccountTime(const std::string& email, int type, int64_t start);
  void RecordFetchMailTime(const std::string& email, int type, int64_t start);
  void RecordSyncTime(const std::string& email, int type, int64_t start);

  void RecordHugeAttachUpload(int32_t size_kib, int32_t bytes_per_ms);

  void DelayStartScheduleReport();  // the switch "perf-report-time" gives other minutes: "delay:interval"
  void StartScheduleReport(int interval_minutes);
  void ScheduleReport();  // sends what there is, and forgets it whether it arrives or not
  shared::Json BuildRecord() const;

 private:
  struct Outcome {
    int32_t success = 0, failure = 0;
  };
  using Outcomes = std::map<std::string, Outcome>;
  using Costs = std::map<std::pair<std::string, int>, std::vector<int32_t>>;
  static void Count(Outcomes* outcomes, const std::string& email, bool failed);
  static void Measure(Costs* costs, const std::string& email, int type, int64_t start);

  struct Period {
    int32_t startup_cost = 0;
    Outcomes setups, fetches, contact_syncs;
    Costs verify_costs, fetch_costs, sync_costs;
    std::vector<std::vector<int32_t>> uploads;
  } period_;
  platform::Timer delay_, timer_;
};

}  // namespace qx
