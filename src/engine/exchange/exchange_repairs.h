#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"
#include "protocol/exchange/autodiscover.h"
#include "protocol/exchange/protocol_command_getter.h"
#include "protocol/exchange/provision.h"

namespace qx {

// What makes the server of an account answer again when it refuses commands: it has moved, or has a new policy. What
// was found is stored. Another host gets the login only when it belongs to the domain of the address, or the user has
// agreed. Commands that fail together wait for one repair, but not for the user. UI thread.
class ExchangeRepairs {
 public:
  static ExchangeRepairs* GetInstance() { return platform::Lazy<ExchangeRepairs>::Get(); }

  // failed: with which the command was refused. True: the account has other settings by now.
  using Callback = std::function<void(bool repaired)>;
  void ReProvision(int64_t account, const as::ServerPtr& failed, Callback done);
  // Where the server of the address is, and what it can do. At most once an hour: each try is a login, and servers lock
  // an account after a few that fail.
  void InterruptedAutodiscover(int64_t account, const as::ServerPtr& failed, Callback done);
  // The server has told its new address. One that is not encrypted does not follow one that is, and names no other
  // host.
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
  void DidAutodiscover(int64_t account, const as::ServerPtr& failed, as::AutoDiscover::Code code,
                       const std::string& address, const std::string& server);
  void DoOptions(int64_t account, const entity::ActiveSyncServerConfig& server);
  bool MayMoveTo(int64_t account, const entity::ActiveSyncServerConfig& failed, const std::string& host);
  void AskForHost(int64_t account, const std::string& host);
  void End(Repairs* repairs, int64_t account, bool repaired);

  Repairs provisions_, discoveries_;
  std::map<int64_t, int64_t> discovered_at_;             // ticks, by account
  std::set<std::pair<int64_t, std::string>> asked_for_;  // hosts, since the start
  platform::WeakBinder weak_;
};

}  // namespace qx
