#include "engine/accounts/mail_server_search.h"

#include "engine/accounts/usual_servers.h"
#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/sockets/dns.h"
#include "protocol/config/local_config.h"

namespace qx {
namespace {

using FoundServers = std::map<std::string, ServerConfig>;  // by domain

// "mx1.mail.example.org": itself, "mail.example.org", "example.org".
std::vector<std::string> GetDomainsAbove(const std::string& host) {
  std::vector<std::string> domains;
  for (size_t begin = 0; host.find('.', begin) != host.npos; begin = host.find('.', begin) + 1) {
    domains.push_back(host.substr(begin));
  }
  return domains;
}

// It has all that an account needs, and no password goes there in the clear.
bool IsEncrypted(const ServerConfig& servers) {
  if (servers.PrefersExchange()) return servers.exchange_ssl;
  constexpr auto kClear = entity::ConnectionSecurity::Clear;
  const bool receives = (!servers.imap_server.empty() && servers.imap_security != kClear) ||
                        (!servers.pop3_server.empty() && servers.pop3_security != kClear);
  return receives && !servers.smtp_server.empty() && servers.smtp_security != kClear;
}

}  // namespace

MailServerSearch::MailServerSearch(std::string domain) : domain_(platform::ToLowerAscii(domain)) {}

void MailServerSearch::Next(Callback callback) {
  callback_ = std::move(callback);
  switch (next_source_++) {
    case 0:
      return AskTable();
    case 1:
      return AskExchangers();
    case 2:
      return AskMaker();
    case 3:
      return TryUsualNames();
    default:
      platform::Lazy<FoundServers>::Get()->erase(domain_);  // they did not do
      return Answer(nullptr);
  }
}

void MailServerSearch::AskTable() {
  LocalConfig::GetInstance()->GetConfig({domain_}, weak_.Bind([this](const ServerConfig* servers) {
    if (!servers) return Next(std::move(callback_));
    in_table_ = true;
    ++next_source_;  // who is in the table takes the mails itself
    Answer(servers);
  }));
}

void MailServerSearch::AskExchangers() {
  platform::QueryMailExchangers(domain_, weak_.Bind([this](const std::vector<platform::MailExchanger>& exchangers) {
    std::vector<std::string> hosts;
    for (const platform::MailExchanger& exchanger : exchangers) hosts.push_back(exchanger.host);
    DidQueryExchangers(hosts);
  }));
}

void MailServerSearch::DidQueryExchangers(const std::vector<std::string>& hosts) {
  exchangers_ = hosts;
  std::vector<std::string> services;
  for (const std::string& host : hosts) {
    if (IsGoogleMailExchanger(host)) services.emplace_back("gmail.com");
    for (std::string& domain : GetDomainsAbove(host)) services.push_back(std::move(domain));
  }
  LocalConfig::GetInstance()->GetConfig(services, weak_.Bind([this](const ServerConfig* servers) {
    if (!servers) return Next(std::move(callback_));
    LOG(INFO) << "The mails of the domain are with a known service";
    Answer(servers);
  }));
}

void MailServerSearch::AskMaker() {
  settings_.Start(domain_, [this](const ServerConfig* servers) {
    servers&& IsEncrypted(*servers) ? Answer(servers) : Next(std::move(callback_));
  });
}

void MailServerSearch::TryUsualNames() {
  const FoundServers& found = *platform::Lazy<FoundServers>::Get();
  if (const auto known = found.find(domain_); known != found.end()) return Answer(&known->second);
  FindReachableServers(GetUsualServers(domain_, exchangers_),
                       weak_.Bind([this](const ServerConfig* servers) { DidTryUsualNames(servers); }));
}

void MailServerSearch::DidTryUsualNames(const ServerConfig* servers) {
  if (servers) platform::Lazy<FoundServers>::Get()->insert_or_assign(domain_, *servers);
  Answer(servers);
}

void MailServerSearch::Answer(const ServerConfig* servers) {
  if (const Callback callback = std::exchange(callback_, nullptr)) callback(servers);  // which may delete this
}

bool IsGoogleMailExchanger(std::string_view host) {
  const std::string name = platform::ToLowerAscii(host);
  return name == "smtp.google.com" || name.ends_with("aspmx.l.google.com") || name.ends_with(".googlemail.com");
}

}  // namespace qx
