/*
 * Runs one IMAP account against a Dovecot server through a gate that leaves it one, two or three
 * connections, and checks that receiving, push, listing and sending a flag still work. The steps
 * follow each other on the same client, so a connection that an earlier one keeps for itself shows
 * as a timeout or an error in a later one.
 */
#include <filesystem>

#include "engine/listing/mail_list_service.h"
#include "engine/uplink/sync_mail.h"
#include "model/lookup/mailbox_cache_util.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/connection_limit.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// The parameter is what the user's other clients leave of the server's connections.
class FewConnectionsTest : public testing::TestWithParam<int> {
 protected:
  FewConnectionsTest() { server_.AddUser(kUser, "secret"); }
  void Deliver(const std::string& subject) {
    server_.Deliver(kUser, "INBOX", "From: bert@example.org\r\nSubject: " + subject + "\r\n\r\nHello\r\n");
  }

  const test::TemporaryFolder profile_;
  // Must stand before gate_, which asks for the port of the server when it is constructed.
  test::Dovecot server_;
  const test::ConnectionLimit gate_{server_.imap_port(), GetParam()};
};

TEST_P(FewConnectionsTest, TheAccountLivesOnThem) {
  for (int i = 0; i < 5; ++i) Deliver(std::to_string(i));
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(gate_.port(), kUser, "secret");
  client.StartBackgroundWorks();
  const auto comes_in = [&](size_t count) {
    return test::Becomes([&] { return client.ReadStoredMails(account, "INBOX").size(); }, count, 10000);
  };
  EXPECT_TRUE(comes_in(5));
  test::RunUntil([] { return false; }, 3000);  // until an IDLE waits
  for (const size_t count : {6, 7}) {
    Deliver("new");
    EXPECT_TRUE(comes_in(count)) << "pushed";
  }
  // Where a single connection is left, listing has to share it with the push. Repeating it shows
  // that the connection is given back.
  for (int i = 0; i < 3; ++i) {
    const auto listed = client.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, kAllMails, 3, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait())) << shared::ToText(std::get<0>(listed.Wait()));
  }
  SyncMail::MarkFlagged({client.ReadStoredMails(account, "INBOX").front()});
  const auto is_flagged = [&] {
    for (const auto& entry : std::filesystem::directory_iterator(server_.mail_folder(kUser) + "/cur")) {
      const std::string name = entry.path().filename();
      // In a Maildir the flags follow :2, at the end of a file name, F for flagged. Cutting there
      // keeps an F further in front from counting. Without the min, a name that has no such part
      // would make substr throw.
      if (name.substr(std::min(name.find(":2,"), name.size())).contains('F')) return true;
    }
    return false;
  };
  EXPECT_TRUE(test::RunUntil(is_flagged, 10000));
}
INSTANTIATE_TEST_SUITE_P(All, FewConnectionsTest, testing::Values(1, 2, 3));

}  // namespace
}  // namespace qx
