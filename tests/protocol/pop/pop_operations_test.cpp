/*
 * Runs the POP operations for listing, fetching and deleting against a real Dovecot and against
 * small scripted servers. The fixture wraps each operation in a helper that runs it and returns
 * its result. The operations share a connection through the manager, which matters because a POP
 * server only marks a message at DELE and removes it at QUIT. The scripted servers drop the
 * connection at the points where a deletion could get lost.
 */
#include "protocol/pop/pop_operations.h"

#include <sys/socket.h>

#include "tests/peers/dovecot.h"
#include "tests/peers/server.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

class POPOperationsTest : public test::SessionTest {
 protected:
  POPOperationsTest() { manager_ = GetPOPOperationManager(); }
  SessionInfoPtr Info(uint16_t port) {
    return std::make_shared<POPSessionInfo>("127.0.0.1", "anna", "secret", entity::ConnectionSecurity::Clear, port);
  }
  auto Fetch(uint16_t port, const POPMessageEntry& message) {
    auto operation = std::make_shared<POPFetchMessageOperation>(Info(port), 1);
    operation->SetMessage(message);
    return Run(operation);
  }
  // Without quit the message is only marked and the connection stays open for further operations;
  // with quit the marks take effect.
  auto Delete(uint16_t port, const POPMessageEntry& message, bool quit) {
    auto operation = std::make_shared<POPDeleteMessageOperation>(Info(port), 1);
    operation->SetMessage(message);
    operation->SetQuit(quit);
    return Run(operation);
  }
  auto List(uint16_t port) { return Run(std::make_shared<POPFetchMessagesOperation>(Info(port), 1)); }
};

TEST_F(POPOperationsTest, ListsFetchesAndDeletes) {
  test::Dovecot server;
  server.AddUser("anna", "secret");
  // Lines that start with a dot are sent with a second one, which the client has to remove, and a
  // lone dot must not end the message early. The line of 200,000 dots is far longer than usual
  // ones.
  const std::string dots = "Subject: dots\r\n\r\n.\r\n..\r\n.a\r\n" + std::string(200'000, '.') + "\r\nend\r\n";
  server.Deliver("anna", "INBOX", "Subject: first\r\n\r\n1\r\n");
  server.Deliver("anna", "INBOX", dots);
  server.Deliver("anna", "INBOX", "Subject: third\r\n\r\n3\r\n");
  const auto list = List(server.pop3_port());
  EXPECT_EQ(list.code, ErrorCode::None) << list.text;
  ASSERT_EQ(list.result.size(), 3u);
  EXPECT_EQ(list.result[1].size, dots.size());
  const auto fetched = Fetch(server.pop3_port(), list.result[1]);
  EXPECT_EQ(fetched.code, ErrorCode::None) << fetched.text;
  EXPECT_TRUE(fetched.result && *fetched.result == dots);

  EXPECT_EQ(Delete(server.pop3_port(), list.result[0], false).code, ErrorCode::None);
  EXPECT_EQ(server.ReadMails("anna", "INBOX").size(), 3u);  // only marked
  // The empty entry names no message, so this only ends the session and carries out the mark set
  // before: 3 mails become 2.
  EXPECT_EQ(Delete(server.pop3_port(), {}, true).code, ErrorCode::None);
  EXPECT_EQ(server.ReadMails("anna", "INBOX").size(), 2u);

  // The numbers of the first connection are wrong now, the names are not.
  const auto third = Fetch(server.pop3_port(), list.result[2]);
  // The entry was number 3 in the list, but the server now counts only two messages, so it has to
  // be found by its name.
  EXPECT_EQ(third.code, ErrorCode::None) << third.text;
  EXPECT_TRUE(third.result && third.result->find("third") != std::string::npos);
  // A message that is gone is an error when it is fetched, but a success when it is deleted, since
  // the wanted state is reached.
  EXPECT_EQ(Fetch(server.pop3_port(), list.result[0]).code, ErrorCode::Fetch);
  EXPECT_EQ(Delete(server.pop3_port(), list.result[0], true).code, ErrorCode::None);  // done already
  EXPECT_EQ(server.ReadMails("anna", "INBOX").size(), 2u);
}

TEST_F(POPOperationsTest, ADeletionThatIsNotConfirmedHasFailed) {
  test::Server server([](test::Peer& peer) {
    peer.Write("+OK hi\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      // DELE was answered with +OK, but QUIT gets no answer, so the client cannot know whether the
      // message was removed and must report the failure.
      if (line == "QUIT") return;
      peer.Write(line.starts_with("UIDL") ? "+OK 1 a\r\n" : line == "CAPA" ? "-ERR\r\n" : "+OK\r\n");
    }
  });
  EXPECT_EQ(Delete(server.port(), {1, 10, "a"}, true).code, ErrorCode::Delete);
}

TEST_F(POPOperationsTest, ADeletionOutlivesItsConnection) {
  // The server's handler refers to these three, so they are declared before it and outlive it. The
  // lock guards the list, which the handler writes and the test reads.
  std::mutex lock;
  std::vector<std::string> deleted;  // in connections that came to their end
  std::atomic<bool> has_broken = false;
  test::Server server([&](test::Peer& peer) {
    // Decided once per connection: the first one breaks, later ones do not. The marks are local as
    // well, so they are lost with their connection.
    const bool breaks = !has_broken;
    std::vector<std::string> marked;
    peer.Write("+OK hi\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      if (line.starts_with("DELE")) marked.push_back(line);
      if (line == "QUIT") {
        std::lock_guard guard(lock);
        deleted = marked;
      }
      peer.Write(line == "CAPA"               ? "-ERR\r\n"
                 : line == "UIDL"             ? "+OK\r\n1 a\r\n2 b\r\n.\r\n"
                 : line.starts_with("UIDL 1") ? "+OK 1 a\r\n"
                 : line.starts_with("UIDL 2") ? "+OK 2 b\r\n"
                                              : "+OK\r\n");
      // The break comes after the +OK, so the first deletion has already been reported as done.
      // The flag is set after the shutdown, so a test that sees it knows that the old connection
      // is dead.
      if (breaks && !marked.empty()) {
        shutdown(peer.socket(), SHUT_RDWR);
        has_broken = true;
        return;
      }
    }
  });
  EXPECT_EQ(Delete(server.port(), {1, 10, "a"}, false).code, ErrorCode::None);
  ASSERT_TRUE(test::RunUntil([&] { return has_broken.load(); }));
  EXPECT_EQ(Delete(server.port(), {2, 10, "b"}, true).code, ErrorCode::None);
  std::lock_guard guard(lock);
  // The list holds the marks of a single connection that reached QUIT. Both lines appear only if
  // the client repeated the first deletion on the new connection; their order does not matter.
  EXPECT_THAT(deleted, testing::UnorderedElementsAre("DELE 1", "DELE 2"));
}

}  // namespace
}  // namespace mail
