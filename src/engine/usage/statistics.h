#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/usage/stat_account_info.h"
#include "entity/account.h"
#include "shared/json.h"

namespace qx {

// What the usage record tells of the windows.
struct StatDesktop {
  int screen_width = 0, screen_height = 0, scale_percent = 100;
  std::string skin;
};

// Counts how the client is used today; ActionStatistics reports it tomorrow. Callers need not ask whether there is a
// server (statistic_log.h): without one nothing is kept. UI thread.
class Statistics {
 public:
  // A key that is not in counter_keys.cpp is counted as well, but across the days.
  static void IncreaseCount(std::string_view key, int32_t delta = 1);
  static void SetCount(std::string_view key, int32_t value);
  static void SetValue(std::string_view key, bool value);
  static void SetText(std::string_view key, const std::string& text);
  static void CountAttachmentType(std::string_view file_name);

  static std::shared_ptr<StatAccountInfo> GetAccountStat(int64_t account_id);  // never null
  static void InitAccountStat(const entity::AccountKey& account);
  static void RemoveAccountStat(int64_t account_id);

  static void SetDesktop(std::function<StatDesktop()> desktop);

  static void Init();      // begins a day
  static void LoadStat();  // goes on with the stored day instead, whichever it is
  static void SaveStat();
  static int64_t GetDate();         // when the day began, in seconds
  static void CollectStatistics();  // what is not counted but looked up
  static shared::Json BuildRecord(bool for_report);
};

}  // namespace qx
