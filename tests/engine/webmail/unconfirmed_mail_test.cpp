#include "engine/sending/mail_send_service.h"
#include "platform/base/time.h"
#include "storage/mail/local_mailboxes.h"
#include "tests/engine/webmail/webmail_test.h"

namespace qx {
namespace {

// The server takes a mail, and the line is cut before its answer comes.
class UnconfirmedMailTest : public WebmailServerTest {
 protected:
  void CutAnswer(const std::string& request, int requests_before) {
    const std::string next = R"({"do":"next","service":128,"name":")" + request + "\"";
    if (requests_before > 0) services_.Order(next + R"(,"delay":0,"times":)" + std::to_string(requests_before) + "}");
    services_.Order(next + R"(,"cut":1})");
  }
  shared::ErrorPtr Send(const std::shared_ptr<entity::Mail>& mail) {
    const auto outgoing = client_.Expect<WriteMailCallback>();
    SaveMailToOutbox(mail, {}, outgoing);
    const auto reported = client_.Expect<SendReportCallback>();
    SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
    return std::get<0>(reported.Wait(60'000)).at(0).error;
  }
  std::shared_ptr<entity::Mail> WriteWithFile(const char* subject, const char* name) {
    const auto mail = Write(subject);
    const entity::MailAttachmentPtr file = entity::CreateMailAttachmentForAccountType(entity::kWebmail);
    file->Name = name;
    file->AttachmentType = 2;
    file->LocalPath = folder_ / name;
    file->Size = file->TransferredSize = 4;
    test::WriteText(file->LocalPath, "text");
    mail->attachments = {file};
    return mail;
  }
  size_t CountOutbox() {
    return client_.ReadStoredMails(account_, storage::GetOutboxMailboxId({account_, entity::kWebmail})).size();
  }

  const test::TemporaryFolder folder_;
};

TEST_F(UnconfirmedMailTest, IsFoundAmongTheSentOnes) {
  CutAnswer("xqpm:composeWithMime", 0);
  const shared::ErrorPtr error = Send(Write("Plain"));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(CountMails("ben@mail.example", "Plain"), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, "3").size(), 1);
  EXPECT_EQ(CountOutbox(), 0);
}

TEST_F(UnconfirmedMailTest, IsFoundWithItsFiles) {
  CutAnswer("mbox:compose", 1);
  const shared::ErrorPtr error = Send(WriteWithFile("Files", "a.txt"));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(CountMails("ben@mail.example", "Files"), 1);
  EXPECT_EQ(CountOutbox(), 0);
}

// The first one's copy is new to the client when it looks for the second.
TEST_F(UnconfirmedMailTest, IsNotTakenForTheOneBeforeIt) {
  EXPECT_FALSE(Send(WriteWithFile("Pictures", "a.jpg")));
  const std::string next = R"({"do":"next","service":128,"name":"mbox:compose")";
  services_.Order(next + R"(,"delay":0,"times":1})");
  services_.Order(next + R"(,"code":"FA_MTA_REJECTED","cut":1})");
  EXPECT_TRUE(Send(WriteWithFile("Pictures", "b.jpg")));
  EXPECT_EQ(CountMails("ben@mail.example", "Pictures"), 1);
  EXPECT_EQ(CountOutbox(), 1);
}

// Nothing is in doubt then: it just goes again.
TEST_F(UnconfirmedMailTest, GoesAgainWhenTheSessionHadEnded) {
  List("1");  // logs in
  services_.Order(R"({"do":"refuse_token"})");
  const shared::ErrorPtr error = Send(Write("Later"));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(CountMails("ben@mail.example", "Later"), 1);
}

TEST_F(UnconfirmedMailTest, IsFoundWaitingForItsTime) {
  CutAnswer("xqpm:composeWithMime", 0);
  const auto mail = Write("Later");
  mail->meta->SetScheduleDelivery(true);
  mail->meta->OrigDate = mail->meta->ReceivedDate = platform::NowMs() / 1000 * 1000 + 3'600'000;
  const shared::ErrorPtr error = Send(mail);
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(CountMails("ben@mail.example", "Later"), 0);
  const auto drafts = client_.ReadStoredMails(account_, "2");
  ASSERT_EQ(drafts.size(), 1);
  EXPECT_TRUE(drafts[0]->IsScheduleDelivery());
  EXPECT_EQ(drafts[0]->OrigDate, mail->meta->OrigDate);
  EXPECT_EQ(CountOutbox(), 0);
}

// Nothing says that it has gone: it can be sent again.
TEST_F(UnconfirmedMailTest, StaysWhenTheServerDoesNotHaveIt) {
  services_.Order(R"({"do":"next","service":128,"name":"xqpm:composeWithMime","code":"FA_MTA_REJECTED","cut":1})");
  EXPECT_TRUE(Send(Write("Lost")));
  EXPECT_EQ(CountMails(kAnna, "Lost"), 0);
  EXPECT_EQ(CountOutbox(), 1);
}

}  // namespace
}  // namespace qx
