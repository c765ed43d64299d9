#pragma once

#include <map>

#include "tests/peers/server.h"

namespace test {

// A proxy that leads every host to 127.0.0.1, on the port that was asked for. With a user it wants the login.
class ProxyServer {
 public:
  enum Kind { kHttp, kSocks4, kSocks5 };
  ProxyServer(Kind kind, std::string user = {}, std::string password = {});
  uint16_t port() const { return server_.port(); }
  // Who asks for the first port gets to the second. Before the first connection.
  void LeadElsewhere(std::map<uint16_t, uint16_t> ports) { ports_ = std::move(ports); }
  std::vector<std::string> targets() const;  // "host:port" of each connection that was made, in order
  int refused() const { return refused_; }   // wrong or missing logins

 private:
  void TalkHttp(Peer& peer);
  void TalkSocks4(Peer& peer);
  void TalkSocks5(Peer& peer);
  // Both ways, until one side ends. `granted` goes to the client first, `data` to the target.
  void Relay(Peer& peer, const std::string& host, uint16_t port, std::string_view granted, std::string_view refused,
             std::string_view data = {});

  const Kind kind_;
  const std::string user_, password_;
  std::map<uint16_t, uint16_t> ports_;
  mutable std::mutex lock_;
  std::vector<std::string> targets_;
  std::atomic<int> refused_ = 0;
  Server server_;
};

}  // namespace test
