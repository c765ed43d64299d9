#include "protocol/channel/locate_manager.h"

#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/locate_request.h"
#include "shared/service_settings.h"
#include "shared/text.h"

namespace xqp {
namespace {

constexpr int32_t kServiceWithFixedAddress = 127;

// Where the locate service itself may be, in the order in which it is tried.
std::vector<std::vector<std::string>> GetSources() {
  const std::vector<std::string> name = {shared::GetServiceText("channel.locate_name")},
                                 addresses = shared::GetServiceTexts("channel.locate_addresses"),
                                 last = {shared::GetServiceText("channel.locate_last_address")};
  return {name, addresses, last, addresses, last};
}

const std::string& PickOne(const std::vector<std::string>& hosts) {
  return hosts[platform::Random64() % hosts.size()];
}

}  // namespace

std::vector<std::string> SplitAddress(const std::string& address) {
  const size_t colon = address.ends_with(']') ? address.npos : address.rfind(':');
  if (colon == address.npos) return {address + ":80"};
  std::vector<std::string> hosts;
  for (const std::string_view port : shared::SplitAndTrim(std::string_view(address).substr(colon + 1), ',')) {
    hosts.push_back(address.substr(0, colon + 1).append(port));
  }
  return hosts;
}

void LocateManager::Locate(const ChannelKey& key, Callback callback) {
  if (const auto found = located_.find(key); found != located_.end()) return callback(PickOne(found->second));
  if (key.service == kServiceWithFixedAddress) return callback(shared::GetServiceText("channel.service_127_address"));
  std::vector<Callback>& callbacks = pending_[key];
  callbacks.push_back(std::move(callback));
  if (callbacks.size() == 1) TrySource(key, 0);
}

void LocateManager::TrySource(const ChannelKey& key, size_t source) {
  const auto sources = GetSources();
  while (source < sources.size() && (sources[source].empty() || sources[source][0].empty())) ++source;
  if (source >= sources.size()) {
    LOG(WARNING) << "LocateManager locate fatal, type " << key.service << ", user " << key.user_key;
    return Finish(key, {});
  }
  LOG(INFO) << "LocateManager try to locate from " << source << ", type " << key.service << ", user " << key.user_key;
  RequestParam param(kLocateService);
  param.user_key = key.user_key;
  if (source > 0) param.acquire_flags = kCreateChannel;  // an open one leads to who has just refused
  const auto request =
      std::make_shared<LocateRequest>(param, std::vector<LocateQuery>{{.srvids = {key.service}, .user = key.user_key}});
  request->SetResponse(std::make_shared<LocateResponse>());
  request->Start(PickOne(sources[source]),
                 weak_.Bind([this, key, source](RequestStatus status, const std::shared_ptr<JsonResult>& result) {
                   DidTry(key, source, status, *result);
                 }));
}

void LocateManager::DidTry(const ChannelKey& key, size_t source, RequestStatus status, const JsonResult& result) {
  if (!pending_.contains(key)) return;
  if (status != RequestStatus::kSuccess) {
    const bool again =
        status == RequestStatus::kFailed && platform::GetConnectionType() != platform::ConnectionType::kNone;
    LOG(ERROR) << "LocateManager locate failure" << (again ? ", try again" : "") << ", user " << key.user_key
               << ", domain " << result.error_domain << ", code " << result.error_code << ", type " << key.service;
    return again ? TrySource(key, source + 1) : Finish(key, {});
  }
  std::vector<std::string> hosts;
  for (const LocateEntry& entry : static_cast<const LocateResult&>(result).entries) {
    const auto found = entry.srvs.find(key.service);
    if (entry.user != key.user_key || found == entry.srvs.end() || !hosts.empty()) continue;
    for (const std::string& address : found->second)
      std::ranges::move(SplitAddress(address), std::back_inserter(hosts));
  }
  if (hosts.empty()) LOG(ERROR) << "XQP service can't find, user " << key.user_key << ", type " << key.service;
  Finish(key, std::move(hosts));
}

void LocateManager::Finish(const ChannelKey& key, std::vector<std::string> hosts) {
  const auto callbacks = std::move(pending_.extract(key).mapped());
  const std::string host = hosts.empty() ? "" : PickOne(hosts);
  if (!hosts.empty()) located_[key] = std::move(hosts);
  for (const Callback& callback : callbacks) callback(host);
}

void LocateManager::Stop() {
  while (!pending_.empty()) Finish(ChannelKey(pending_.begin()->first), {});
}

}  // namespace xqp
