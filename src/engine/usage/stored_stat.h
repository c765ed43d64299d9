#pragma once

#include <cstdint>
#include <string>

#include "shared/json.h"

// What the statistics keep in app.db between two runs.
namespace qx {

inline constexpr char kTodayStatKey[] = "ur";    // Statistics
inline constexpr char kActionStatKey[] = "sd";   // ActionStatistics
inline constexpr char kDailyStatKey[] = "dy";    // DailyStatistics
inline constexpr char kUpdateStatKey[] = "upd";  // UpdateStatistics

shared::Json ReadStoredStat(const std::string& key);  // QX_DB; null: none, or no object, which is deleted
void WriteStoredStat(const std::string& key, const shared::Json& record);  // QX_DB
void PostStoredStat(const std::string& key, shared::Json record);          // any thread

// A stored time, in seconds, against now: by the local calendar.
enum class StatDay { kToday, kYesterday, kOther };
StatDay CompareWithToday(int64_t seconds);

}  // namespace qx
