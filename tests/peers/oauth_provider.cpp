/*
 * Runs a token service in Python together with a Dovecot and an SMTP server that ask it about
 * tokens. Both of its ports are chosen first, because the mail settings need its address before it
 * runs, while its command line needs the ports of the mail servers. Later requests all pass
 * through Ask, on the plain port: Order posts to it, Grant builds on Order, and Count reads the
 * log.
 */
#include "tests/peers/oauth_provider.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "tests/peers/server.h"

namespace test {
namespace {

// How the mail server asks whose a token is. Old ones read that from a file of its own.
std::string MakeMailSettings(const std::string& provider, const std::string& file) {
  const std::vector<std::string> questions = {
      "introspection_mode = get",
      "introspection_url = " + provider + "/who?access_token=", "username_attribute = username",
      "active_attribute = active", "active_value = true"};
  // The same lines serve both versions: bare in the file, and prefixed in the main settings, where
  // "active_value = true" becomes "oauth2_active_value = true".
  std::string own, all;
  for (const std::string& line : questions) {
    own += line + '\n';
    all += "oauth2_" + line + '\n';
  }
  WriteText(file, own);
  const bool reads_file = Dovecot::IsOldVersion();
  return "auth_mechanisms = plain login xoauth2\npassdb tokens {\n  driver = oauth2\n  mechanisms = xoauth2\n" +
         (reads_file ? "  args = " + file + "\n}\n" : "}\n" + all);
}

// The flag and the port must change together: 2 goes with the TLS ports, 1 with the open ones.
std::string MakeServers(const Dovecot& mails, const SmtpServer& sending, bool encrypted) {
  const auto server = [encrypted](uint16_t open, uint16_t tls) {
    return R"({"server":"localhost","flag":)" + std::to_string(encrypted ? 2 : 1) + R"(,"port":)" +
           std::to_string(encrypted ? tls : open) + "}";
  };
  return R"({"imap":)" + server(mails.imap_port(), mails.imaps_port()) + R"(,"smtp":)" +
         server(sending.smtp_port(), sending.smtps_port()) + "}";
}

}  // namespace

OAuthProvider::OAuthProvider(ChannelServices* services, const std::vector<std::string>& users, bool encrypted_mails)
    : port_(FindFreePort()), plain_port_(FindFreePort()), page_("https://localhost:" + std::to_string(port_)) {
  const std::string plain = "http://127.0.0.1:" + std::to_string(plain_port_);
  // Lets mail server processes that run as another user reach oauth2.conf in here.
  chmod(folder_.path().c_str(), 0755);
  mails_.emplace(MakeMailSettings(plain, folder_ / "oauth2.conf"));
  const auto knows = [this](const std::string& user, const std::string& token) {
    return Ask("GET /who?access_token=" + token).find('"' + user + '"') != std::string::npos;
  };
  sending_.emplace(*mails_, SmtpRules{.has_token = knows});

  const Certificate certificate = CertificateAuthority::Get().Issue("DNS:localhost");
  std::vector<std::string> command = {"python3",       FindPeer("oauth_peer.py"),
                                      "--settings",    services->settings_file(),
                                      "--port",        std::to_string(port_),
                                      "--plain-port",  std::to_string(plain_port_),
                                      "--certificate", certificate.file,
                                      "--key",         certificate.key_file,
                                      "--servers",     MakeServers(*mails_, *sending_, encrypted_mails)};
  for (const std::string& user : users) command.insert(command.end(), {"--user", user});
  process_.emplace(command);
  // The service must listen before anyone is sent to its token address, which the next order does.
  EXPECT_TRUE(process_->WaitForPort(plain_port_, 60'000));
  services->Order(R"({"do":"relay","token_url":")" + plain + R"(/token","client_secret":"letterbox secret"})");
}

std::string OAuthProvider::Ask(const std::string& request) {
  Peer line(ConnectToLoopback(plain_port_));
  line.Write(request);
  // A GET comes as its bare start, such as "GET /log", and is completed here. Order passes a
  // finished request, after whose body nothing may follow.
  if (request.starts_with("GET")) line.Write(" HTTP/1.0\r\n\r\n");
  std::string answer;
  // The length in the head is not looked at: the answer is complete when the other side ends the
  // connection, hence HTTP/1.0.
  for (std::string more; !(more = line.Read()).empty();) answer += more;
  return answer;
}

std::string OAuthProvider::Order(const std::string& order) {
  const std::string head = "POST /order HTTP/1.0\r\nContent-Length: " + std::to_string(order.size()) + "\r\n\r\n";
  const std::string answer = Ask(head + order);
  EXPECT_THAT(answer, testing::HasSubstr("200 OK")) << order;
  return answer.substr(answer.find("\r\n\r\n") + 4);
}

std::string OAuthProvider::Grant(const std::string& user) {
  const std::string answer = Order(R"({"grant":")" + user + "\"}");
  // Must match the answer to the letter, with the space after the colon. For the token "abc" the
  // answer has 24 characters: 19 for this beginning, 3 for the token and 2 for the closing quote
  // and brace.
  constexpr std::string_view kBegin = R"({"refresh_token": ")";
  return answer.substr(kBegin.size(), answer.size() - kBegin.size() - 2);
}

int OAuthProvider::Count(const std::string& entry) {
  const std::string log = Ask("GET /log");
  int count = 0;
  // Moves on by one character only, so overlapping matches count as well.
  for (size_t at = 0; (at = log.find(entry, at)) != log.npos; ++at) ++count;
  return count;
}

void OAuthProvider::TrustCertificates(const std::string& home) {
  const std::string store = home + "/.pki/nssdb";
  std::filesystem::create_directories(store);
  const std::string command = "certutil -d 'sql:" + store + "' ";
  // The database has to exist before the certificate can be added. The paths stand in single
  // quotes, so they may not contain one.
  EXPECT_EQ(std::system((command + "-N --empty-password").c_str()), 0);
  EXPECT_EQ(std::system((command + "-A -t C,, -n tests -i '" + CertificateAuthority::Get().file() + "'").c_str()), 0);
}

}  // namespace test
