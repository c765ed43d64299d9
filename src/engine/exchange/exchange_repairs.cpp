#include "engine/exchange/exchange_repairs.h"

#include "engine/exchange/exchange_account.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/http/url.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

bool IsEncrypted(const std::string& url) {
  const auto parsed = platform::http::Url::Parse(url);
  return parsed && parsed->scheme() == "https";
}

bool IsSame(const entity::ActiveSyncServerConfig& a, const entity::ActiveSyncServerConfig& b) {
  return a.url == b.url && a.user == b.user && a.pass == b.pass && a.policy_key == b.policy_key &&
         a.supported_version == b.supported_version && a.supported_command == b.supported_command;
}

}  // namespace

ExchangeRepairs::Repair* ExchangeRepairs::Begin(Repairs* repairs, int64_t account, const as::ServerPtr& failed,
                                                Callback done) {
  const as::ServerPtr server = GetExchangeServer(account);
  if (!server || !IsSame(*server, *failed)) {
    done(server != nullptr);
    return nullptr;
  }
  const auto [repair, is_new] = repairs->try_emplace(account);
  repair->second.waiting.push_back(std::move(done));
  return is_new ? &repair->second : nullptr;
}

// The object that answers is part of the repair.
void ExchangeRepairs::End(Repairs* repairs, int64_t account, bool repaired) {
  auto ended = repairs->extract(account);
  if (!ended) return;
  const auto repair = std::make_shared<Repair>(std::move(ended.mapped()));
  shared::PostTaskToMain([repair, repaired] {
    for (const Callback& done : repair->waiting) done(repaired);
  });
}

void ExchangeRepairs::ReProvision(int64_t account, const as::ServerPtr& failed, Callback done) {
  Repair* const repair = Begin(&provisions_, account, failed, std::move(done));
  if (!repair) return;
  repair->provision = std::make_unique<as::Provision>(failed);
  repair->provision->Start([this, account](const std::string& policy_key, const shared::ErrorPtr& error) {
    if (error) {
      LOG(WARNING) << "Exchange.Re-Provision of account " << account << " failed: " << error;
      return End(&provisions_, account, false);
    }
    LOG(INFO) << "Exchange.Re-Provision'ed account " << account;
    ChangeExchangeServer(
        account, [policy_key](entity::ActiveSyncServerConfig* server) { server->policy_key = policy_key; },
        weak_.Bind([this, account](bool stored) { End(&provisions_, account, stored); }));
  });
}

void ExchangeRepairs::InterruptedAutodiscover(int64_t account, const as::ServerPtr& failed, Callback done) {
  constexpr int64_t kPauseMs = 3'600'000;
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const auto last = discovered_at_.find(account);
  const bool is_too_early = last != discovered_at_.end() && platform::TicksMs() - last->second < kPauseMs;
  if (!meta || (is_too_early && !discoveries_.contains(account))) return done(false);
  Repair* const repair = Begin(&discoveries_, account, failed, std::move(done));
  if (!repair) return;
  discovered_at_[account] = platform::TicksMs();
  const bool logs_in_by_address = failed->user.contains('@');
  repair->discovery = std::make_unique<as::AutoDiscover>(logs_in_by_address ? failed->user : meta->email, failed->pass);
  repair->discovery->Start([=, this](as::AutoDiscover::Code code, const std::string& address, const std::string& url) {
    entity::ActiveSyncServerConfig server = *failed;
    if (code == as::AutoDiscover::kFound) {
      server.url = url;
      if (logs_in_by_address) server.user = address;
    } else {
      LOG(WARNING) << "Exchange.Server tell us need to re autodiscover but we couldn't discover the exchange server.";
    }
    if (code == as::AutoDiscover::kLoginRefused) return End(&discoveries_, account, false);
    DidAutodiscover(account, server);
  });
}

void ExchangeRepairs::DidAutodiscover(int64_t account, const entity::ActiveSyncServerConfig& server) {
  Repair& repair = discoveries_[account];
  const auto asked = std::make_shared<const entity::ActiveSyncServerConfig>(server);
  repair.options = std::make_unique<as::ProtocolCommandGetter>(asked, false);
  repair.options->Start([this, account, server](const shared::ErrorPtr& error, uint32_t commands, uint32_t versions) {
    entity::ActiveSyncServerConfig found = server;
    if (error) {
      LOG(WARNING) << "Exchange.Server tell us need to re autodiscover but when do OPTIONS failed. " << error;
    } else {
      found.supported_command = static_cast<int32_t>(commands);
      found.supported_version = static_cast<int32_t>(versions);
    }
    const as::ServerPtr known = GetExchangeServer(account);
    // An address at which nobody answers is none.
    if (error || !known || IsSame(*known, found)) return End(&discoveries_, account, false);
    ChangeExchangeServer(
        account,
        [found](entity::ActiveSyncServerConfig* stored) {
          stored->url = found.url;
          stored->user = found.user;
          stored->supported_command = found.supported_command;
          stored->supported_version = found.supported_version;
        },
        weak_.Bind([this, account](bool stored) { End(&discoveries_, account, stored); }));
  });
}

void ExchangeRepairs::OnLocationChanged(int64_t account, const as::ServerPtr& failed, const std::string& url,
                                        Callback done) {
  const bool is_address = platform::http::Url::Parse(url).has_value();
  if (!is_address || (IsEncrypted(failed->url) && !IsEncrypted(url))) {
    LOG(WARNING) << "Exchange.The server names a location that is not taken: " << url;
    return done(false);
  }
  LOG(INFO) << "Exchange.Server Location is changed by X-MS-LOCATION --> " << url;
  ChangeExchangeServer(
      account, [url](entity::ActiveSyncServerConfig* server) { server->url = url; }, std::move(done));
}

}  // namespace qx
