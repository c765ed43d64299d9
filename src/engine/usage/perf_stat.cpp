#include "engine/usage/perf_stat.h"

#include <charconv>

#include "engine/usage/statistic_log.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace qx {
namespace {

constexpr int64_t kMinuteMs = 60'000;

// What is no number leaves `minutes` as it is.
void ReadMinutes(std::string_view text, int* minutes) {
  std::from_chars(text.begin(), text.end(), *minutes);
}

}  // namespace

void PerfStat::RecordStartupCost(int64_t process_start_ms) {
  const int64_t cost = platform::NowMs() - process_start_ms;
  VLOG(1) << "Process startup costs " << cost << " ms";
  if (HasStatisticServer()) period_.startup_cost = cost;
}

void PerfStat::Count(Outcomes* outcomes, const std::string& email, bool failed) {
  if (!HasStatisticServer()) return;
  Outcome& outcome = (*outcomes)[email];
  ++(failed ? outcome.failure : outcome.success);
}

void PerfStat::Measure(Costs* costs, const std::string& email, int type, int64_t start) {
  if (HasStatisticServer()) (*costs)[{email, type}].push_back(platform::TicksMs() - start);
}

void PerfStat::RecordSetupAccount(const std::string& email, bool failed) {
  Count(&period_.setups, email, failed);
}

void PerfStat::RecordFetchMail(const std::string& email, bool failed) {
  Count(&period_.fetches, email, failed);
}

void PerfStat::RecordContactSync(const std::string& email, bool failed) {
  Count(&period_.contact_syncs, email, failed);
}

void PerfStat::RecordVerifyAccountTime(const std::string& email, int type, int64_t start) {
  Measure(&period_.verify_costs, email, type, start);
}

void PerfStat::RecordFetchMailTime(const std::string& email, int type, int64_t start) {
  Measure(&period_.fetch_costs, email, type, start);
}

void PerfStat::RecordSyncTime(const std::string& email, int type, int64_t start) {
  Measure(&period_.sync_costs, email, type, start);
}

void PerfStat::RecordHugeAttachUpload(int32_t size_kib, int32_t bytes_per_ms) {
  if (HasStatisticServer()) period_.uploads.push_back({size_kib, bytes_per_ms});
}

void PerfStat::DelayStartScheduleReport() {
  if (!HasStatisticServer()) return;
  int delay = 5, interval = 60;
  const std::string minutes = platform::CommandLine::ForProcess().Value("perf-report-time");
  ReadMinutes(minutes, &delay);
  if (const size_t colon = minutes.find(':'); colon != std::string::npos)
    ReadMinutes(minutes.substr(colon + 1), &interval);
  if (interval <= 0) {
    LOG(WARNING) << "Performance report interval was set to " << interval;
    interval = 1;
  }
  LOG(INFO) << "Delay start performance report in " << delay << "minutes. Schedule report interval: " << interval
            << "minutes";
  delay_.Start(std::max(delay, 0) * kMinuteMs, [this, interval] { StartScheduleReport(interval); });
}

void PerfStat::StartScheduleReport(int interval_minutes) {
  ScheduleReport();
  timer_.StartRepeating(interval_minutes * kMinuteMs, [this] { ScheduleReport(); });
}

void PerfStat::ScheduleReport() {
  shared::Json report = BuildRecord();
  if (report.members().empty()) return;
  period_ = {};
  MergeStatisticHeader(StatisticLogType::kPerformance, &report);
  LOG(INFO) << "Schedule report performance.";
  const std::string text = shared::JsonWrite(report);
  VLOG(2) << text;
  SendStatisticLog(text, [](bool sent) { LOG(INFO) << "Performance stat report result: " << sent; });
}

shared::Json PerfStat::BuildRecord() const {
  using Object = shared::Json::Object;
  shared::Json record = shared::Json::MakeObject();
  const auto add_outcomes = [&](const char* key, const Outcomes& outcomes) {
    shared::Json list;
    for (const auto& [email, outcome] : outcomes) {
      list.Add(Object{{"email", email}, {"success", outcome.success}, {"failure", outcome.failure}});
    }
    if (!outcomes.empty()) record.Set(key, std::move(list));
  };
  const auto add_costs = [&](const char* key, const Costs& costs) {
    shared::Json list;
    for (const auto& [account, ms] : costs) {
      list.Add(Object{{"email", account.first}, {"type", account.second}, {"cost", ms}});
    }
    if (!costs.empty()) record.Set(key, std::move(list));
  };
  if (period_.startup_cost != 0) record.Set("startup_time_cost", period_.startup_cost);
  add_outcomes("setup_account_failure", period_.setups);
  add_outcomes("fetch_mail_failure", period_.fetches);
  add_outcomes("contact_sync_failure", period_.contact_syncs);
  add_costs("verify_account_time_cost", period_.verify_costs);
  add_costs("fetch_mail_time_cost", period_.fetch_costs);
  add_costs("sync_time_cost", period_.sync_costs);
  if (!period_.uploads.empty()) record.Set("huge_attach_upload_rate", period_.uploads);
  return record;
}

}  // namespace qx
