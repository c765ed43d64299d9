#pragma once

#include <functional>
#include <memory>
#include <string>

#include "protocol/exchange/exchange_request.h"

namespace as {

struct ProvisionResponse {
  int status = 1;
  std::string policy_key;
  int device_information_status = 1, policy_status = 1;
  bool remote_wipe = false;  // nothing is wiped
  bool policy_type_recognised = false;
};

struct ProvisionRequestSerializer : CommandSerializer<ProvisionResponse> {
  Command command() const override { return kProvision; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  int phase = 1;  // 1 asks for the policy, 2 accepts the one whose key the server's settings have
};

// Gets the key that each later command must name. It goes with the device id of `server`, which therefore must be that
// of the account. Lives on the thread that starts it; who destroys it hears nothing more, and the callback may do so.
class Provision {
 public:
  // Without an error the key is that of the server's policy, "0" when it has none.
  using Callback = std::function<void(const std::string& policy_key, const shared::ErrorPtr& error)>;

  explicit Provision(ServerPtr server) : server_(std::move(server)) {}
  void Start(Callback callback);  // answers later, once

 private:
  void Send(int phase, const std::string& policy_key);
  void DidSend(int phase, const ProvisionResponse* answer, const shared::ErrorPtr& error);

  const ServerPtr server_;
  Callback callback_;
  std::unique_ptr<ExchangeRequest> request_;
};

}  // namespace as
