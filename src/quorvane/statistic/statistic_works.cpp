/*
 * Loads the stored reports and starts the collecting of statistics. Loading reads on the calling
 * thread and fills the reports in later tasks on the main thread, so they are not yet filled when
 * it returns. Starting sets up every known account between Init and LoadStat.
 */
#include "quorvane/statistic/statistic_works.h"

#include "platform/base/time.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/statistic/action_statistics.h"
#include "quorvane/statistic/daily_statistics.h"
#include "quorvane/statistic/perf_stat.h"
#include "quorvane/statistic/statistics.h"
#include "quorvane/statistic/stored_stat.h"
#include "quorvane/statistic/update_statistics.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

// A stored value that is not an object is passed over, and the report keeps its present state.
template <class Report>
void LoadReport(const std::string& key) {
  shared::Json stored = ReadStoredStat(key);
  if (stored.IsObject()) shared::PostTaskToMain([stored = std::move(stored)] { Report::GetInstance()->Load(stored); });
}

}  // namespace

void LoadStatisticsInfo() {
  LoadReport<DailyStatistics>(kDailyStatKey);
  LoadReport<ActionStatistics>(kActionStatKey);
  LoadReport<UpdateStatistics>(kUpdateStatKey);
}

void StartStatistics() {
  PerfStat::GetInstance()->RecordStartupCost(platform::ProcessStartMs());
  PerfStat::GetInstance()->DelayStartScheduleReport();
  DailyStatistics::GetInstance()->StartDailyCheck();
  DailyStatistics::GetInstance()->SendStartupStat();
  ActionStatistics::GetInstance()->StartTimer();
  Statistics::Init();
  for (const entity::AccountKey& account : cache::GetAccountKeys()) Statistics::InitAccountStat(account);
  Statistics::LoadStat();
}

}  // namespace qx
