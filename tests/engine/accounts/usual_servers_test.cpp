/*
 * Checks which servers are guessed for the domain of a mail address and how one set is picked from
 * the guesses. The first test looks at the list of candidates alone. The second hands over lists
 * of its own, likeliest first, with good, false and silent servers on this machine, and waits for
 * the answer to come by callback.
 */
#include "engine/accounts/usual_servers.h"

#include <gmock/gmock.h>

#include "platform/sockets/trust.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

using entity::ConnectionSecurity;

TEST(UsualServers, AreEncryptedAndBelongToTheDomain) {
  std::set<std::string> hosts;
  // Of the further host names, the one within the domain becomes a candidate, while
  // badexample.org, which merely ends in the same letters, does not.
  for (const DetectInfo& server :
       GetUsualServers("example.org", {"mx.example.org", "mx.stranger.test", "badexample.org"})) {
    EXPECT_NE(server.security, ConnectionSecurity::Clear);
    hosts.insert(server.host);
  }
  EXPECT_THAT(hosts, testing::ElementsAre("example.org", "imap.example.org", "mail.example.org", "mx.example.org",
                                          "pop.example.org", "smtp.example.org"));
}

TEST(UsualServers, TheLikeliestThatAnswersWithAGoodCertificateIsTaken) {
  const test::TemporaryFolder profile;
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const test::Dovecot server;
  const test::Certificate wrong = test::CertificateAuthority::Get().Issue("DNS:other.test");
  const test::Server impostor([&](test::Peer& peer) { peer.StartTls(wrong); });
  test::Client client(profile.path());
  const auto tls = [](int type, uint16_t port) {
    return DetectInfo{.host = "127.0.0.1", .port = port, .security = ConnectionSecurity::TLS, .type = type};
  };
  // Type 3 ends up as imap_port and type 2 as pop3_port, and a type 1 server must answer as well:
  // in the last case it does not, so even a good type 3 gives null. The first case passes over the
  // impostor for a later server whose certificate fits; the third has no better one and takes it.
  const std::tuple<std::vector<DetectInfo>, int, int> cases[] = {
      {{tls(3, 1), tls(3, impostor.port()), tls(3, server.imaps_port()), tls(2, server.pop3s_port()),
        tls(1, server.imaps_port())},
       server.imaps_port(),
       0},
      {{tls(3, 1), tls(2, server.pop3s_port()), tls(1, server.imaps_port())}, 0, server.pop3s_port()},
      {{tls(3, impostor.port()), tls(1, server.imaps_port())}, impostor.port(), 0},  // the login will say why
      {{tls(3, server.imaps_port()), tls(1, 1)}, -1, -1}};
  for (const auto& [candidates, imap, pop] : cases) {
    // Stays empty until the callback has run. A null answer becomes -1, -1, which keeps it apart
    // from no answer yet.
    std::optional<std::pair<int, int>> found;
    FindReachableServers(candidates, [&](const ServerConfig* servers) {
      found = servers ? std::pair(servers->imap_port, servers->pop3_port) : std::pair(-1, -1);
    });
    ASSERT_TRUE(test::RunUntil([&] { return found.has_value(); }, 30000));
    EXPECT_EQ(*found, std::pair(imap, pop));
  }
}

}  // namespace
}  // namespace qx
