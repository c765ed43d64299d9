#include "engine/accounts/usual_servers.h"

#include "platform/base/worker_pool.h"
#include "protocol/base/proxy_tunnel.h"
#include "protocol/proxy/custom_proxy_manager.h"

namespace qx {
namespace {

using entity::ConnectionSecurity;
using platform::BlockingStream;

// A server with a certificate for another name is taken only when there is no better one: the login then tells why it
// fails.
enum class Reach { kPending, kNone, kWrongCertificate, kYes };

Reach TryToReach(const DetectInfo& server) {
  constexpr int kSeconds = 6;
  const auto canceller = std::make_shared<platform::Canceller>();
  std::unique_ptr<BlockingStream> stream;
  if (const proxy::CustomProxyPtr proxy = proxy::CustomProxyManager::GetInstance()->GetProxyConfig()) {
    mail::ProxyResult result;
    stream = mail::ConnectThroughProxy(*proxy, server.host, server.port, kSeconds, canceller, &result);
  } else {
    BlockingStream::Result result;
    stream = BlockingStream::Connect(server.host, server.port, kSeconds, canceller, &result);
  }
  if (!stream) return Reach::kNone;
  if (server.security != ConnectionSecurity::TLS) return Reach::kYes;
  const BlockingStream::Result tls = stream->StartTls(server.host);
  if (tls == BlockingStream::Result::BadCertificate) return Reach::kWrongCertificate;
  return tls == BlockingStream::Result::Ok ? Reach::kYes : Reach::kNone;
}

// The tries that run, and what is known of them. Each reply holds it; it answers once.
class Race : public std::enable_shared_from_this<Race> {
 public:
  using Callback = std::function<void(const ServerConfig* found)>;
  Race(std::vector<DetectInfo> servers, Callback callback)
      : servers_(std::move(servers)), reach_(servers_.size(), Reach::kPending), callback_(std::move(callback)) {}

  void Try(std::initializer_list<int> types) {
    for (size_t i = 0; i < servers_.size(); ++i) {
      if (std::ranges::find(types, servers_[i].type) == types.end()) continue;
      platform::WorkerPool::PostForResult([server = servers_[i]] { return TryToReach(server); },
                                          [self = shared_from_this(), i](Reach reach) { self->DidTry(i, reach); });
    }
  }

 private:
  void DidTry(size_t index, Reach reach) {
    reach_[index] = reach;
    Decide();
  }

  void Decide() {
    if (!callback_) return;
    const Choice imap = Choose(DetectInfo::kIMAP), smtp = Choose(DetectInfo::kSMTP);
    const bool needs_pop = !imap.server && !imap.open;
    if (needs_pop && !std::exchange(tries_pop_, true)) Try({DetectInfo::kPOP3});
    const Choice pop = needs_pop ? Choose(DetectInfo::kPOP3) : Choice();
    if (imap.open || pop.open || smtp.open) return;
    const Callback callback = std::exchange(callback_, nullptr);
    if (!smtp.server || (!imap.server && !pop.server)) return callback(nullptr);
    ServerConfig found;
    if (imap.server) {
      found.imap_server = imap.server->host;
      found.imap_port = imap.server->port;
      found.imap_security = imap.server->security;
      found.imap_count = 1;
    } else {
      found.pop3_server = pop.server->host;
      found.pop3_port = pop.server->port;
      found.pop3_security = pop.server->security;
      found.pop3_count = 1;
    }
    found.smtp_server = smtp.server->host;
    found.smtp_port = smtp.server->port;
    found.smtp_security = smtp.server->security;
    found.smtp_count = 1;
    callback(&found);
  }

  struct Choice {
    const DetectInfo* server = nullptr;
    bool open = false;  // a likelier one is still being tried
  };
  Choice Choose(int type) const {
    const DetectInfo* doubtful = nullptr;
    for (size_t i = 0; i < servers_.size(); ++i) {
      if (servers_[i].type != type) continue;
      if (reach_[i] == Reach::kPending) return {.open = true};
      if (reach_[i] == Reach::kYes) return {.server = &servers_[i]};
      if (reach_[i] == Reach::kWrongCertificate && !doubtful) doubtful = &servers_[i];
    }
    return {.server = doubtful};
  }

  const std::vector<DetectInfo> servers_;
  std::vector<Reach> reach_;
  bool tries_pop_ = false;
  Callback callback_;
};

}  // namespace

std::vector<DetectInfo> GetUsualServers(const std::string& domain, const std::vector<std::string>& exchangers) {
  struct Port {
    int type;
    ConnectionSecurity security;
    const char* name;
  };
  constexpr Port kPorts[] = {{DetectInfo::kIMAP, ConnectionSecurity::TLS, "imap."},
                             {DetectInfo::kIMAP, ConnectionSecurity::StartTLS, "imap."},
                             {DetectInfo::kPOP3, ConnectionSecurity::TLS, "pop."},
                             {DetectInfo::kPOP3, ConnectionSecurity::StartTLS, "pop."},
                             {DetectInfo::kSMTP, ConnectionSecurity::TLS, "smtp."},
                             {DetectInfo::kSMTP, ConnectionSecurity::StartTLS, "smtp."}};
  std::vector<DetectInfo> servers;
  for (const Port& port : kPorts) {
    std::vector<std::string> hosts = {port.name + domain, "mail." + domain};
    // A forged answer of the name server must not lead the password to a stranger.
    for (const std::string& host : exchangers) {
      if (host.ends_with("." + domain) && std::ranges::find(hosts, host) == hosts.end()) hosts.push_back(host);
    }
    hosts.push_back(domain);
    for (const std::string& host : hosts) {
      DetectInfo server{.host = host, .security = port.security, .type = port.type};
      server.port = GetUsualPort(server);
      servers.push_back(std::move(server));
    }
  }
  return servers;
}

void FindReachableServers(const std::vector<DetectInfo>& servers,
                          std::function<void(const ServerConfig* found)> callback) {
  std::make_shared<Race>(servers, std::move(callback))->Try({DetectInfo::kIMAP, DetectInfo::kSMTP});
}

}  // namespace qx
