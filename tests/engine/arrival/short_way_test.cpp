/*
 * Follows an answer to a sent mail from the server's push to the update of the lists, and counts
 * how often the work changes its thread on the way. The delegate notes the count, the mail ids and
 * the conversation that came along. Answers are sent one after another until an update has come by
 * the counted way and has brought a conversation; the count itself relies on the functions that
 * the linker redirects.
 */
#include <gtest/gtest.h>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/frame/flow_manager.h"
#include "model/notify/delegates.h"
#include "tests/engine/arrival/thread_changes.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// From the server's word until the lists hear of it, together with the mail that it answers: so its row can stand there
// at once.
TEST(ShortWayTest, ANewMailIsToldOnceAfterElevenChangesOfThread) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  const auto deliver = [&](const std::string& folder, const std::string& id, const std::string& header) {
    server.Deliver(kUser, folder, "Message-ID: <" + id + ">\r\n" + header + "\r\nHello\r\n");
  };
  deliver("Sent", "question@a", "");
  deliver("INBOX", "first@b", "");
  test::Client client(profile.path());
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  client.StartBackgroundWorks();
  for (const char* folder : {"Sent", "INBOX"}) {
    ASSERT_TRUE(test::Becomes([&] { return client.ReadStoredMails(account, folder).size(); }, 1, 30000));
  }

  std::map<std::string, int> told;  // by Message-ID
  std::string conversation;
  // Stays -1 while updates come by a way that is not counted, and the loop below then tries again
  // with another answer.
  int changes = -1;
  notify::MailNotificationDelegate list;
  list.OnMailsUpdated = [&](int64_t, const entity::MailMetas& mails, const entity::MailMetas* conversations) {
    for (const entity::MailMetaPtr& mail : mails) ++told[mail->MessageId];
    changes = test::CountThreadChanges();
    if (conversations && !conversations->empty()) conversation = conversations->back()->MessageId;
  };
  // A listing that runs already may bring some of them.
  constexpr int kMost = 20;
  auto* const scheduler = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
  std::string id;
  for (int i = 0; i < kMost && (changes < 0 || conversation.empty()); ++i) {
    // While a fetch runs, it could pick up the next mail itself, and the count would not start at
    // the server's word.
    ASSERT_TRUE(test::RunUntil([&] { return !scheduler->IsRunning(account); }, 30000));
    id = "answer" + std::to_string(i) + "@b";
    deliver("INBOX", id, "In-Reply-To: <question@a>\r\n");
    ASSERT_TRUE(test::RunUntil([&] { return told.contains(id); }, 30000));
  }
  EXPECT_GT(changes, 0);
  EXPECT_LE(changes, 11);
  // The conversation is known by the sent question and not by the answer in the inbox.
  EXPECT_EQ(conversation, "question@a");
  EXPECT_EQ(told[id], 1);
}

}  // namespace
}  // namespace qx
