#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "tests/peers/server.h"

namespace test {

// Plays a server for what real ones never do. `answer` gets a command without its tag; in what it gives, "$" stands for
// the tag. "": the connection ends.
class ScriptedIMAP {
 public:
  using Script = std::function<std::string(const std::string& command, Peer& peer)>;
  explicit ScriptedIMAP(Script answer) : answer_(std::move(answer)), server_([this](Peer& peer) { Talk(peer); }) {}

  uint16_t port() const { return server_.port(); }
  int connections() const { return server_.connections(); }
  std::vector<std::string> heard() const {  // without those of the login
    std::lock_guard guard(lock_);
    return heard_;
  }

 private:
  void Talk(Peer& peer) {
    peer.Write("* OK [CAPABILITY IMAP4rev1 IDLE UIDPLUS] hi\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      const std::string tag = line.substr(0, line.find(' ')), command = line.substr(tag.size() + 1);
      if (!command.starts_with("LOGIN") && command != "CAPABILITY") {
        std::lock_guard guard(lock_);
        heard_.push_back(command);
      }
      std::string text = answer_(command, peer);
      if (text.empty() && command.starts_with("LOGIN")) text = "$ OK in\r\n";
      if (text.empty() && command == "CAPABILITY") text = "* CAPABILITY IMAP4rev1 IDLE UIDPLUS\r\n$ OK\r\n";
      if (text.empty() && command.starts_with("SELECT")) text = "* 3 EXISTS\r\n* OK [UIDVALIDITY 7] x\r\n$ OK\r\n";
      if (text.empty()) return;
      for (size_t at; (at = text.find('$')) != text.npos;) text.replace(at, 1, tag);
      peer.Write(text);
    }
  }

  const Script answer_;
  mutable std::mutex lock_;
  std::vector<std::string> heard_;
  Server server_;
};

}  // namespace test
