/*
 * Feeds candidate servers to an AccountConfigDetectFlow and checks which of them end up in the
 * detected account, or which error comes back when detection fails. Tests build candidates with
 * MakeCandidate and hand them to Detect, which adds them to a fresh flow in the given order and
 * lets Run wait for the answer. Run leaves that answer in error_ and account_, which the next run
 * overwrites, so expectations have to follow their own run directly. Tests that need the flow
 * itself, to cancel it or to ask which candidate failed, create one and call Run themselves.
 */
#include "engine/accounts/account_config_detect_flow.h"

#include <gtest/gtest.h>

#include <atomic>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/sockets/trust.h"
#include "protocol/base/certificate_fault.h"
#include "protocol/base/operation_manager.h"
#include "shared/thread_manager.h"
#include "tests/peers/smtp_server.h"

namespace qx {
namespace {

using Type = DetectInfo::Type;

class AccountConfigDetectFlowTest : public testing::Test {
 protected:
  AccountConfigDetectFlowTest() { server_.AddUser("anna", "secret"); }
  // The body of a destructor runs before the members are destroyed, so the mail operations are
  // shut down while loop_, server_ and exit_manager_ still exist.
  ~AccountConfigDetectFlowTest() override { mail::AsyncMailOperationManager::Shutdown(); }

  // Leaves security at the default of DetectInfo; a test that wants TLS or StartTLS sets it on the
  // returned copy. The default password is the one server_ knows for "anna", so "wrong" as third
  // argument is what makes a login fail.
  DetectInfo MakeCandidate(Type type, uint16_t port, const std::string& password = "secret") {
    DetectInfo candidate;
    candidate.type = type;
    candidate.host = "127.0.0.1";
    candidate.port = port;
    candidate.user = "anna";
    candidate.pass = password;
    return candidate;
  }
  // Turns the asynchronous answer into a synchronous one by running the loop until the callback
  // has come, for at most 30 seconds. The callback refers to a local counter, so the flow must be
  // done with it when this returns. An account is expected on failure too: it is dereferenced
  // regardless of the error, and its type is then 0.
  void Run(AccountConfigDetectFlow* flow, bool detect_smtp) {
    int answers = 0;
    flow->Start(detect_smtp, [&](const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
      ++answers;
      error_ = error;
      account_ = std::move(*account);
    });
    EXPECT_TRUE(test::RunUntil([&] { return answers > 0; }, 30000));
    // The wait ends at one answer or more, so a flow that answers twice in the same turn of the
    // loop is noticed here.
    EXPECT_EQ(answers, 1);
  }
  void Detect(const std::vector<DetectInfo>& candidates, bool detect_smtp = false) {
    AccountConfigDetectFlow flow;
    for (const DetectInfo& candidate : candidates) flow.AddServerConfig(candidate);
    Run(&flow, detect_smtp);
  }

  // Members are destroyed in reverse order: exit_manager_ comes first and therefore outlives the
  // loop and the server.
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  test::Dovecot server_;
  shared::ErrorPtr error_;
  entity::AccountInfo account_;
};

TEST_F(AccountConfigDetectFlowTest, TheFirstServerOfEachProtocolThatWorksIsTaken) {
  DetectInfo pop = MakeCandidate(Type::kPOP3, server_.pop3_port());
  pop.retentionTime = 7;
  // Order matters. IMAP at port 1 fails, the real port works and is taken, and the one at port 2
  // has no influence. POP3 works as well and is kept next to IMAP, but the account type is that of
  // IMAP, 2. Without a request to probe SMTP its first candidate, port 3, is taken although
  // nothing has tested it.
  Detect({MakeCandidate(Type::kIMAP, 1), MakeCandidate(Type::kIMAP, server_.imap_port()), MakeCandidate(Type::kIMAP, 2),
          pop, MakeCandidate(Type::kSMTP, 3), MakeCandidate(Type::kSMTP, 4)});
  EXPECT_FALSE(error_) << shared::ToText(error_);
  EXPECT_EQ(account_.meta.type, 2);
  EXPECT_EQ(account_.config.Type, 2);
  EXPECT_EQ(account_.config.GetPassword(), "secret");
  EXPECT_EQ(account_.config.IMAPServerConfig->port, server_.imap_port());
  EXPECT_EQ(account_.config.POPServerConfig->retentionTime, 7);
  EXPECT_EQ(account_.config.SMTPServerConfig->port, 3);  // not probed

  // With POP3 as the sole protocol the type becomes 3, so the 2 above came from IMAP being
  // preferred and not from a fixed value.
  Detect({pop});
  EXPECT_EQ(account_.meta.type, 3);
}

// Each row is a detection of its own with a single candidate, so the error can come from that
// candidate alone. The code tells the kinds of failure apart, the domain names the protocol, and
// the description is the text expected for it.
TEST_F(AccountConfigDetectFlowTest, TheUserLearnsWhatIsWrong) {
  DetectInfo untrusted = MakeCandidate(Type::kIMAP, server_.imaps_port());
  untrusted.security = entity::ConnectionSecurity::TLS;
  // Same TLS setting, but pointed at the port that speaks plain IMAP. The connection succeeds and
  // the handshake cannot, which has to be told apart from an unreachable server: TLSNotAvailable,
  // not Connection.
  DetectInfo at_clear_port = untrusted;
  at_clear_port.port = server_.imap_port();
  const struct {
    DetectInfo candidate;
    mail::ErrorCode code;
    std::string domain, description;
  } cases[] = {
      {MakeCandidate(Type::kIMAP, server_.imap_port(), "wrong"), mail::ErrorCode::Authentication, "IMAP Error Domain",
       "Error Authentication"},
      {MakeCandidate(Type::kPOP3, server_.pop3_port(), "wrong"), mail::ErrorCode::Authentication, "POP Error Domain",
       "Error Authentication"},
      {MakeCandidate(Type::kIMAP, 1), mail::ErrorCode::Connection, "IMAP Error Domain", "Error Connection"},
      {untrusted, mail::ErrorCode::Certificate, "IMAP Error Domain", mail::kCertificateUnknown},
      {at_clear_port, mail::ErrorCode::TLSNotAvailable, "IMAP Error Domain", "Error TLSNotAvailable"},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.description);
    Detect({expected.candidate});
    EXPECT_EQ(account_.meta.type, 0);
    // Has to be an ASSERT, since the lines below dereference error_.
    ASSERT_TRUE(error_);
    EXPECT_EQ(mail::CodeOf(error_), expected.code);
    EXPECT_EQ(error_->domain, expected.domain);
    EXPECT_EQ(error_->description, expected.description);
  }

  // Without candidates there is nothing to try, yet the flow must still call back, and with an
  // error; otherwise Run would wait until its timeout.
  Detect({});
  EXPECT_EQ(account_.meta.type, 0);
  EXPECT_TRUE(error_);
}

TEST_F(AccountConfigDetectFlowTest, TheServerThatSendsIsProbedOnRequest) {
  const DetectInfo imap = MakeCandidate(Type::kIMAP, server_.imap_port());
  // The same kind of SMTP candidate that passes unprobed elsewhere now fails the whole detection:
  // IMAP works, but the type stays 0 and the error is that of SMTP.
  Detect({imap, MakeCandidate(Type::kSMTP, 1)}, true);
  EXPECT_EQ(account_.meta.type, 0);
  ASSERT_TRUE(error_);
  EXPECT_EQ(error_->domain, "SMTP Error Domain");

  const test::SmtpServer sending(server_);
  // A failing SMTP candidate does not end the search. Port 1 is tried and passed over, and the
  // port of the working server lands in the account.
  Detect({imap, MakeCandidate(Type::kSMTP, 1), MakeCandidate(Type::kSMTP, sending.smtp_port())}, true);
  EXPECT_FALSE(error_) << shared::ToText(error_);
  EXPECT_EQ(account_.meta.type, 2);
  EXPECT_EQ(account_.config.SMTPServerConfig->port, sending.smtp_port());
}

// Each refusal counts towards a lock, and it is the receiving server that has to be mended.
TEST_F(AccountConfigDetectFlowTest, WhereReceivingFailsSendingIsNotTried) {
  // Incremented by the handler at each connection, so 0 at the end proves more than an SMTP login
  // that was left out: the server was not even contacted.
  std::atomic<int> connections = 0;
  const test::Server sending([&](test::Peer&) { ++connections; });
  AccountConfigDetectFlow flow;
  flow.AddServerConfig(MakeCandidate(Type::kIMAP, server_.imap_port(), "wrong"));
  flow.AddServerConfig(MakeCandidate(Type::kSMTP, sending.port(), "wrong"));
  Run(&flow, true);
  EXPECT_EQ(error_->domain, "IMAP Error Domain");
  // failed() names the candidate behind the error, which is why the flow is kept here instead of
  // calling Detect.
  EXPECT_EQ(flow.failed().type, Type::kIMAP);
  EXPECT_EQ(connections, 0);
}

TEST_F(AccountConfigDetectFlowTest, ASilentServerHasFifteenSeconds) {
  // Reads what the client sends and never writes, so the client waits for a greeting that does not
  // come.
  const test::Server silent([](test::Peer& peer) { peer.Read(); });
  DetectInfo encrypted = MakeCandidate(Type::kIMAP, silent.port());
  encrypted.security = entity::ConnectionSecurity::StartTLS;
  const int64_t start = platform::TicksMs();
  Detect({encrypted, MakeCandidate(Type::kIMAP, silent.port())});  // which would be as silent without encryption
  EXPECT_EQ(mail::CodeOf(error_), mail::ErrorCode::Connection);
  // Two candidates lead to the same silent server. If each were given its fifteen seconds, the sum
  // of 30 would exceed this limit of 20, so the second must not be waited for in full.
  EXPECT_LT(platform::TicksMs() - start, 20000);
}

// In the clear nobody can tell a right password from a wrong one.
TEST_F(AccountConfigDetectFlowTest, AServerThatTakesLoginsUnderTLSOnlySaysSo) {
  test::Dovecot strict("listen = 127.0.0.1, 127.0.0.2\ndisable_plaintext_auth = yes\nauth_mechanisms = plain login\n");
  strict.AddUser("anna", "secret");
  // The first entry spells out std::pair to fix the element type; the second, in bare braces, is
  // converted to it.
  for (const auto& [type, port] : {std::pair(Type::kIMAP, strict.imap_port()), {Type::kPOP3, strict.pop3_port()}}) {
    DetectInfo candidate = MakeCandidate(type, port);
    candidate.host = "127.0.0.2";  // for Dovecot a connection from elsewhere
    Detect({candidate});
    EXPECT_EQ(mail::CodeOf(error_), mail::ErrorCode::TLSNotAvailable) << int{type};
  }
  const test::SmtpServer sending(server_, {.login_needs_tls = true});
  const DetectInfo imap = MakeCandidate(Type::kIMAP, server_.imap_port());
  // The password is wrong on purpose: the answer must be about the missing encryption and not
  // Authentication, as the server refuses before the password matters.
  Detect({imap, MakeCandidate(Type::kSMTP, sending.smtp_port(), "wrong")}, true);
  EXPECT_EQ(mail::CodeOf(error_), mail::ErrorCode::TLSNotAvailable);
}

// Whoever listens would have the password, be it the right one or not.
TEST_F(AccountConfigDetectFlowTest, AServerThatCanEncryptGetsNoPasswordInTheClear) {
  // With the test authority trusted, the certificates of the local servers pass the check and an
  // upgrade by StartTLS can succeed.
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const test::SmtpServer sending(server_);
  for (const auto& [type, port] : {std::pair(Type::kIMAP, server_.imap_port()), {Type::kPOP3, server_.pop3_port()}}) {
    Detect({MakeCandidate(type, port), MakeCandidate(Type::kSMTP, sending.smtp_port())}, true);
    EXPECT_FALSE(error_) << shared::ToText(error_);
    const entity::AccountConfig& found = account_.config;
    // The candidates did not ask for encryption, so StartTLS in the result was chosen by the flow,
    // for the receiving and for the sending server.
    EXPECT_EQ(type == Type::kIMAP ? found.IMAPServerConfig->sslType : found.POPServerConfig->sslType,
              entity::ConnectionSecurity::StartTLS);
    EXPECT_EQ(found.SMTPServerConfig->sslType, entity::ConnectionSecurity::StartTLS);

    AccountConfigDetectFlow flow;
    flow.AddServerConfig(MakeCandidate(type, port, "wrong"));
    Run(&flow, false);
    EXPECT_EQ(mail::CodeOf(error_), mail::ErrorCode::Authentication);
    // A refused login has to show the encryption as well: failed() reports the security that was
    // used for the attempt, not the one in the candidate that was added.
    EXPECT_EQ(flow.failed().security, entity::ConnectionSecurity::StartTLS);
  }
  platform::SetExtraCaFile("");
}

TEST_F(AccountConfigDetectFlowTest, PublishedServersNameTheLogin) {
  ServerConfig servers;
  servers.imap_server = servers.smtp_server = servers.pop3_server = "127.0.0.1";
  servers.imap_port = server_.imap_port();
  // Decides the login name for IMAP: with 2 it is "anna", the part before the @. The SMTP type is
  // left at its default, which gives the whole address, as checked below.
  servers.imap_account_type = 2;
  servers.imap_count = servers.pop3_count = 5;
  servers.smtp_security = entity::ConnectionSecurity::StartTLS;
  AccountConfigDetectFlow flow;
  flow.SetAccount("anna@example.org", "secret", &servers);
  Run(&flow, false);
  EXPECT_EQ(account_.meta.type, 2);
  EXPECT_EQ(account_.config.IMAPServerConfig->user, "anna");
  EXPECT_FALSE(account_.config.POPServerConfig);
  EXPECT_EQ(account_.config.SMTPServerConfig->user, "anna@example.org");
  EXPECT_EQ(account_.config.SMTPServerConfig->sslType, entity::ConnectionSecurity::StartTLS);
  // No SMTP port was set above; 587, the usual submission port, goes with StartTLS.
  EXPECT_EQ(account_.config.SMTPServerConfig->port, 587);
}

TEST(ServerConfigTest, ExchangeIsPreferredWhereMoreSpeaksForIt) {
  const std::tuple<int, int, int, bool> cases[] = {
      {5, 5, 5, false}, {1, 5, 5, false}, {1, 5, 6, true}, {-1, -1, 1, true}, {-1, -1, 0, false}};
  for (const auto& [imap, pop, exchange, preferred] : cases) {
    const ServerConfig servers = {.imap_count = imap, .pop3_count = pop, .exchange_count = exchange};
    EXPECT_EQ(servers.PrefersExchange(), preferred) << imap << " " << pop << " " << exchange;
  }
}

TEST_F(AccountConfigDetectFlowTest, ACancelledDetectionFindsNothing) {
  AccountConfigDetectFlow flow;
  flow.AddServerConfig(MakeCandidate(Type::kIMAP, server_.imap_port()));
  flow.AddServerConfig(MakeCandidate(Type::kSMTP, 3));
  // Posted before Run, but executed when Run turns the loop, hence after Start. The task holds a
  // reference to flow, which must live until then. Cancelling still has to produce exactly one
  // answer, as Run insists on it.
  shared::PostTaskToCurrentThread([&] { flow.Cancel(); });
  Run(&flow, false);
  EXPECT_TRUE(error_);
  EXPECT_EQ(account_.meta.type, 0);
}

}  // namespace
}  // namespace qx
