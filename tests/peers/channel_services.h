#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tests/peers/server_process.h"
#include "tests/support/test_support.h"

namespace test {

// All services of the maker on one port: channel_peer.py, whose channel_peer/control.py tells what can be ordered of
// it. It knows anna@mail.example, ben@mail.example and chloe@vip.mail.example; the password is the first name. At its
// end the test fails when the client has sent what no good client would.
class ChannelServices {
 public:
  explicit ChannelServices(const std::string& options = {});  // such as --with-mails
  ~ChannelServices();
  ChannelServices(const ChannelServices&) = delete;

  // Also what they answer over HTTPS: web_peer.py, whose address the settings have from then on. Without encryption it
  // is for a client that does not trust the tests' certificates.
  void StartWeb(bool encrypted = true);
  // And the page of the cloud account on which accounts of other services log in, always encrypted.
  void StartLoginPage();
  std::string settings() const { return ReadText(file_); }  // JSON, for shared::SetServiceSettings
  const std::string& settings_file() const { return file_; }
  void SetWebService(const std::string& name, const std::string& address);   // in the settings, for who reads them next
  std::string cloud_memory() const { return folder_ / "store/cloud.json"; }  // for a Radicale
  uint16_t port() const { return port_; }
  // {"do":"mail","user":"anna@mail.example"}; its answer. One that is refused fails the test.
  std::string Order(const std::string& order);
  // How many entries of its journal match: R"("kind":"request","service":4)".
  int Count(const std::string& match);
  void ExpectFaults() { expects_faults_ = true; }  // the test sends some itself
  void Stop() { process_.reset(); }                // for good

 private:
  std::string Ask(const std::string& order);

  const TemporaryFolder folder_;
  const std::string file_ = folder_ / "settings.json";
  const uint16_t port_, control_port_;
  bool expects_faults_ = false;
  std::optional<ServerProcess> process_, web_;
};

}  // namespace test
