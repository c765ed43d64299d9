#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "tests/peers/server.h"

namespace test {

// Stands between a client and a real IMAP server, and lets one chosen command go wrong.
class IMAPRelay {
 public:
  // hidden: capabilities that the server is not to have. Without UIDPLUS it tells no new UIDs.
  explicit IMAPRelay(uint16_t server_port, std::vector<std::string> hidden = {});
  ~IMAPRelay() { Repair(); }
  uint16_t port() const { return server_.port(); }

  struct Fault {
    std::string command;  // a part of its line
    std::string runs_as;  // what the server gets in place of that part; "": the same
    // In place of the server's last word: "NO [INUSE] later". "": the connection breaks, and none can be made until
    // Repair.
    std::string answer;
    bool late = false;    // the true answer comes, but only after Repair
    bool passes = false;  // only this connection breaks, and another can be made at once
  };
  void Arm(Fault fault);                           // for the next such command
  bool has_struck() const { return has_struck_; }  // the server has done it
  void Repair();
  void Freeze() { ++freezes_; }  // whoever is connected hears nothing more, as after a sleep. Others can connect

 private:
  void Talk(Peer& client);
  void Relay(Peer& client, Peer& server);
  std::optional<Fault> TakeFault(std::string* command);
  bool Strike(const Fault& fault, const std::string& tag, std::string* line);  // false: the connection breaks
  void Hide(std::string* line) const;

  const uint16_t server_port_;
  const std::vector<std::string> hidden_;
  std::mutex lock_;
  std::condition_variable repaired_;
  std::optional<Fault> fault_;
  std::atomic<bool> has_struck_ = false, down_ = false;
  std::atomic<int> freezes_ = 0;
  Server server_;  // last: its threads use the rest
};

}  // namespace test
