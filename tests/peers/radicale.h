#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tests/peers/http_server.h"
#include "tests/peers/server_process.h"
#include "tests/support/test_support.h"

namespace test {

// A real server for calendars and address books, in a folder of its own. Its collections are "/user/name/". Through the
// functions below it is also what another client does to them.
class Radicale {
 public:
  // cloud_memory: ChannelServices::cloud_memory(), whose logins then open an address book of their own, too.
  explicit Radicale(std::string cloud_memory = {});

  uint16_t port() const { return port_; }  // in the clear
  std::string address() const { return "127.0.0.1:" + std::to_string(port_); }
  uint16_t StartTls();  // another port for the same data, with a certificate of our authority for 127.0.0.1, localhost

  void AddUser(const std::string& name, const std::string& password);  // the first one is the other client's
  void AddAddressBook(const std::string& path);                        // "/user/contacts/"
  void AddCalendar(const std::string& path, const std::string& name = "Calendar");

  void Put(const std::string& path, const std::string& text);  // a card or an event, new or changed
  std::string Get(const std::string& path) const;              // "" when there is none
  void Delete(const std::string& path);
  std::vector<std::string> List(const std::string& path) const;  // what a collection holds, by its paths
  HttpAnswer Ask(const std::string& method, const std::string& path, const std::string& body = {},
                 std::vector<std::string> headers = {}) const;

  // Many at once, while nobody is connected: name and text of each file.
  void Fill(const std::string& path, const std::vector<std::pair<std::string, std::string>>& items);

  std::string ReadLog() const { return ReadText(folder_ / "log"); }  // a line for each request

 private:
  std::string WriteConfiguration(uint16_t port, bool tls) const;  // its file
  void Start(std::optional<ServerProcess>& process, uint16_t port, bool tls);
  void Expect(const HttpAnswer& answer, const std::string& what) const;

  const std::string cloud_memory_;
  const TemporaryFolder folder_;
  const uint16_t port_;
  uint16_t tls_port_ = 0;
  std::string login_;  // "user:password"
  std::optional<ServerProcess> process_, tls_process_;
};

}  // namespace test
