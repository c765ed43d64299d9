#include "engine/usage/statistic_log.h"

#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/system/registry.h"
#include "platform/system/system_info.h"
#include "shared/thread_manager.h"
#include "shared/version.h"
#include "shared/win.h"

namespace qx {
namespace {

struct Server {
  std::function<void(const StatisticLog&, StatisticCompletion)> uploader;
};

// Who handed out this copy of the client; the installer notes it.
std::string GetStatisticChannel() {
  constexpr auto kRoot = platform::RegistryRoot::kLocalMachine;
  const std::string key = "SOFTWARE\\BRELLIN\\QUORVANE";
  platform::Registry* registry = platform::Registry::GetInstance();
  if (const auto value = registry->GetValue(kRoot, key, "channel")) {
    LOG(INFO) << "GetStatisticChannel: [channel] " << value->data;
    return value->data;
  }
  if (registry->KeyExists(kRoot, key)) LOG(INFO) << "GetStatisticChannel: No field [channel]";
  return {};
}

struct Installation {
  const std::string channel = GetStatisticChannel();
  std::string user, mac;  // asked for until they are known
};

}  // namespace

void SetStatisticUploader(std::function<void(const StatisticLog&, StatisticCompletion)> uploader) {
  platform::Lazy<Server>::Get()->uploader = std::move(uploader);
}

bool HasStatisticServer() {
  return platform::Lazy<Server>::Get()->uploader != nullptr;
}

void SendStatisticLog(const std::string& text, StatisticCompletion done) {
  if (HasStatisticServer()) return platform::Lazy<Server>::Get()->uploader({.text = text}, std::move(done));
  shared::PostTaskToMain([done = std::move(done)] { done(false); });
}

shared::Json BuildStatisticHeader(StatisticLogType type) {
  shared::Json header;
  MergeStatisticHeader(type, &header);
  return header;
}

void MergeStatisticHeader(StatisticLogType type, shared::Json* report) {
  constexpr const char* kNames[] = {"startup", "dailyStatus", "action", "performance"};
  std::vector<std::string> addresses;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) addresses.push_back(account->meta.email);
  report->Set("accounts", addresses);
  report->Set("log-type", kNames[static_cast<int>(type)]);
  AddInstallationToReport(report);
}

void AddInstallationToReport(shared::Json* report) {
  Installation* known = platform::Lazy<Installation>::Get();
  if (known->user.empty()) known->user = platform::GetUserMark();
  if (known->mac.empty()) {
    if (const auto all = shared::win::GetMacAddresses(true); !all.empty()) known->mac = all.front();
  }
  report->Set("app-version", shared::GetAppVersion());
  report->Set("channel", known->channel);
  report->Set("uuid", known->user.empty() ? "" : "SID-" + known->user);
  report->Set("mac", known->mac);
}

}  // namespace qx
