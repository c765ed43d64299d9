#include "engine/usage/action_statistics.h"

#include <algorithm>
#include <charconv>

#include "engine/usage/statistic_log.h"
#include "engine/usage/statistics.h"
#include "engine/usage/stored_stat.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"

namespace qx {
namespace {

std::string GetTestSwitch() {
  return platform::CommandLine::ForProcess().Value("test-action-stat");
}

// The following on QX_DB.
void StoreReport(shared::Json report) {
  if (storage::CalendarProvider* calendar = storage::GetCalendarProvider()) {
    report.Set("stat_calendar_event_count", shared::Json::Number(calendar->CountEvents()));
    report.Set("stat_calendar_remind_event_count", shared::Json::Number(calendar->CountEventsWithAlarm()));
    report.Set("stat_calendar_recur_event_count", shared::Json::Number(calendar->CountRecurringEvents()));
  }
  WriteStoredStat(kActionStatKey, report);
}

std::string ReadReport() {
  shared::Json report = ReadStoredStat(kActionStatKey);
  report.Remove("date");
  report.Remove("status");
  return shared::JsonWrite(report);
}

void MarkReportSent() {
  shared::Json report = ReadStoredStat(kActionStatKey);
  if (report.IsNull()) return;
  report.Set("status", 1);
  WriteStoredStat(kActionStatKey, report);
}

}  // namespace

void ActionStatistics::Load(const shared::Json& stored) {
  stored.Get("date", &date_);
  sent_ = stored.Get("status", 0) == 1;
}

void ActionStatistics::StartTimer() {
  if (!HasStatisticServer()) return;
  int minutes = 5;
  if (const std::string value = GetTestSwitch(); !value.empty()) {
    minutes = 1;
    std::from_chars(value.data(), value.data() + value.size(), minutes);
    minutes = std::max(minutes, 1);
    LOG(INFO) << "Action Stat Timer interval minutes: " << minutes;
  }
  timer_.StartRepeating(int64_t{minutes} * 60'000, [this] {
    CheckUpdateDB();
    CheckDaily();
  });
}

void ActionStatistics::CheckUpdateDB() {
  if (!HasStatisticServer()) return;
  const StatDay day = CompareWithToday(Statistics::GetDate());
  LOG(INFO) << "CheckUpdateDB" << static_cast<int>(day);
  if (day == StatDay::kYesterday) LoadDBAndSave();
  if (day != StatDay::kToday) Statistics::Init();
  Statistics::SaveStat();
}

void ActionStatistics::LoadDBAndSave() {
  Statistics::CollectStatistics();  // Init has set these counts to 0, too
  shared::Json report = Statistics::BuildRecord(true);
  report.Set("status", 0);
  MergeStatisticHeader(StatisticLogType::kAction, &report);
  date_ = Statistics::GetDate();
  sent_ = sending_ = false;
  weak_.Invalidate();
  shared::PostTaskToDb([report = std::move(report)] { StoreReport(report); });
}

void ActionStatistics::CheckDaily() {
  if (!HasStatisticServer()) return;
  const bool due = CompareWithToday(date_) == StatDay::kYesterday && !sent_ && !sending_;
  LOG(INFO) << "Action Daily:" << due;
  if (due) SendActionStat();
}

void ActionStatistics::SendActionStat() {
  sending_ = shared::PostTaskForResult(shared::QX_DB, ReadReport,
                                       weak_.Bind([this](const std::string& text) { DidReadActionStat(text); }));
}

void ActionStatistics::DidReadActionStat(const std::string& text) {
  if (text.empty()) return DidSendActionStat(false);
  if (!GetTestSwitch().empty()) LOG(INFO) << "SendActionStat: " << text;
  SendStatisticLog(text, weak_.Bind([this](bool sent) { DidSendActionStat(sent); }));
}

void ActionStatistics::DidSendActionStat(bool sent) {
  LOG(INFO) << "DidSendActionStat: Did " << sent;
  sending_ = false;
  sent_ = sent;
  if (sent) shared::PostTaskToDb(MarkReportSent);
}

}  // namespace qx
