/*
 * Runs whole account checks and folder listings against local servers and compares the error code
 * that comes back. Some tests use a real Dovecot, others a peer that is scripted line by line, so
 * that it can break the protocol at a chosen moment. Check picks the manager and the operation
 * that fit the server kind, and Run gives back the answer. Waiting times, the source of tokens and
 * the proxy are set through GetSessionServices before an operation starts.
 */
#include <atomic>

#include "protocol/base/proxy_tunnel.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/pop/pop_operations.h"
#include "protocol/smtp/smtp_operations.h"
#include "tests/peers/connection_limit.h"
#include "tests/peers/dovecot.h"
#include "tests/peers/proxy_server.h"
#include "tests/peers/server.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using test::Peer;

// What a server says at the beginning, how it answers a question for its abilities, and what it must never hear.
struct Protocol {
  ServerKind kind;
  std::string greeting;
  // Empty for IMAP, because its greeting already lists the capabilities.
  std::string abilities;  // with STARTTLS
  // Compared with the whole line, so for IMAP the client's first command has to carry the tag Q1.
  std::string start_tls, accepts_tls;
  std::string nonsense;
};
const Protocol kIMAP = {ServerKind::IMAP,
                        "* OK [CAPABILITY IMAP4rev1 STARTTLS AUTH=PLAIN] hi\r\n",
                        "",
                        "Q1 STARTTLS",
                        "Q1 OK go\r\n",
                        "HTTP/1.1 400 Bad Request\r\n"};
const Protocol kPOP = {ServerKind::POP3, "+OK hi\r\n", "+OK\r\nSTLS\r\nSASL PLAIN\r\n.\r\n",
                       "STLS",           "+OK go\r\n", "* OK hi\r\n"};
const Protocol kSMTP = {ServerKind::SMTP, "220 hi\r\n", "250-hi\r\n250-STARTTLS\r\n250 AUTH PLAIN\r\n",
                        "STARTTLS",       "220 go\r\n", "<html>\r\n"};

class LoginTest : public test::SessionTest {
 protected:
  SessionInfoPtr Info(ServerKind kind, uint16_t port, entity::ConnectionSecurity type,
                      const std::string& password = "secret") {
    return std::make_shared<SessionInfo>(kind, "127.0.0.1", "anna", password, type, port);
  }
  // manager_ is set anew for each call, because one test may check servers of all three kinds in
  // turn and the operation has to run in the manager of its own kind.
  test::Answer<Nothing> Check(SessionInfoPtr info) {
    if (info->kind() == ServerKind::IMAP) {
      manager_ = GetIMAPOperationManager();
      return Run(std::make_shared<IMAPCheckAccountOperation>(info, 3));
    }
    if (info->kind() == ServerKind::POP3) {
      manager_ = GetPOPOperationManager();
      return Run(std::make_shared<POPCheckAccountOperation>(info, 3));
    }
    manager_ = GetSMTPOperationManager();
    return Run(std::make_shared<SMTPCheckAccountOperation>(info, 3));
  }
};

TEST_F(LoginTest, LogsInInEveryWay) {
  // Dovecot offers only the mechanisms named here, so the client cannot fall back on plain when it
  // is to show that it knows cram-md5 or scram.
  for (const char* mechanisms : {"plain login", "login", "cram-md5", "scram-sha-1", "scram-sha-256"}) {
    SCOPED_TRACE(mechanisms);
    test::Dovecot server(std::string("auth_mechanisms = ") + mechanisms);
    // The quote and the backslash must be escaped in a quoted IMAP string, the space separates
    // arguments, and ü lies outside ASCII. A protocol that passes the password on without care
    // fails here.
    server.AddUser("anna", "s\"e\\cret ü");
    const std::tuple<ServerKind, uint16_t, entity::ConnectionSecurity> ways[] = {
        {ServerKind::IMAP, server.imap_port(), entity::ConnectionSecurity::Clear},
        {ServerKind::IMAP, server.imap_port(), entity::ConnectionSecurity::StartTLS},
        {ServerKind::IMAP, server.imaps_port(), entity::ConnectionSecurity::TLS},
        {ServerKind::POP3, server.pop3_port(), entity::ConnectionSecurity::Clear},
        {ServerKind::POP3, server.pop3_port(), entity::ConnectionSecurity::StartTLS},
        {ServerKind::POP3, server.pop3s_port(), entity::ConnectionSecurity::TLS}};
    for (const auto& [kind, port, type] : ways) {
      const auto answer = Check(Info(kind, port, type, "s\"e\\cret ü"));
      EXPECT_EQ(answer.code, ErrorCode::None) << ServerKindName(kind) << static_cast<int>(type) << answer.text;
    }
    const auto wrong = Info(ServerKind::IMAP, server.imaps_port(), entity::ConnectionSecurity::TLS, "wrong");
    EXPECT_EQ(Check(wrong).code, ErrorCode::Authentication);
  }
}

TEST_F(LoginTest, ARefusedPasswordIsNotTriedAgainAndAgain) {
  test::Dovecot server;
  server.AddUser("anna", "secret");
  const auto list = [&](const std::string& password) {
    // All calls share host, user and port and differ only in the password, so the pause has to
    // depend on the password too.
    const auto info = Info(ServerKind::IMAP, server.imap_port(), entity::ConnectionSecurity::Clear, password);
    return Run(std::make_shared<IMAPFetchFoldersOperation>(info, 1)).code;
  };
  EXPECT_EQ(list("old"), ErrorCode::Authentication);
  EXPECT_EQ(list("old"), ErrorCode::QXAuthConfined);
  EXPECT_EQ(list("secret"), ErrorCode::None);  // the user has typed another one
  // The login with "secret" has succeeded in between, which ended the pause for "old", so the
  // server is asked again.
  EXPECT_EQ(list("old"), ErrorCode::Authentication);
  server.AddUser("anna", "old");  // now the server has it, too
  // The server would take this password by now. That the answer is still QXAuthConfined shows that
  // it comes from the pause and not from the server.
  EXPECT_EQ(list("old"), ErrorCode::QXAuthConfined);
  const auto info = Info(ServerKind::IMAP, server.imap_port(), entity::ConnectionSecurity::Clear, "old");
  // An account check goes to the server in spite of the pause, and its success ends the pause, so
  // the listing after it works as well.
  EXPECT_EQ(Check(info).code, ErrorCode::None);
  EXPECT_EQ(list("old"), ErrorCode::None);
  EXPECT_EQ(list("other"), ErrorCode::Authentication);
  // Removing the sessions of this one account also forgets its refusal: the next try gets
  // Authentication from the server instead of QXAuthConfined.
  SessionManager::GetInstance()->RemoveSessions(info->GetKey());
  EXPECT_EQ(list("other"), ErrorCode::Authentication);
  // The user asks for it, again and again.
  for (const ErrorCode code : {ErrorCode::Authentication, ErrorCode::QXAuthConfined}) {
    // The first request lets one more try through to the server. The second follows at once and is
    // held back, so repeated requests cannot produce a refusal each.
    SessionManager::GetInstance()->LetLoginBeTried(*info);
    EXPECT_EQ(list("other"), code);
  }
  // Unlike RemoveSessions, this keeps the pauses. Otherwise each step of the network coming back
  // would send the refused password once more.
  SessionManager::GetInstance()->RemoveAllSessions();  // a computer that wakes up finds its network in several steps
  EXPECT_EQ(list("other"), ErrorCode::QXAuthConfined);
}

TEST_F(LoginTest, ARefusedLoginThatMayBeTriedAgainAlsoGetsItsTurnOnAFullServer) {
  test::Dovecot server;
  for (const char* const user : {"anna", "bert"}) server.AddUser(user, "secret");
  // Two connections are all there is: the idling session of anna holds one, and the listings of
  // anna and bert have to compete for the other.
  const test::ConnectionLimit limit(server.imap_port(), 2);
  const auto list = [&](const char* user) {
    const auto info =
        std::make_shared<IMAPSessionInfo>("127.0.0.1", user, "secret", entity::ConnectionSecurity::Clear, limit.port());
    return Run(std::make_shared<IMAPFetchFoldersOperation>(info, 2)).code;
  };
  const auto info = Info(ServerKind::IMAP, limit.port(), entity::ConnectionSecurity::Clear, "secret");
  const auto idle = Start<IdleResult>(std::make_shared<IMAPIdleOperation>(info, 2));
  // The idling session must be logged in before the password changes, or its own login would be
  // the refused one.
  ASSERT_TRUE(test::RunUntil([&] { return server.ReadLog().contains("user=<anna>"); }, 60000));
  server.AddUser("anna", "changed");
  // The listing needs a login of its own, which fails although the idling session of the same user
  // is still up.
  EXPECT_EQ(list("anna"), ErrorCode::Authentication);
  server.AddUser("anna", "secret");
  EXPECT_EQ(list("bert"), ErrorCode::None);  // and keeps the connection
  SessionManager::GetInstance()->LetLoginBeTried(*info);
  EXPECT_EQ(list("anna"), ErrorCode::None);
  // Shows that the limit was really reached. Without this the test could pass on a server that was
  // never full.
  EXPECT_GT(limit.refused(), 0);
}

TEST_F(LoginTest, EveryBrokenServerGivesItsErrorInTime) {
  // Shortens the waits, so that a server that says nothing is given up well within the five
  // seconds allowed below.
  GetSessionServices().connect = GetSessionServices().answer = 1;
  std::atomic<bool> heard_password = false;
  // What comes after the client has asked for TLS.
  const auto until_tls = [](Peer& peer, const Protocol& protocol) {
    peer.Write(protocol.greeting);
    // Anything but the request for TLS is answered with the abilities, which serves EHLO and CAPA
    // alike. An empty line ends the loop, and false tells the caller that TLS was never asked for.
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      if (line == protocol.start_tls) return true;
      peer.Write(protocol.abilities);
    }
    return false;
  };
  // Reads on to the end of the talk and notes any sign of a login. One flag serves all cases,
  // since no password may leave the client in any of them.
  const auto listen = [&](Peer& peer) {
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      heard_password = heard_password || line.find("AUTH") != line.npos || line.find("LOGIN") != line.npos ||
                       line.find("PASS") != line.npos || line.find("secret") != line.npos;
    }
  };
  // The two certificates fail for opposite reasons: this one names the right address but comes
  // from an unknown issuer, the next has an issuer the tests know but names mail.test instead of
  // 127.0.0.1.
  const test::Certificate unknown = test::MakeUnknownCertificate("IP:127.0.0.1");
  const test::Certificate other = test::CertificateAuthority::Get().Issue("DNS:mail.test");
  const struct {
    const char* what;
    entity::ConnectionSecurity type;
    ErrorCode code;
    std::function<void(Peer&, const Protocol&)> talk;
  } cases[] = {
      {"says nothing", entity::ConnectionSecurity::Clear, ErrorCode::Connection,
       [&](Peer& peer, auto&) { listen(peer); }},
      {"hangs up", entity::ConnectionSecurity::Clear, ErrorCode::Connection, [](Peer&, auto&) {}},
      {"hangs up after its greeting", entity::ConnectionSecurity::StartTLS, ErrorCode::Connection,
       [](Peer& peer, auto& protocol) { peer.Write(protocol.greeting); }},
      {"speaks another protocol", entity::ConnectionSecurity::Clear, ErrorCode::Parse,
       [&](Peer& peer, auto& protocol) {
         peer.Write(protocol.nonsense);
         listen(peer);
       }},
      {"has no TLS", entity::ConnectionSecurity::StartTLS, ErrorCode::TLSNotAvailable,
       [&](Peer& peer, auto& protocol) {
         const bool imap = protocol.kind == ServerKind::IMAP;
         // The IMAP greeting here leaves out STARTTLS, since the usual one would promise it.
         peer.Write(imap ? "* OK [CAPABILITY IMAP4rev1] hi\r\n" : protocol.greeting);
         peer.ReadLine();
         if (protocol.kind == ServerKind::SMTP) peer.Write("250 AUTH PLAIN\r\n");
         // The second -ERR lies ready for whatever command the client sends after its question for
         // the abilities.
         if (protocol.kind == ServerKind::POP3) peer.Write("-ERR\r\n-ERR\r\n");
         listen(peer);
       }},
      {"refuses TLS", entity::ConnectionSecurity::StartTLS, ErrorCode::TLSNotAvailable,
       [&](Peer& peer, auto& protocol) {
         if (!until_tls(peer, protocol)) return;
         peer.Write(protocol.kind == ServerKind::IMAP   ? "Q1 NO\r\n"
                    : protocol.kind == ServerKind::SMTP ? "454 no\r\n"
                                                        : "-ERR\r\n");
         listen(peer);
       }},
      {"goes on in the clear", entity::ConnectionSecurity::StartTLS, ErrorCode::TLSNotAvailable,
       [&](Peer& peer, auto& protocol) {
         if (!until_tls(peer, protocol)) return;
         peer.Write(protocol.accepts_tls);
         // Takes in the beginning of the client's handshake, so that the plain greeting arrives
         // where the client expects the server's part of it.
         peer.Read();
         peer.Write(protocol.greeting);
         listen(peer);
       }},
      {"has somebody on the line", entity::ConnectionSecurity::StartTLS, ErrorCode::TLSNotAvailable,
       [&](Peer& peer, auto& protocol) {
         if (!until_tls(peer, protocol)) return;
         // The greeting travels right behind the consent, before any handshake. Such bytes were
         // never encrypted, so the client must give up instead of reading them later as if they
         // had come through TLS.
         peer.Write(protocol.accepts_tls + protocol.greeting);
         listen(peer);
       }},
      {"has an unknown certificate", entity::ConnectionSecurity::StartTLS, ErrorCode::Certificate,
       [&](Peer& peer, auto& protocol) {
         if (!until_tls(peer, protocol)) return;
         peer.Write(protocol.accepts_tls);
         if (peer.StartTls(unknown)) listen(peer);
       }},
      {"has the certificate of another", entity::ConnectionSecurity::TLS, ErrorCode::Certificate,
       [&](Peer& peer, auto&) {
         if (peer.StartTls(other)) listen(peer);
       }},
  };
  for (const Protocol* protocol : {&kIMAP, &kPOP, &kSMTP}) {
    for (const auto& each : cases) {
      SCOPED_TRACE(std::string(ServerKindName(protocol->kind)) + ": the server " + each.what);
      test::Server server([&](Peer& peer) { each.talk(peer, *protocol); });
      const int64_t begin = platform::TicksMs();
      const auto answer = Check(Info(protocol->kind, server.port(), each.type));
      EXPECT_EQ(answer.code, each.code) << answer.text;
      EXPECT_LT(platform::TicksMs() - begin, 5000);
    }
    // Nobody listens on this port, so the connection itself is refused.
    EXPECT_EQ(Check(Info(protocol->kind, test::FindFreePort(), entity::ConnectionSecurity::Clear)).code,
              ErrorCode::Connection);
    // An empty host name gets an error of its own instead of counting as a failed connection.
    EXPECT_EQ(
        Check(std::make_shared<SessionInfo>(protocol->kind, "", "a", "b", entity::ConnectionSecurity::TLS, 1)).code,
        ErrorCode::NoValidServerFound);
  }
  EXPECT_FALSE(heard_password);
}

TEST_F(LoginTest, NeverTrustsALoginThatWasMadeForIt) {
  test::Server server([](Peer& peer) {
    // PREAUTH says that the session is already logged in, and IMAP allows STARTTLS only before
    // that. Going on would mean working unencrypted although TLS was demanded, so the client has
    // to stop, even though STARTTLS is on offer.
    peer.Write("* PREAUTH [CAPABILITY IMAP4rev1 STARTTLS] you are in\r\n");
    peer.ReadLine();
  });
  EXPECT_EQ(Check(Info(ServerKind::IMAP, server.port(), entity::ConnectionSecurity::StartTLS)).code,
            ErrorCode::TLSNotAvailable);
}

TEST_F(LoginTest, RefusalsAreToldApart) {
  // The texts in brackets and the extended codes decide, not the plain refusal alone: 535 with
  // 5.7.8 is a wrong password, 535 with 5.7.1 a prohibition, and 454 means TooOften with 4.7.0 but
  // SystemBusy without it.
  const struct {
    ServerKind kind;
    const char* answer;
    ErrorCode code;
  } cases[] = {
      {ServerKind::IMAP, "[AUTHENTICATIONFAILED] Invalid credentials", ErrorCode::Authentication},
      {ServerKind::IMAP, "[ALERT] Application-specific password required",
       ErrorCode::GmailApplicationSpecificPasswordRequired},
      {ServerKind::IMAP, "[ALERT] Your account is not enabled for IMAP use", ErrorCode::GmailIMAPNotEnabled},
      {ServerKind::IMAP, "Too many simultaneous connections", ErrorCode::GmailTooManySimultaneousConnections},
      {ServerKind::IMAP, "[UNAVAILABLE] later", ErrorCode::SystemBusy},
      {ServerKind::IMAP, "[PRIVACYREQUIRED] use TLS", ErrorCode::TLSNotAvailable},
      {ServerKind::IMAP, "[EXPIRED] password", ErrorCode::PassChanged},
      {ServerKind::POP3, "[IN-USE] locked", ErrorCode::SystemBusy},
      {ServerKind::POP3, "[LOGIN-DELAY] wait", ErrorCode::TooOften},
      {ServerKind::POP3, "wrong", ErrorCode::Authentication},
      {ServerKind::SMTP, "535 5.7.8 wrong", ErrorCode::Authentication},
      {ServerKind::SMTP, "535 5.7.1 forbidden", ErrorCode::HasForbidden},
      {ServerKind::SMTP, "538 5.7.11 encrypt", ErrorCode::TLSNotAvailable},
      {ServerKind::SMTP, "454 4.7.0 later", ErrorCode::TooOften},
      {ServerKind::SMTP, "454 busy", ErrorCode::SystemBusy},
  };
  for (const auto& each : cases) {
    test::Server server([&](Peer& peer) {
      const bool imap = each.kind == ServerKind::IMAP, pop = each.kind == ServerKind::POP3;
      // SASL-IR lets the client send its credentials along with the command, so the very next line
      // is the login. POP3 and SMTP first need one exchange about the abilities.
      peer.Write(imap ? "* OK [CAPABILITY IMAP4rev1 SASL-IR AUTH=PLAIN] hi\r\n" : pop ? kPOP.greeting : kSMTP.greeting);
      if (!imap) {
        peer.ReadLine();
        peer.Write(pop ? kPOP.abilities : kSMTP.abilities);
      }
      peer.ReadLine();
      // SMTP gets no prefix, because its answers in the table begin with their code.
      peer.Write((imap ? "Q1 NO " : pop ? "-ERR " : "") + std::string(each.answer) + "\r\n");
      // Waits for the client's next line or its leaving, since returning would hang up.
      peer.ReadLine();
    });
    EXPECT_EQ(Check(Info(each.kind, server.port(), entity::ConnectionSecurity::Clear)).code, each.code) << each.answer;
  }
}

TEST_F(LoginTest, ARefusedTokenIsRenewedOnce) {
  std::vector<std::string> refused;
  GetSessionServices().get_access_token = [&](const SessionInfo& info, const std::string& old, auto*,
                                              std::string* token) {
    *token = info.oauth_token() + std::to_string(refused.size() + 1);
    refused.push_back(old);  // who compares it with the new one finds the old one still
    return refused.size() > 2 ? SessionServices::Token::Refused : SessionServices::Token::Ok;
  };
  std::atomic<bool> takes_second = true;
  test::Server server([&](Peer& peer) {
    peer.Write("* OK [CAPABILITY IMAP4rev1 SASL-IR AUTH=XOAUTH2 AUTH=PLAIN] hi\r\n");
    // "user=anna", "auth=Bearer refresh2"
    const bool is_second = peer.ReadLine() == "Q1 AUTHENTICATE XOAUTH2 dXNlcj1hbm5hAWF1dGg9QmVhcmVyIHJlZnJlc2gyAQE=";
    if (is_second && takes_second) {
      peer.Write("Q1 OK [CAPABILITY IMAP4rev1] in\r\n");
    } else {
      // With XOAUTH2 a refusal comes first as a challenge. The client has to answer it with an
      // empty line before the server sends its NO, and a client that skips this would hang.
      peer.Write("+ eyJzdGF0dXMiOiI0MDEifQ==\r\n");
      EXPECT_EQ(peer.Read(), "\r\n");
      peer.Write("Q1 NO [AUTHENTICATIONFAILED] token\r\n");
    }
    peer.ReadLine();
  });
  auto info = std::make_shared<SessionInfo>(ServerKind::IMAP, "127.0.0.1", "anna", "",
                                            entity::ConnectionSecurity::Clear, server.port());
  info->SetAuthType(kAuthTypeOAuth);
  info->SetOAuthToken("refresh");
  EXPECT_EQ(Check(info).code, ErrorCode::None);
  // The first call has no old token to name, the second names the one just refused. Exactly two
  // entries mean one renewal.
  EXPECT_THAT(refused, testing::ElementsAre("", "refresh1"));
  EXPECT_EQ(Check(info).code, ErrorCode::Authentication);  // and now the refresh token is refused itself
  GetSessionServices().get_access_token = nullptr;
  // Without a source of tokens there is nothing to log in with, which counts as a connection error
  // and not as a refused login.
  EXPECT_EQ(Check(info).code, ErrorCode::Connection);
}

TEST_F(LoginTest, ConnectsThroughProxies) {
  test::Dovecot server;
  server.AddUser("anna", "secret");
  using Kind = test::ProxyServer::Kind;
  for (const Kind kind : {Kind::kHttp, Kind::kSocks4, Kind::kSocks5}) {
    for (const char* user : {"", "proxyuser"}) {
      if (kind == Kind::kSocks4 && *user) continue;  // knows no passwords
      SCOPED_TRACE(std::to_string(kind) + user);
      const test::ProxyServer proxy(kind, user, *user ? "pass" : "");
      // The numbers of CustomProxy are one higher than those of the test server's Kind.
      auto settings = std::make_shared<proxy::CustomProxy>(
          proxy::CustomProxy{kind + 1, "127.0.0.1", proxy.port(), user, *user ? "pass" : ""});
      // Holds settings by reference, so the replacement with the wrong password further down takes
      // effect without setting this again.
      GetSessionServices().find_proxy = [&](const SessionInfo&, platform::Canceller*) { return settings; };
      auto info = std::make_shared<IMAPSessionInfo>("localhost", "anna", "secret", entity::ConnectionSecurity::StartTLS,
                                                    server.imap_port());
      const auto answer = Check(info);
      EXPECT_EQ(answer.code, ErrorCode::None) << answer.text;
      // The proxy must be given the name and not an address looked up by the client, and the whole
      // check may use only one connection. This has to come before the calls of
      // TestProxyAvailable, which go through the same proxy.
      EXPECT_THAT(proxy.targets(), testing::ElementsAre("localhost:" + std::to_string(server.imap_port())));
      EXPECT_EQ(TestProxyAvailable("localhost", server.pop3_port(), *settings), 0);
      // The proxy works here, but nobody listens behind it, and that must not pass as available.
      EXPECT_NE(TestProxyAvailable("localhost", test::FindFreePort(), *settings), 0);
      if (!*user) continue;
      // Changes a copy, so that a session still holding the earlier settings keeps the right
      // password.
      settings = std::make_shared<proxy::CustomProxy>(*settings);
      settings->password = "wrong";
      EXPECT_EQ(TestProxyAvailable("localhost", server.imap_port(), *settings),
                static_cast<int>(ProxyResult::Authentication));
      // Connection and not Authentication, because the mail password was not what was refused.
      EXPECT_EQ(Check(info).code, ErrorCode::Connection);
    }
  }
}

}  // namespace
}  // namespace mail
