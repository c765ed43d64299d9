/*
 * Breaks off the server's answers while the client sends mails or saves drafts, and checks that a
 * mail is there once, stays in the outbox when the server did not take it, or leaves nothing
 * behind when its draft is deleted. The "next" orders decide how coming requests are treated, so
 * they are given before the client acts. CountMails looks at the server, ReadStoredMails and
 * CountOutbox at the client. The draft tests call StartSyncUplinkLoop inside the polled condition,
 * so that repeated attempts need not wait for the client's own delay.
 */
#include "engine/sending/mail_send_service.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "engine/uplink/uplink_service.h"
#include "platform/base/time.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "tests/engine/webmail/webmail_test.h"

namespace qx {
namespace {

// The server takes a mail, and the line is cut before its answer comes.
class UnconfirmedMailTest : public WebmailServerTest {
 protected:
  // The rules of one name are used up in order. With requests_before 1, a rule without effect
  // covers the first request and the cut falls on the second; with 0 it falls on the first. resets
  // chooses the other way of ending the line.
  void CutAnswer(const std::string& request, int requests_before, bool resets = false) {
    const std::string next = R"({"do":"next","service":128,"name":")" + request + "\"";
    if (requests_before > 0) services_.Order(next + R"(,"delay":0,"times":)" + std::to_string(requests_before) + "}");
    services_.Order(next + (resets ? R"(,"cut":0,"reset":true})" : R"(,"cut":1})"));
  }
  // Returns the error for the test to judge, since here a failure can be the expected end. The
  // client looks for the mail before it reports, so the wait may take up to a minute.
  shared::ErrorPtr Send(const std::shared_ptr<entity::Mail>& mail) {
    const auto outgoing = client_.Expect<WriteMailCallback>();
    SaveMailToOutbox(mail, {}, outgoing);
    const auto reported = client_.Expect<SendReportCallback>();
    SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
    return std::get<0>(reported.Wait(60'000)).at(0).error;
  }
  std::shared_ptr<entity::Mail> WriteWithFile(const char* subject, const char* name) {
    const auto mail = Write(subject);
    mail->meta->OrigDate = mail->meta->ReceivedDate = platform::NowMs();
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
  // No error, though the answer was lost: the client has found the copy, and a single mail at
  // Ben's shows that it did not send again.
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(CountMails("ben@mail.example", "Plain"), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, "3").size(), 1);
  EXPECT_EQ(CountOutbox(), 0);
}

TEST_F(UnconfirmedMailTest, IsFoundWithItsFiles) {
  for (const char* const subject : {"cut", "reset"}) {
    // A mail with a file takes more than one mbox:compose request; the first passes and the second
    // is the one cut.
    CutAnswer("mbox:compose", 1, subject == std::string("reset"));
    const shared::ErrorPtr error = Send(WriteWithFile(subject, "a.txt"));
    EXPECT_FALSE(error) << shared::ToText(error);
    EXPECT_EQ(CountMails("ben@mail.example", subject), 1);
  }
  EXPECT_EQ(CountOutbox(), 0);
}

// The first one's copy is new to the client when it looks for the second.
TEST_F(UnconfirmedMailTest, IsNotTakenForTheOneBeforeIt) {
  EXPECT_FALSE(Send(WriteWithFile("Pictures", "a.jpg")));
  const std::string next = R"({"do":"next","service":128,"name":"mbox:compose")";
  services_.Order(next + R"(,"delay":0,"times":1})");
  // This time the server refuses the mail and the client cannot hear it. The first mail has the
  // same subject but another file, so its copy must not count as proof that the second has gone.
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
  // Cut to whole seconds, then an hour on: 1,700,000,000,123 becomes 1,700,000,000,000 and ends as
  // 1,700,003,600,000. The date read back below is compared exactly, so milliseconds lost on the
  // way would make it fail.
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

// The client does not hear what became of it before it is asked to send it again.
TEST_F(UnconfirmedMailTest, IsNotSentASecondTimeWhenItTurnsOutToBeThere) {
  const int64_t mail = [&] {
    services_.Order(R"({"do":"next","service":128,"name":"mbox:compose","delay":0,"times":1})");
    services_.Order(R"({"do":"next","service":128,"name":"mbox:compose","cut":1})");
    // So its copy cannot be seen.
    services_.Order(R"({"do":"next","service":128,"name":"xqp:listMessages","code":"S_OK","body":[],"times":9})");
    // The server has taken the mail, but the empty listings hide it, so the client reports an
    // error and keeps it in the outbox.
    EXPECT_TRUE(Send(WriteWithFile("Late", "a.txt")));
    return client_.ReadStoredMails(account_, storage::GetOutboxMailboxId({account_, entity::kWebmail})).at(0)->LocalId;
  }();
  // Drops what is left of the nine empty listings; otherwise SettleDoubt might not see the copy
  // either.
  services_.Order(R"({"do":"forget_rules"})");
  const auto settled = client_.Expect<DoneCallback>();
  SentAutoSaveManager::GetInstance()->SettleDoubt({account_, mail}, settled);
  EXPECT_FALSE(std::get<0>(settled.Wait()));
  EXPECT_EQ(CountOutbox(), 0);
  EXPECT_EQ(CountMails("ben@mail.example", "Late"), 1);
}

TEST_F(UnconfirmedMailTest, ADraftIsThereOnce) {
  int64_t draft = 0;
  for (const char* const request : {"xqpm:composeWithMime", "mbox:compose"}) {
    const bool has_file = request == std::string("mbox:compose");
    for (const char* const subject : {"first", "second"}) {
      SCOPED_TRACE(std::string(request) + " " + subject);
      CutAnswer(request, has_file ? 1 : 0);
      const auto saved = client_.Expect<WriteMailCallback>();
      // The first round saves a new draft, as the id is 0; the second passes the id just returned
      // and replaces that draft.
      SaveDraft(false, has_file ? WriteWithFile(subject, "a.txt") : Write(subject), {.draft = {account_, draft}},
                saved);
      draft = std::get<0>(saved.Wait())->meta->LocalId;
      EXPECT_TRUE(test::RunUntil([&] { return CountMails(kAnna, subject) == 1; }));
      // Nor does an old version stay that the server cannot delete at once.
      services_.Order(R"({"do":"next","service":128,"name":"mbox:deleteMessages","code":"FA_SERVICE_NOT_LOCATED"})");
      // The second attempt, which the client makes by itself after a while.
      EXPECT_TRUE(test::RunUntil([&] {
        StartSyncUplinkLoop(account_, 2, {});
        const auto stored = client_.ReadStoredMails(account_, "2");
        // A valid server id alone is not enough: the queued save must be gone too, or another
        // upload could still follow.
        return stored.size() == 1 && storage::IsValidRemoteId(stored[0]->RemoteId) &&
               !storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->Contains(entity::kSaveDraft,
                                                                                               draft);
      }));
      // The deletion of the old version failed once, so the loop runs on until only the new one is
      // left on the server.
      EXPECT_TRUE(test::RunUntil([&] {
        StartSyncUplinkLoop(account_, 2, {});
        return CountMails(kAnna, "") == 1;
      }));
    }
    const auto cleaned = client_.Expect<std::function<void()>>();
    // Hands over the id and sets draft to 0 in one step, so that the next kind of request starts
    // with a new draft.
    CleanWriteMail(account_, std::exchange(draft, 0), cleaned);
    cleaned.Wait();
    EXPECT_TRUE(test::RunUntil([&] { return CountMails(kAnna, "") == 0; }));
  }
}

// It was hidden when its last version was to go to the server.
TEST_F(UnconfirmedMailTest, ADraftThatCouldNotBeSentIsThereAsTheUserHasSavedIt) {
  int64_t draft = 0;
  const auto save = [&](const char* subject) {
    const auto saved = client_.Expect<WriteMailCallback>();
    SaveDraft(false, Write(subject), {.draft = {account_, draft}}, saved);
    draft = std::get<0>(saved.Wait())->meta->LocalId;
  };
  // True when the server has this version and no other mail of Anna's, and no save is waiting that
  // could change it.
  const auto is_there = [&](const char* subject) {
    StartSyncUplinkLoop(account_, 2, {});
    return CountMails(kAnna, subject) == 1 && CountMails(kAnna, "") == 1 &&
           !storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->Contains(entity::kSaveDraft, draft);
  };
  save("first");
  EXPECT_TRUE(test::RunUntil([&] { return is_there("first"); }));
  // The upload of the second version fails once, so it is still pending when the third goes to the
  // outbox.
  services_.Order(R"({"do":"next","service":128,"name":"xqpm:composeWithMime","code":"FA_SERVICE_NOT_LOCATED"})");
  save("second");
  const auto mail = Write("third");
  mail->meta->Tos = entity::ParseMailAddressList("nobody@mail.example");
  const auto outgoing = client_.Expect<WriteMailCallback>();
  SaveMailToOutbox(mail, {.draft = {account_, draft}}, outgoing);
  const entity::MailPtr to_send = std::get<0>(outgoing.Wait());
  EXPECT_TRUE(test::RunUntil([&] {
    StartSyncUplinkLoop(account_, 2, {});
    return !storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->Contains(entity::kSaveDraft, draft);
  }));
  const auto reported = client_.Expect<SendReportCallback>();
  SendMail(to_send, {}, {}, reported);
  EXPECT_TRUE(std::get<0>(reported.Wait(60'000)).at(0).error);
  // The failed send leaves the draft as it was last saved: second has to be there, not third,
  // which was only in the outbox.
  EXPECT_TRUE(test::RunUntil([&] { return is_there("second"); }));
}

// The user writes on while its upload is in doubt, and the next one is, too.
TEST_F(UnconfirmedMailTest, NoOldVersionStaysOfADraftWithFiles) {
  int64_t draft = 0;
  const auto save = [&](const char* subject) {
    const auto saved = client_.Expect<WriteMailCallback>();
    SaveDraft(false, WriteWithFile(subject, "a.txt"), {.draft = {account_, draft}}, saved);
    draft = std::get<0>(saved.Wait())->meta->LocalId;
  };
  const auto becomes_one = [&](const char* subject) {
    return test::RunUntil([&] {
      StartSyncUplinkLoop(account_, 2, {});
      return CountMails(kAnna, subject) == 1;
    });
  };
  // Twenty pairs of rules: in each pair one request passes and the next is cut, so repeated
  // uploads are in doubt as well.
  for (int attempt = 0; attempt < 20; ++attempt) CutAnswer("mbox:compose", 1);
  for (const char* const subject : {"first", "second"}) {
    save(subject);
    EXPECT_TRUE(becomes_one(subject));
  }
  services_.Order(R"({"do":"forget_rules"})");
  save("third");
  EXPECT_TRUE(becomes_one("third"));
  EXPECT_TRUE(becomes_one(""));
}

TEST_F(UnconfirmedMailTest, ADraftThatIsDeletedLeavesNothingThere) {
  for (const char* const request : {"xqpm:composeWithMime", "mbox:compose"}) {
    SCOPED_TRACE(request);
    const bool has_file = request == std::string("mbox:compose");
    CutAnswer(request, has_file ? 1 : 0);
    const auto saved = client_.Expect<WriteMailCallback>();
    SaveDraft(false, has_file ? WriteWithFile("draft", "a.txt") : Write("draft"), {}, saved);
    const int64_t draft = std::get<0>(saved.Wait())->meta->LocalId;
    // The draft is on the server, but the answer that says so was cut; it is deleted in this
    // state.
    EXPECT_TRUE(test::RunUntil([&] { return CountMails(kAnna, "") == 1; }));
    const auto cleaned = client_.Expect<std::function<void()>>();
    CleanWriteMail(account_, draft, cleaned);
    cleaned.Wait();
    EXPECT_TRUE(test::RunUntil([&] {
      StartSyncUplinkLoop(account_, 2, {});
      return CountMails(kAnna, "") == 0;
    }));
    EXPECT_TRUE(client_.ReadStoredMails(account_, "2").empty());
  }
}

}  // namespace
}  // namespace qx
