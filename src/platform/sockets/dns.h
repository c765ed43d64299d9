#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

struct HostAddress {
  std::string text;  // "192.0.2.1", "2001:db8::1"
  bool is_ipv6 = false;
};
bool IsIpAddress(std::string_view text);

std::vector<HostAddress> LookUpHost(const std::string& host);  // waits, maybe for half a minute
// The same on the worker pool, for any thread with a runner. Nothing found and failed: an empty list.
void ResolveHost(const std::string& host, std::function<void(std::vector<HostAddress> addresses)> done);

struct MailExchanger {
  int preference = 0;
  std::string host;  // lower case, without the last dot
};
// The most preferred first.
void QueryMailExchangers(const std::string& domain, std::function<void(std::vector<MailExchanger> hosts)> done);
// Whether the name servers say that there is no such domain.
void QueryDomainAbsent(const std::string& domain, std::function<void(bool absent)> done);
void SetNameServer(const std::string& address, uint16_t port);  // of these two, for tests

}  // namespace platform
