#include "engine/usage/daily_statistics.h"

#include "engine/usage/statistic_log.h"
#include "engine/usage/stored_stat.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace qx {

void DailyStatistics::Load(const shared::Json& stored) {
  stored.Get("date", &date_);
  sent_ = stored.Get("status", 0) == 1;
}

void DailyStatistics::SendStartupStat() {
  if (!HasStatisticServer()) return;
  SendStatisticLog(shared::JsonWrite(BuildStatisticHeader(StatisticLogType::kStartup)),
                   [](bool sent) { LOG(INFO) << "SendStartupStat did " << sent; });
}

void DailyStatistics::SendNewAccount(const std::string& email) {
  if (!HasStatisticServer()) return;
  LOG(INFO) << "SendNewAccount do";
  shared::Json report = BuildStatisticHeader(StatisticLogType::kDailyStatus);
  report.Set("accounts", shared::Json::Array{email});
  SendStatisticLog(shared::JsonWrite(report), [](bool sent) { LOG(INFO) << "SendNewAccount did " << sent; });
}

void DailyStatistics::StartDailyCheck() {
  constexpr int64_t kCheckMs = 5 * 60'000;
  if (HasStatisticServer()) timer_.StartRepeating(kCheckMs, [this] { Check(); });
}

void DailyStatistics::Check() {
  if (!HasStatisticServer() || sending_) return;
  if (CompareWithToday(date_) != StatDay::kToday) sent_ = false;
  if (!sent_) SendTotalAccounts();
}

void DailyStatistics::SendTotalAccounts() {
  date_ = platform::NowSeconds();
  sending_ = true;
  LOG(INFO) << "SendTotalAccounts: Do";
  SendStatisticLog(shared::JsonWrite(BuildStatisticHeader(StatisticLogType::kDailyStatus)),
                   weak_.Bind([this](bool sent) { DidSendStat(sent); }));
}

void DailyStatistics::DidSendStat(bool sent) {
  LOG(INFO) << "DidSendStat: Did " << sent;
  sending_ = false;
  sent_ = sent;
  Save();
}

void DailyStatistics::Save() {
  PostStoredStat(kDailyStatKey,
                 shared::Json::Object{{"date", shared::Json::Number(date_)}, {"status", int32_t{sent_}}});
}

}  // namespace qx
