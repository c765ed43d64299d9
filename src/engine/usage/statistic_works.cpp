#include "engine/usage/statistic_works.h"

#include "engine/usage/action_statistics.h"
#include "engine/usage/daily_statistics.h"
#include "engine/usage/perf_stat.h"
#include "engine/usage/statistics.h"
#include "engine/usage/stored_stat.h"
#include "engine/usage/update_statistics.h"
#include "model/cache/accounts.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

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
