#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/json.h"

namespace qx {

// How the import of the earlier product's accounts went; reported once. Without a server (statistic_log.h) nothing is
// kept. UI thread.
class UpdateStatistics {
 public:
  static UpdateStatistics* GetInstance() { return platform::Lazy<UpdateStatistics>::Get(); }

  void AddMigrationAccount(const std::string& name);
  void MigrationSucceeded(const std::string& name);
  // The user's answers when asked whether to go on.
  void CountContinue();
  void CountQuit();

  void Load(const shared::Json& stored);
  void Save(bool sent);
  shared::Json BuildRecord(bool for_report) const;

  void StartCheck();  // when an import has ended: reports now, and every minute until it has arrived
  void Check();

 private:
  void DoSend(const shared::Json& report);
  void DidSend(bool sent);

  struct Time {
    int64_t begin = 0, end = 0;  // seconds
  };
  std::vector<std::string> migration_accounts_, migration_succeed_accounts_;
  int32_t continue_count_ = 0, quit_count_ = 0;
  std::map<std::string, Time> times_;
  bool send_succeed_ = false, sending_ = false;
  platform::Timer timer_;
  platform::WeakBinder weak_;
};

}  // namespace qx
