#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/exchange/account_turns.h"
#include "engine/exchange/exchange_command.h"
#include "protocol/exchange/mail_commands.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Asks the server of an account whether it has mails where they were last. UI thread; who destroys it hears nothing
// more.
class MailFinder {
 public:
  struct Answer {
    std::vector<storage::ServerPlace> found, missing;  // of others it has said nothing that counts
  };
  using Callback = std::function<void(const shared::ErrorPtr& error, const Answer& answer)>;
  static bool CanAsk(int64_t account);  // not every server has such a command
  void Run(int64_t account, std::vector<storage::ServerPlace> places, Callback done);

 private:
  void DoAsk();
  void DidAsk(const std::vector<storage::ServerPlace>& asked, const as::FindMailsResponse& response);

  int64_t account_ = 0;
  std::vector<storage::ServerPlace> places_;  // still to be asked for
  Answer answer_;
  Callback done_;
  AccountTurns::Turn turn_;
  ExchangeCommand command_;
  platform::WeakBinder weak_;
};

}  // namespace qx
