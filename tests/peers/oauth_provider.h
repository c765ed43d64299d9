#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tests/peers/channel_services.h"
#include "tests/peers/dovecot.h"
#include "tests/peers/smtp_server.h"

namespace test {

// A mail provider that signs in on its own page: oauth_peer.py, with real mail servers that ask it whose a token is.
// The maker's relay exchanges its codes. Its addresses are @letterbox.example, which end their login on a page of their
// own, and @other.letterbox.example, which end it by an address that no browser opens.
class OAuthProvider {
 public:
  // users: "lin@letterbox.example:secret". The settings of the services name it from then on. Without encryption its
  // mail servers are for a client that does not trust the tests' certificates.
  OAuthProvider(ChannelServices* services, const std::vector<std::string>& users, bool encrypted_mails = true);

  std::string Order(const std::string& order);  // as oauth_peer.py tells; its answer
  std::string Grant(const std::string& user);   // a refresh token, without the page
  int Count(const std::string& entry);          // of its log: ["token", "refresh_token"]
  uint16_t order_port() const { return plain_port_; }
  const std::string& page() const { return page_; }  // the address before every path

  // Whoever has this home trusts the certificates of the tests, in the browser.
  static void TrustCertificates(const std::string& home);

  Dovecot& mails() { return *mails_; }
  SmtpServer& sending() { return *sending_; }

 private:
  std::string Ask(const std::string& request);

  const TemporaryFolder folder_;
  const uint16_t port_, plain_port_;
  const std::string page_;
  std::optional<Dovecot> mails_;
  std::optional<SmtpServer> sending_;
  std::optional<ServerProcess> process_;
};

}  // namespace test
