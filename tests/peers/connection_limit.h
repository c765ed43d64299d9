/*
 * Copies bytes both ways between each client and a server on loopback, through a port of its own.
 * A connection counts as open until its handler returns. One above the limit returns at once,
 * having reached no server.
 */
#pragma once

#include <poll.h>
#include <unistd.h>

#include <atomic>

#include "tests/peers/server.h"

namespace test {

// Stands before a server and closes each connection beyond its limit without a word, as some servers do.
class ConnectionLimit {
 public:
  ConnectionLimit(uint16_t server, int most) : server_(server), most_(most) {}
  uint16_t port() const { return gate_.port(); }
  int refused() const { return refused_; }

 private:
  void Relay(Peer& peer) {
    // With a limit of 2, a third client raises the count to 3; the decrement below still runs, so
    // refusals hold no place.
    if (++open_ <= most_) {
      const int there = ConnectToLoopback(server_);
      while (Pass(peer.socket(), there)) {
      }
      close(there);
    } else {
      ++refused_;
    }
    --open_;
  }
  static bool Pass(int client, int server) {
    pollfd both[] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
    if (poll(both, 2, -1) <= 0) return false;
    for (const pollfd& from : both) {
      if (!from.revents) continue;
      char buffer[65536];
      const ssize_t size = read(from.fd, buffer, sizeof(buffer));
      if (size <= 0 || write(from.fd == client ? server : client, buffer, size) != size) return false;
    }
    return true;
  }

  const uint16_t server_;
  const int most_;
  std::atomic<int> open_ = 0, refused_ = 0;
  Server gate_{[this](Peer& peer) { Relay(peer); }};
};

}  // namespace test
