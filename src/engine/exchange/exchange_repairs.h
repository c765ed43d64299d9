#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"
#include "protocol/exchange/autodiscover.h"
#include "protocol/exchange/protocol_command_getter.h"
#include "protocol/exchange/provision.h"

namespace qx {

// What makes the server of an account answer again when it refuses commands: it has moved, or has a new policy. What
// was found is stored. Commands that fail together wait for one repair. UI thread.
class ExchangeRepairs {
 public:
  static ExchangeRepairs* GetInstance() { return platform::Lazy<ExchangeRepairs>::Get(); }

  // failed: with which the command was refused. True: the account has other settings by now.
  using Callback = std::function<void(bool repaired)>;
  void ReProvision(int64_t account, const as::ServerPtr& failed, Callback done);
  // Where the server of the address is, and what it can do. At most once an hour: each try is a login, and servers lock
  // an account after a few that fail.
  void InterruptedAutodiscover(int64_t account, const as::ServerPtr& failed, Callback done);
  // The server has told its new address. One that is not encrypted does not follow one that is.
  void OnLocationChanged(int64_t account, const as::ServerPtr& failed, const std::string& url, Callback done);

 private:
  struct Repair {
    std::vector<Callback> waiting;
    std::unique_ptr<as::Provision> provision;
    std::unique_ptr<as::AutoDiscover> discovery;
    std::unique_ptr<as::ProtocolCommandGetter> options;
  };
  using Repairs = std::map<int64_t, Repair>;  // by account

  // Null: the answer is known, or comes with that of another.
  Repair* Begin(Repairs* repairs, int64_t account, const as::ServerPtr& failed, Callback done);
  void DidAutodiscover(int64_t account, const entity::ActiveSyncServerConfig& server);
  void End(Repairs* repairs, int64_t account, bool repaired);

  Repairs provisions_, discoveries_;
  std::map<int64_t, int64_t> discovered_at_;  // ticks, by account
  platform::WeakBinder weak_;
};

}  // namespace qx
