#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/exchange/account_turns.h"
#include "engine/exchange/exchange_command.h"
#include "entity/mailbox.h"
#include "platform/base/timer.h"
#include "protocol/exchange/mail_commands.h"

namespace qx {

// The server tells at once what happens there.
bool IsWatched(const entity::Mailbox& mailbox);

// Keeps one request waiting at the server of an account, which answers when something happens in the folders whose new
// mail is announced. They are brought into step then, and only after that the next one waits: the server would tell of
// the same again. What fails is tried again, later and later. UI thread.
class ActiveSyncPing {
 public:
  explicit ActiveSyncPing(int64_t account);
  void Start();  // again: at once, and with all folders

 private:
  // The steps, in the order in which they run.
  void DoPing();
  void Send(const as::PingRequestSerializer& command);
  void DidPing(const std::shared_ptr<as::PingResponse>& answer, const shared::ErrorPtr& error);
  void BringIntoStep(std::set<std::string> changed);
  void DidBringIntoStep(const shared::ErrorPtr& error);
  void DidSyncFolders(const shared::ErrorPtr& error);
  void GoOn();
  void DelayDoPing();
  void Wait(int64_t ms);

  static constexpr int kLongestInterval = 900;
  bool ShortenInterval();

  const int64_t account_;
  std::vector<std::string> folders_;  // that the server watches
  std::set<std::string> listed_;      // since the start
  size_t most_folders_;
  int interval_ = kLongestInterval;           // seconds, unless the server wants another
  int retry_delay_ = 10;                      // seconds
  int quick_answers_ = 0;                     // one after the other
  int64_t started_at_ = 0;                    // ticks
  AccountTurns::Turn turn_;                   // while a request begins
  std::unique_ptr<ExchangeCommand> command_;  // null: nobody waits
  platform::Timer timer_;
  platform::WeakBinder weak_;
};

}  // namespace qx
