#include "protocol/services/oauth_provider.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "protocol/channel/session_manager.h"
#include "protocol/config/server_config_reader.h"
#include "shared/service_settings.h"

namespace oauth {
namespace {

constexpr const char* kNames[] = {"google", "microsoft"};  // by ProviderKind

shared::Json GetRow(int kind) {
  return shared::GetServiceValue(std::string("oauth_providers.") + kNames[kind]);
}

ServerConfig GetServers(const shared::Json& row) {
  ServerConfig servers;
  if (const shared::Json* const value = row.Find("servers")) {
    ParseServerConfig(ServerConfigFormat::kLocalFile, *value, &servers);
  }
  return servers;
}

template <class Condition>
std::optional<int> FindRow(const Condition& condition) {
  for (const int kind : {kGoogle, kMicrosoft}) {
    if (condition(GetRow(kind))) return kind;
  }
  return std::nullopt;
}

}  // namespace

std::string GetClientId(int kind) {
  const bool known = kind == kGoogle || kind == kMicrosoft;
  return known ? shared::GetServiceText(std::string("oauth_clients.") + kNames[kind]) : "";
}

std::optional<Provider> GetProvider(int kind) {
  const shared::Json row = GetRow(kind);
  Provider provider{.kind = kind, .client = GetClientId(kind), .servers = GetServers(row)};
  row.Get("name", &provider.name);
  row.Get("page", &provider.page);
  const bool complete = !provider.client.empty() && !provider.page.empty() && !provider.servers.imap_server.empty();
  if (!complete || !xqp::HasChannelServices()) return std::nullopt;
  return provider;
}

std::optional<int> FindProviderOfDomain(std::string_view domain) {
  const std::string wanted = platform::ToLowerAscii(domain);
  return FindRow([&](const shared::Json& row) {
    std::vector<std::string> domains;
    if (const shared::Json* const list = row.Find("domains")) list->Read(&domains);
    return std::ranges::count(domains, wanted) > 0;
  });
}

std::optional<int> FindProviderOfServer(std::string_view host) {
  return FindRow([&](const shared::Json& row) {
    const ServerConfig servers = GetServers(row);
    return !host.empty() && (platform::EqualsIgnoringCase(servers.imap_server, host) ||
                             platform::EqualsIgnoringCase(servers.smtp_server, host));
  });
}

}  // namespace oauth
