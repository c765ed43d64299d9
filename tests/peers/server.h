#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "tests/peers/certificates.h"

struct ssl_st;

namespace test {

// One connection, as the script of a server sees it. Reading and writing wait, at most 20 s.
class Peer {
 public:
  explicit Peer(int socket);
  ~Peer();
  Peer(const Peer&) = delete;

  bool StartTls(const Certificate& certificate);
  // Up to `size` bytes; "" at the end.
  std::string Read(size_t size = 65536);
  std::string ReadExactly(size_t size);  // shorter at the end
  std::string ReadLine();                // without its end; "" at the end, too
  bool Write(std::string_view data);     // false: the client is gone
  void Reset();                          // ends the connection with an error for the client
  int socket() const { return socket_; }
  void PutBack(std::string_view data) { buffer_.insert(0, data); }  // to be read next
  std::string TakeBuffered() { return std::exchange(buffer_, {}); }

 private:
  std::string Receive(size_t size);

  const int socket_;
  ssl_st* tls_ = nullptr;
  std::string buffer_;  // received, not yet read
};

// Listens on a free port of 127.0.0.1. `talk` runs for each connection, on a thread of its own; the connection ends
// with it.
class Server {
 public:
  explicit Server(std::function<void(Peer&)> talk);
  ~Server();  // cuts what is open and waits for the scripts
  uint16_t port() const { return port_; }
  std::string address() const { return "127.0.0.1:" + std::to_string(port_); }
  int connections() const { return connections_; }  // so far

 private:
  void Accept();
  void Talk(int socket);

  const std::function<void(Peer&)> talk_;
  int listening_ = -1;
  uint16_t port_ = 0;
  std::atomic<int> connections_ = 0;
  std::mutex lock_;
  bool ending_ = false;
  std::vector<int> open_;
  std::vector<std::thread> threads_;
  std::thread accepting_;
};

// Connected to a port of 127.0.0.1; -1 when nobody listens.
int ConnectToLoopback(uint16_t port);

}  // namespace test
