#include "protocol/exchange/provision.h"

#include "platform/base/log.h"
#include "protocol/exchange/wbxml.h"

namespace as {
namespace {

constexpr char kPolicyType[] = "MS-EAS-Provisioning-WBXML";
constexpr char kNoKey[] = "0";

void AddDevice(WbxmlWriter* body) {
  body->Add("Settings:DeviceInformation", [&] {
    body->Add("Settings:Set", [&] {
      body->Add("Settings:Model", "QuorvanePC");
      body->Add("Settings:FriendlyName", "Quorvane");
    });
  });
}

}  // namespace

RequestBody ProvisionRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("Provision:Provision", [&] {
    if (phase == 1 && static_cast<uint32_t>(server->supported_version) >= kVersion14_1) AddDevice(&body);
    body.Add("Provision:Policies", [&] {
      body.Add("Provision:Policy", [&] {
        body.Add("Provision:PolicyType", kPolicyType);
        if (phase == 1) return;
        body.Add("Provision:PolicyKey", server->policy_key);
        body.Add("Provision:Status", 1);
      });
    });
  });
  return {kWbxmlType, body.Take()};
}

std::optional<ProvisionResponse> ProvisionRequestSerializer::Parse(std::string_view body) const {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("Provision:Provision")) return {};
  ProvisionResponse response;
  root->Read("Provision:Status", &response.status);
  response.remote_wipe = root->Find("Provision:RemoteWipe") != nullptr;
  if (Element* const device = root->Find("Settings:DeviceInformation")) {
    device->Read("Settings:Status", &response.device_information_status);
  }
  Element* const policies = root->Find("Provision:Policies");
  if (Element* const policy = policies ? policies->Find("Provision:Policy") : nullptr) {
    std::string type;
    policy->Take("Provision:PolicyType", &type);
    policy->Take("Provision:PolicyKey", &response.policy_key);
    policy->Read("Provision:Status", &response.policy_status);
    response.policy_type_recognised = type == kPolicyType;
  }
  return response;
}

void Provision::Start(Callback callback) {
  LOG(INFO) << "Exchange.Prepare Provision command for user " << server_->user;
  callback_ = std::move(callback);
  Send(1, kNoKey);
}

void Provision::Send(int phase, const std::string& policy_key) {
  auto server = std::make_shared<entity::ActiveSyncServerConfig>(*server_);
  server->policy_key = policy_key;
  const auto command = std::make_shared<ProvisionRequestSerializer>();
  command->server = server;
  command->phase = phase;
  const auto answer = [this, phase](std::shared_ptr<ProvisionResponse> response, const shared::ErrorPtr& error) {
    DidSend(phase, response.get(), error);
  };
  request_ = std::make_unique<ExchangeRequest>(command, answer);
  request_->Start();
}

void Provision::DidSend(int phase, const ProvisionResponse* answer, const shared::ErrorPtr& error) {
  if (answer && phase == 1 && !answer->policy_key.empty()) {
    LOG(INFO) << "Exchange.Provision phase 1 complete with a temporary policy key";
    return Send(2, answer->policy_key);
  }
  const Callback callback = std::move(callback_);  // it may destroy this object
  if (error) return callback("", error);
  if (!answer->policy_key.empty()) {
    LOG(INFO) << "Exchange.Provision phase 2 complete with the policy key";
    return callback(answer->policy_key, nullptr);
  }
  constexpr int kNoPolicy = 2;
  if (answer->status == 1 && answer->policy_status == kNoPolicy) return callback(kNoKey, nullptr);
  LOG(ERROR) << "Exchange.Provision cannot get policykey. Status: " << answer->status
             << " policy_status: " << answer->policy_status << " need remote wipe: " << answer->remote_wipe;
  callback("", shared::MakeNetError(static_cast<uint32_t>(answer->status), "Net", "Exchange.No policy key"));
}

}  // namespace as
