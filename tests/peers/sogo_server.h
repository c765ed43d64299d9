#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tests/peers/server_process.h"
#include "tests/peers/smtp_server.h"

namespace test {

// A real ActiveSync server for the mails of a Dovecot, which sends through `sending`, where its users log in. It has
// TLS, with a certificate of our authority for 127.0.0.1, localhost and example.org. It starts only as root, where it
// is installed: IsAvailable. tests/peers/sogo.md tells how it behaves.
class SogoServer {
 public:
  static bool IsAvailable();
  // users: names with their passwords, "anna@example.org", as the Dovecot knows them.
  SogoServer(const Dovecot& dovecot, const SmtpServer& sending,
             const std::vector<std::pair<std::string, std::string>>& users,
             const std::vector<std::string>& options = {});  // of tests/peers/sogo

  uint16_t port() const { return port_; }  // a proxy, too, which finds Autodiscover under the names of its hosts
  std::string url() const { return "https" + address(); }
  std::string open_url() const { return "http" + address(); }  // without encryption
  // What it knows of a user's device is gone; with a folder's server id, only what it knows of that one.
  void Forget(const std::string& user, const std::string& device_id, const std::string& folder_id = {}) const;
  std::vector<std::string> ReadRequests() const;  // a line for each: time, method, target, size -> code, size, seconds

 private:
  std::string address() const { return "://127.0.0.1:" + std::to_string(port_) + "/Microsoft-Server-ActiveSync"; }

  const TemporaryFolder parent_;
  const std::string folder_ = parent_ / "sogo";
  uint16_t port_ = 0;
  std::optional<ServerProcess> process_;
};

}  // namespace test
