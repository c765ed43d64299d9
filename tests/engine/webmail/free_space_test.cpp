/*
 * Clears the server's copies of an inbox with MailSpaceManager and checks both sides. With
 * kBackUpAndDelete the mails stay in the client, marked as only here; with kDelete they leave the
 * server. Prepare must have answered before Execute is called.
 */
#include "engine/care/mail_space_manager.h"
#include "model/cache/accounts.h"
#include "platform/base/time.h"
#include "tests/engine/webmail/webmail_test.h"

namespace qx {
namespace {

class WebmailSpaceTest : public WebmailServerTest {
 protected:
  MailSpaceResult Free(MailSpaceMode mode) {
    // The range ends one second from now, so that mails delivered just before fall into it.
    MailSpaceManager manager({account_, entity::kWebmail}, {cache::GetMailboxById(account_, "1")}, 0,
                             platform::NowMs() + 1000);
    const auto prepared = client_.Expect<MailSpaceManager::Prepared>();
    manager.Prepare(prepared);
    EXPECT_GT(std::get<2>(prepared.Wait()), 0);
    const auto done = client_.Expect<MailSpaceCallback>();
    manager.Execute(
        mode, [](uint64_t, uint64_t) {}, done);
    return std::get<0>(done.Wait());
  }
  int CountHere(const std::string& marker) {
    return static_cast<int>(std::ranges::count(client_.ReadStoredMails(account_, "1"), marker,
                                               [](const entity::MailMetaPtr& mail) { return mail->RemoteId; }));
  }
};

TEST_F(WebmailSpaceTest, MailsLeaveTheServerAndStayOrGoAltogether) {
  Deliver("old1");
  List("1");
  Deliver("old2");  // not listed yet
  EXPECT_EQ(Free(MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kDone);
  EXPECT_EQ(CountMails(kAnna, "old"), 0);
  // Both count, so old2, which the client had not listed, was fetched before it was deleted.
  EXPECT_EQ(CountHere(entity::kOnlyHere), 2);
  Deliver("new");
  EXPECT_EQ(List("1"), "new ");
  EXPECT_EQ(CountHere(entity::kOnlyHere), 2) << "a listing must not take them for deleted";

  EXPECT_EQ(Free(MailSpaceMode::kDelete), MailSpaceResult::kDone);
  EXPECT_EQ(CountMails(kAnna, "new"), 0);
}

}  // namespace
}  // namespace qx
