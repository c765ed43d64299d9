#pragma once

// Windows and flows count with qx::Statistics::IncreaseCount(key) and qx::PerfStat, without asking anything first. All
// reports leave by the one uploader. While nobody has set it there is no server: nothing is counted, stored or sent,
// and no timer runs. ActionStatistics reports yesterday's counts, DailyStatistics the accounts, PerfStat times and
// failures, UpdateStatistics an import.

#include <functional>
#include <string>

#include "shared/json.h"

// What all usage reports share: the way to the server, and their header. UI thread.
namespace qx {

struct StatisticLog {
  int kind = 5;
  std::string category = "VEDoviZod";
  std::string text;
};
using StatisticCompletion = std::function<void(bool sent)>;

// Reports hold the user's addresses and ids. Without an uploader there is no server, and then nothing is counted,
// stored or sent, and no timer runs. Whoever has a server sets it before the start-up works. It answers once, on the UI
// thread.
void SetStatisticUploader(std::function<void(const StatisticLog& log, StatisticCompletion done)> uploader);
bool HasStatisticServer();

void SendStatisticLog(const std::string& text, StatisticCompletion done);  // without a server: false

enum class StatisticLogType { kStartup, kDailyStatus, kAction, kPerformance };
shared::Json BuildStatisticHeader(StatisticLogType type);
void MergeStatisticHeader(StatisticLogType type, shared::Json* report);
void AddInstallationToReport(shared::Json* report);  // of the header: version, channel, user id, hardware address

}  // namespace qx
