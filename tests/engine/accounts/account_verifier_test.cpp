/*
 * Checks how AccountVerifier judges a typed password against the stored one and, where they
 * differ, against the POP server. Verify builds a POP account for the current server_, runs the
 * verifier and waits for its single answer. A match with the stored password is settled without a
 * connection. Otherwise the server decides, provided it is reached over TLS or no stored password
 * can be read.
 */
#include "engine/accounts/account_verifier.h"

#include <gtest/gtest.h>

#include "engine/lock/app_locker.h"
#include "engine/pop/pop_server.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/sockets/trust.h"
#include "protocol/base/operation_manager.h"
#include "tests/peers/server.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

class AccountVerifierTest : public testing::Test {
 protected:
  // Trusting the test authority lets the TLS handshake with TalkPop succeed, and registering
  // PopServer gives accounts of type kPop something that can log in.
  AccountVerifierTest() {
    platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
    MailServer::Serve(entity::kPop, std::make_unique<PopServer>());
  }
  ~AccountVerifierTest() override { mail::AsyncMailOperationManager::Shutdown(); }
  // Takes the port from server_ at the time of the call. Without a server it is port 1, where the
  // connection fails, so resetting server_ simulates an outage.
  int Verify(const std::string& stored, const std::string& typed,
             entity::ConnectionSecurity security = entity::ConnectionSecurity::TLS) {
    auto pop = std::make_shared<entity::POPServerConfig>();
    pop->host = "127.0.0.1";
    pop->port = server_ ? server_->port() : 1;
    pop->sslType = security;
    pop->user = "li";
    pop->pass = stored;
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kPop;
    account.config.POPServerConfig = pop;
    return Verify(account, typed);
  }
  int Verify(const entity::AccountInfo& account, const std::string& typed) {
    AccountVerifier verifier(account, typed);
    int answer = -1, answers = 0;
    verifier.Verify([&](bool verified, int result) {
      // The flag and the code are two views of one result: true must come with kVerified and false
      // with any other code.
      EXPECT_EQ(verified, result == AccountVerifier::kVerified);
      answer = result;
      ++answers;
    });
    EXPECT_TRUE(test::RunUntil([&] { return answers > 0; }, 30000));
    EXPECT_EQ(answers, 1);
    return answer;
  }

  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  std::unique_ptr<test::Server> server_;
};

// Knows one password, "new".
void TalkPop(test::Peer& peer) {
  static const test::Certificate certificate = test::CertificateAuthority::Get().Issue("IP:127.0.0.1");
  if (!peer.StartTls(certificate)) return;
  peer.Write("+OK\r\n");
  for (std::string line = peer.ReadLine(); !line.empty(); line = peer.ReadLine()) {
    // Refusing CAPA and AUTH leaves the client with USER and PASS. "PASS new" contains "new" and
    // gets +OK, "PASS wrong" does not and gets -ERR.
    const bool refused = line.starts_with("CAPA") || line.starts_with("AUTH") ||
                         (line.starts_with("PASS") && line.find("new") == std::string::npos);
    peer.Write(refused ? "-ERR\r\n" : "+OK\r\n");
  }
}

TEST_F(AccountVerifierTest, TheServerKnowsANewerPassword) {
  server_ = std::make_unique<test::Server>(TalkPop);
  EXPECT_EQ(Verify("old", "old"), AccountVerifier::kVerified);
  // Must stay ahead of the next call: "old" matched the stored password, so the server has not
  // been contacted yet, while "new" needs it.
  EXPECT_EQ(server_->connections(), 0);
  EXPECT_EQ(Verify("old", "new"), AccountVerifier::kVerified);
  EXPECT_EQ(Verify("old", "wrong"), AccountVerifier::kWrongPassword);
  server_.reset();
  EXPECT_EQ(Verify("old", "new"), AccountVerifier::kNetworkFailure);
}

// It may be anybody's, who says yes to every password.
TEST_F(AccountVerifierTest, AServerThatIsReachedInTheOpenIsNotAsked) {
  server_ = std::make_unique<test::Server>([](test::Peer& peer) {
    peer.Write("+OK\r\n");
    for (std::string line = peer.ReadLine(); !line.empty(); line = peer.ReadLine()) {
      peer.Write(line.starts_with("CAPA") || line.starts_with("AUTH") ? "-ERR\r\n" : "+OK\r\n");
    }
  });
  constexpr auto kOpen = entity::ConnectionSecurity::Clear;
  EXPECT_EQ(Verify("old", "old", kOpen), AccountVerifier::kVerified);
  // The server would accept "any", and the zero connections below show that it was not asked.
  EXPECT_EQ(Verify("old", "any", kOpen), AccountVerifier::kWrongPassword);
  EXPECT_EQ(server_->connections(), 0);
  // But for data of another computer, on which no stored password can be read.
  AppLocker::GetInstance()->Load({.sealed_code = "there"});
  // The stored password is empty and the loaded lock data comes from elsewhere, so the server's
  // word is the one proof left and counts even without TLS.
  EXPECT_EQ(Verify("", "any", kOpen), AccountVerifier::kVerified);
}

// Accounts that log in with a token have none stored.
TEST_F(AccountVerifierTest, NoPasswordOpensNothing) {
  // Two empty passwords are equal but must not pass as a match. The answer is kWrongPassword
  // although port 1 is unreachable, so it is given before any connection.
  EXPECT_EQ(Verify("", ""), AccountVerifier::kWrongPassword);
  // An account without type and server settings cannot be asked about at all, which is neither a
  // wrong password nor a network failure.
  EXPECT_EQ(Verify(entity::AccountInfo(), "x"), AccountVerifier::kOtherFailure);
}

}  // namespace
}  // namespace qx
