#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/base/weak.h"
#include "protocol/exchange/autodiscover.h"
#include "protocol/exchange/protocol_command_getter.h"
#include "protocol/exchange/provision.h"

namespace qx {

// With the category Net; another category tells of the client.
inline constexpr char kExchangeErrorDomain[] = "Account Detect Exchange Error Domain";
enum ExchangeProbeError : uint32_t {
  kExchangeNotFound = 1,  // by the address
  kExchangeTooOld = 2,    // or without a command that the client needs
  kExchangeLoginRefused = 3,
  kExchangeNoAnswer = 4,
  kExchangeNoPolicy = 5,
  kExchangeNoFolders = 6,
  kExchangeOtherHost = 7,  // which the description names, may have it: see login_hosts.h
};

// Tries an ActiveSync server with a real login: asks what it can do, accepts its policy, and sees that it serves the
// user. Many servers tell a device of each change to the folders once, so only for a new account they are listed here.
// UI thread; who destroys it hears nothing more, but not within the callback.
class ExchangeProbe {
 public:
  // Without an error: the server's settings as they work, for an account.
  using Callback = std::function<void(const shared::ErrorPtr& error, const as::ServerPtr& server)>;
  // With an empty url the server is found by the address, which is the user's name there.
  void Run(entity::ActiveSyncServerConfig server, Callback done);
  // Only whether the stored settings open the account. The error is the server's.
  void CheckLogin(const as::ServerPtr& server, Callback done);

 private:
  // The steps, in the order in which they run.
  void Autodiscover();
  void DidAutodiscover(as::AutoDiscover::Code code, const std::string& address, const std::string& server);
  void Options();
  void DidOptions(const shared::ErrorPtr& error, uint32_t commands, uint32_t versions);
  void Provision();
  void TryCommand();
  void DidTryCommand(int status, const shared::ErrorPtr& error);

  void Fail(ExchangeProbeError code, const std::string& description);
  void Finish(const shared::ErrorPtr& error);
  as::ServerPtr GetServer() const { return std::make_shared<const entity::ActiveSyncServerConfig>(server_); }

  entity::ActiveSyncServerConfig server_;
  Callback done_;
  bool only_login_ = false, has_account_ = true;
  std::unique_ptr<as::AutoDiscover> discovery_;
  std::unique_ptr<as::ProtocolCommandGetter> options_;
  std::unique_ptr<as::Provision> provision_;
  std::unique_ptr<as::ExchangeRequest> command_;
  platform::WeakBinder weak_;
};

}  // namespace qx
