#include "platform/sockets/dns.h"

#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <netdb.h>
#include <resolv.h>
#include <sys/socket.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"

namespace platform {
namespace {

constexpr size_t kMostExchangers = 50;
constexpr int kMostAnswerBytes = 64 * 1024;

std::mutex name_server_lock;
std::optional<sockaddr_in> name_server;

std::string ToLowerAscii(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return text;
}

std::vector<MailExchanger> ReadExchangers(const unsigned char* answer, int size) {
  std::vector<MailExchanger> hosts;
  ns_msg message;
  if (ns_initparse(answer, size, &message) != 0) return hosts;
  const int count = ns_msg_count(message, ns_s_an);
  for (int i = 0; i < count && hosts.size() < kMostExchangers; ++i) {
    ns_rr record;
    if (ns_parserr(&message, ns_s_an, i, &record) != 0) break;
    if (ns_rr_type(record) != ns_t_mx || ns_rr_rdlen(record) < 3) continue;
    char host[NS_MAXDNAME];
    const unsigned char* data = ns_rr_rdata(record);
    if (dn_expand(answer, answer + size, data + 2, host, sizeof(host)) < 0) continue;
    // A lone dot says that the domain takes no mail.
    if (*host && std::string_view(host) != ".") hosts.push_back({static_cast<int>(ns_get16(data)), ToLowerAscii(host)});
  }
  std::stable_sort(hosts.begin(), hosts.end(),
                   [](const auto& a, const auto& b) { return a.preference < b.preference; });
  return hosts;
}

struct ExchangerAnswer {
  std::vector<MailExchanger> hosts;
  int error = 0;  // of <netdb.h>
};

ExchangerAnswer AskForExchangers(const std::string& domain) {
  // On the heap: a resolver state is large, and each thread needs its own.
  auto state = std::make_unique<struct __res_state>();
  if (res_ninit(state.get()) != 0) {
    LOG(ERROR) << "Set up resolver failed";
    return {.error = NO_RECOVERY};
  }
  if (std::lock_guard guard(name_server_lock); name_server) {
    state->nsaddr_list[0] = *name_server;
    state->nscount = 1;
  }
  std::vector<unsigned char> answer(kMostAnswerBytes);
  const int size = res_nquery(state.get(), domain.c_str(), ns_c_in, ns_t_mx, answer.data(), kMostAnswerBytes);
  const int error = state->res_h_errno;
  res_nclose(state.get());
  if (size >= 0) return {.hosts = ReadExchangers(answer.data(), std::min(size, kMostAnswerBytes))};
  LOG(INFO) << "Mail exchangers of " << domain << ": " << hstrerror(error);
  return {.error = error};
}

std::vector<MailExchanger> LookUpExchangers(const std::string& domain) {
  return AskForExchangers(domain).hosts;
}

bool IsDomainAbsent(const std::string& domain) {
  return AskForExchangers(domain).error == HOST_NOT_FOUND;
}

// done(look_up(name)), on this thread; with nothing when the pool takes no more work.
template <class Found>
void AskPool(Found (*look_up)(const std::string&), const std::string& name, std::function<void(Found)> done) {
  if (WorkerPool::PostForResult([look_up, name] { return look_up(name); }, done)) return;
  if (auto home = TaskRunner::Current()) home->Post([done] { done({}); });
}

}  // namespace

bool IsIpAddress(std::string_view text) {
  unsigned char address[sizeof(in6_addr)];
  const std::string terminated(text);
  return terminated.size() == text.size() && (inet_pton(AF_INET, terminated.c_str(), address) == 1 ||
                                              inet_pton(AF_INET6, terminated.c_str(), address) == 1);
}

std::vector<HostAddress> LookUpHost(const std::string& host) {
  const addrinfo hints = {.ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (int code = getaddrinfo(host.c_str(), nullptr, &hints, &found); code != 0) {
    LOG(INFO) << "Look up " << host << ": " << gai_strerror(code);
    return {};
  }
  std::vector<HostAddress> addresses;
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    char text[NI_MAXHOST];
    if (getnameinfo(entry->ai_addr, entry->ai_addrlen, text, sizeof(text), nullptr, 0, NI_NUMERICHOST) != 0) continue;
    addresses.push_back({text, entry->ai_family == AF_INET6});
  }
  freeaddrinfo(found);
  return addresses;
}

void ResolveHost(const std::string& host, std::function<void(std::vector<HostAddress> addresses)> done) {
  AskPool(LookUpHost, host, std::move(done));
}

void QueryMailExchangers(const std::string& domain, std::function<void(std::vector<MailExchanger> hosts)> done) {
  AskPool(LookUpExchangers, domain, std::move(done));
}

void QueryDomainAbsent(const std::string& domain, std::function<void(bool absent)> done) {
  AskPool(IsDomainAbsent, domain, std::move(done));
}

void SetNameServer(const std::string& address, uint16_t port) {
  sockaddr_in server = {.sin_family = AF_INET, .sin_port = htons(port)};
  if (inet_pton(AF_INET, address.c_str(), &server.sin_addr) != 1) {
    LOG(ERROR) << "Not the address of a name server: " << address;
    return;
  }
  std::lock_guard guard(name_server_lock);
  name_server = server;
}

}  // namespace platform
