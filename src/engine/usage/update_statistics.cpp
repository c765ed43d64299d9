#include "engine/usage/update_statistics.h"

#include <algorithm>

#include "engine/usage/statistic_log.h"
#include "engine/usage/stored_stat.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace qx {

using shared::Json;

void UpdateStatistics::AddMigrationAccount(const std::string& name) {
  if (!HasStatisticServer() || std::ranges::count(migration_accounts_, name) > 0) return;
  migration_accounts_.push_back(name);
  times_[name].begin = platform::NowSeconds();
}

void UpdateStatistics::MigrationSucceeded(const std::string& name) {
  const auto time = times_.find(name);
  if (time == times_.end()) return;
  migration_succeed_accounts_.push_back(name);
  time->second.end = platform::NowSeconds();
}

void UpdateStatistics::CountContinue() {
  if (HasStatisticServer()) ++continue_count_;
}

void UpdateStatistics::CountQuit() {
  if (HasStatisticServer()) ++quit_count_;
}

void UpdateStatistics::Load(const Json& stored) {
  send_succeed_ = stored.Get("send_succeed", 0) == 1;
  stored.Get("migration_accounts", &migration_accounts_);
  stored.Get("migration_succeed_accounts", &migration_succeed_accounts_);
  stored.Get("continue_migrate_count", &continue_count_);
  stored.Get("quit_migrate_count", &quit_count_);
  const Json* times = stored.Find("migration_time");
  if (!times) return;
  for (const Json& time : times->items()) {
    times_[time.Get("name", std::string())] = {time.Get("begin", int64_t{0}), time.Get("end", int64_t{0})};
  }
}

void UpdateStatistics::Save(bool sent) {
  if (!HasStatisticServer()) return;
  Json stored = BuildRecord(false);
  stored.Set("send_succeed", int32_t{sent});
  PostStoredStat(kUpdateStatKey, std::move(stored));
}

Json UpdateStatistics::BuildRecord(bool for_report) const {
  Json times = Json::MakeArray();
  for (const auto& [name, time] : times_) {
    times.Add(Json::Object{{"name", name}, {"begin", Json::Number(time.begin)}, {"end", Json::Number(time.end)}});
  }
  Json record = Json::Object{{"migration_succeed_accounts", migration_succeed_accounts_},
                             {"continue_migrate_count", continue_count_ > 0 ? 1 : 0},
                             {"quit_migrate_count", quit_count_},
                             {"migration_time", std::move(times)}};
  if (for_report) {
    AddInstallationToReport(&record);
    record.Set("log-type", "update");
  } else {
    record.Set("migration_accounts", migration_accounts_);
  }
  return record;
}

void UpdateStatistics::StartCheck() {
  if (!HasStatisticServer()) return;
  if (migration_succeed_accounts_.empty()) LOG(INFO) << "update stat: migration succeed accounts empty";
  if (send_succeed_) return;
  constexpr int64_t kRetryMs = 60'000;
  timer_.StartRepeating(kRetryMs, [this] { Check(); });
  Check();
}

void UpdateStatistics::Check() {
  LOG(INFO) << "UpdateStat Check";
  if (HasStatisticServer() && !send_succeed_ && !sending_) DoSend(BuildRecord(true));
}

void UpdateStatistics::DoSend(const Json& report) {
  LOG(INFO) << "DoSend update stat";
  sending_ = true;
  SendStatisticLog(shared::JsonWrite(report), weak_.Bind([this](bool sent) { DidSend(sent); }));
}

void UpdateStatistics::DidSend(bool sent) {
  LOG(INFO) << "Update stat send " << sent;
  sending_ = false;
  send_succeed_ = sent;
  Save(sent);
  if (sent) timer_.Stop();
}

}  // namespace qx
