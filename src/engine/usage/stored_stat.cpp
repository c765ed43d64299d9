#include "engine/usage/stored_stat.h"

#include <limits>

#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/app/stat_provider.h"

namespace qx {
namespace {

// Days since 1970 on the local calendar, whatever their lengths were.
int64_t LocalDayNumber(int64_t ms) {
  const platform::CalendarTime time = platform::ToLocal(ms);
  return platform::FromUtc({.year = time.year, .month = time.month, .day = time.day}) / 86'400'000;
}

}  // namespace

shared::Json ReadStoredStat(const std::string& key) {
  storage::StatProvider* provider = storage::GetStatProvider();
  if (!provider) return {};
  std::string text;
  shared::Json record = provider->Read(key, &text) ? shared::JsonRead(text) : shared::Json();
  if (record.IsObject()) return record;
  provider->Delete(key);
  return {};
}

void WriteStoredStat(const std::string& key, const shared::Json& record) {
  if (storage::StatProvider* provider = storage::GetStatProvider()) provider->Write(key, shared::JsonWrite(record));
}

void PostStoredStat(const std::string& key, shared::Json record) {
  shared::PostTaskToDb([key, record = std::move(record)] { WriteStoredStat(key, record); });
}

StatDay CompareWithToday(int64_t seconds) {
  if (seconds <= 0 || seconds > std::numeric_limits<uint32_t>::max()) return StatDay::kOther;
  const int64_t days = LocalDayNumber(platform::NowMs()) - LocalDayNumber(seconds * 1000);
  return days == 0 ? StatDay::kToday : days == 1 ? StatDay::kYesterday : StatDay::kOther;
}

}  // namespace qx
