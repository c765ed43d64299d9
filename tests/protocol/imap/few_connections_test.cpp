/*
 * Runs IMAP operations against a Dovecot server through a gate that admits one, two or three
 * connections at a time. Each test starts an idle, gives it time to settle, and then starts other
 * operations that need room. These must succeed, while the idle must not report an end to its
 * caller.
 */
#include "protocol/imap/imap_operations.h"
#include "tests/peers/connection_limit.h"
#include "tests/peers/dovecot.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

class FewConnectionsTest : public test::SessionTest, public testing::WithParamInterface<int> {
 protected:
  FewConnectionsTest() { server_.AddUser("anna", "secret"); }
  SessionInfoPtr Info() const {
    // The port is that of the gate and not of the server, or no connection would be counted.
    return std::make_shared<IMAPSessionInfo>("127.0.0.1", "anna", "secret", entity::ConnectionSecurity::Clear,
                                             limit_.port());
  }
  auto StartSearch(const std::string& folder) {
    const auto operation = std::make_shared<IMAPSearchOperation>(Info(), 2);
    operation->SetFolder(folder);
    operation->SetExpression({.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())});
    return Start<UidResult>(operation);
  }
  static bool Wait(const auto& answer) {
    return test::RunUntil([&] { return answer->count > 0; });
  }

  test::Dovecot server_;
  // Declared behind server_, whose port it needs: members are initialized in this order and
  // destroyed in reverse.
  const test::ConnectionLimit limit_{server_.imap_port(), GetParam()};
};

TEST_P(FewConnectionsTest, AnIdleGivesWayAndGoesOn) {
  server_.Deliver("anna", "Work", "Subject: w\r\n\r\nw\r\n");
  const auto idle = Start<IdleResult>(std::make_shared<IMAPIdleOperation>(Info(), 2));
  // A condition that is never true makes this a pause in which events are still handled.
  test::RunUntil([] { return false; }, 500);
  for (int round = 0; round < 3; ++round) {
    std::vector<std::shared_ptr<test::Answer<UidResult>>> searches;
    // Neighbours name different folders and all four are started before any is awaited, so they
    // compete for the connections.
    for (const char* const folder : {"INBOX", "Work", "INBOX", "Work"}) searches.push_back(StartSearch(folder));
    for (const auto& search : searches) {
      EXPECT_TRUE(Wait(search));
      EXPECT_EQ(search->code, ErrorCode::None) << search->text;
    }
    if (round == 1) test::RunUntil([] { return false; }, 1500);  // it goes on meanwhile
  }
  EXPECT_EQ(idle->count, 0);
  server_.Deliver("anna", "INBOX", "Subject: a\r\n\r\na\r\n");  // maybe before it goes on
  EXPECT_TRUE(Wait(idle));
  EXPECT_EQ(idle->code, ErrorCode::None) << idle->text;
  // Twelve searches ran. A client that tried the limit anew for each would be refused more often.
  EXPECT_LE(limit_.refused(), 5);  // the client remembers it
}
TEST_P(FewConnectionsTest, ALoginCheckFindsRoom) {
  const auto idle = Start<IdleResult>(std::make_shared<IMAPIdleOperation>(Info(), 2));
  test::RunUntil([] { return false; }, 500);
  // With a limit of 1 the idle may hold the only place, so the check depends on its giving way.
  EXPECT_EQ(Run(std::make_shared<IMAPCheckAccountOperation>(Info(), 3)).code, ErrorCode::None);
  EXPECT_EQ(idle->count, 0);
}

INSTANTIATE_TEST_SUITE_P(All, FewConnectionsTest, testing::Values(1, 2, 3));

}  // namespace
}  // namespace mail
