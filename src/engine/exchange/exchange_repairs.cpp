#include "engine/exchange/exchange_repairs.h"

#include "engine/accounts/log_in.h"
#include "engine/exchange/exchange_account.h"
#include "engine/frame/login_hosts.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/http/url.h"
#include "shared/address_text.h"
#include "shared/net_util.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

bool IsEncrypted(const std::string& url) {
  const auto parsed = platform::http::Url::Parse(url);
  return parsed && parsed->scheme() == "https";
}

std::string GetHost(const std::string& url) {
  const auto parsed = platform::http::Url::Parse(url);
  return parsed ? parsed->host() : "";
}

// By which the user logs in, or at least the account's.
std::string GetAddress(int64_t account, const entity::ActiveSyncServerConfig& server) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  return server.user.contains('@') || !meta ? server.user : meta->email;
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
  const std::string address = GetAddress(account, *failed);
  as::AutoDiscover::Trust trust = {.hosts = GetLoginHosts(address)};
  trust.hosts.insert(GetHost(failed->url));
  repair->discovery = std::make_unique<as::AutoDiscover>(address, failed->pass, trust);
  repair->discovery->Start(std::bind_front(&ExchangeRepairs::DidAutodiscover, this, account, failed));
}

void ExchangeRepairs::DidAutodiscover(int64_t account, const as::ServerPtr& failed, as::AutoDiscover::Code code,
                                      const std::string& address, const std::string& server) {
  if (code == as::AutoDiscover::kLoginRefused) return End(&discoveries_, account, false);
  entity::ActiveSyncServerConfig found = *failed;
  if (code == as::AutoDiscover::kOtherHost) {
    AskForHost(account, server);
  } else if (code == as::AutoDiscover::kNotFound) {
    LOG(WARNING) << "Exchange.Server tell us need to re autodiscover but we couldn't discover the exchange server.";
  } else if (MayMoveTo(account, *failed, GetHost(server))) {
    found.url = server;
    if (failed->user.contains('@')) found.user = address;
  }
  DoOptions(account, found);
}

// True: it gets the login now. Else it is the user's to decide, for whose answer nobody waits.
bool ExchangeRepairs::MayMoveTo(int64_t account, const entity::ActiveSyncServerConfig& failed,
                                const std::string& host) {
  const std::string address = GetAddress(account, failed);
  const bool may_have_login = host == GetHost(failed.url) || shared::IsHostOf(host, shared::GetMailDomain(address)) ||
                              GetLoginHosts(address).contains(host);
  if (!may_have_login) AskForHost(account, host);
  return may_have_login;
}

void ExchangeRepairs::AskForHost(int64_t account, const std::string& host) {
  const as::ServerPtr server = GetExchangeServer(account);
  if (!server || !asked_for_.insert({account, host}).second) return;
  MayLogInAt(GetAddress(account, *server), host, LoginPurpose::kMails, weak_.Bind([this, account] {
    constexpr int kPriority = 2;
    discovered_at_.erase(account);
    LogIn(account, kPriority, [](const shared::ErrorPtr&) {});  // which is refused, and repaired now
  }));
}

void ExchangeRepairs::DoOptions(int64_t account, const entity::ActiveSyncServerConfig& server) {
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
  // In the clear anybody can name a place.
  const bool may_follow = IsEncrypted(failed->url) ? IsEncrypted(url) : GetHost(url) == GetHost(failed->url);
  if (GetHost(url).empty() || !may_follow) {
    LOG(WARNING) << "Exchange.The server names a location that is not taken: " << url;
    return done(false);
  }
  if (!MayMoveTo(account, *failed, GetHost(url))) return done(false);
  LOG(INFO) << "Exchange.Server Location is changed by X-MS-LOCATION --> " << url;
  ChangeExchangeServer(
      account, [url](entity::ActiveSyncServerConfig* server) { server->url = url; }, std::move(done));
}

}  // namespace qx
