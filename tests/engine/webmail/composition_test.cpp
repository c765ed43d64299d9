/*
 * Saves drafts and sends mails with attached files through the client, then checks what the test
 * server holds of them. Each test builds a mail with Write and passes it to SaveDraft or to
 * SaveMailToOutbox and SendMail, waiting for the callback of one step before the next starts. The
 * steps hang together by ids: the local id that a save returns goes into the next save or send,
 * which then replaces that draft and adds no second mail. Counted upload requests and the text in
 * Ben's inbox show which way a file has gone.
 */
#include "engine/fetching/mail_fetch_service.h"
#include "engine/sending/mail_send_service.h"
#include "storage/mail/server_ids.h"
#include "tests/engine/webmail/webmail_test.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class CompositionTest : public WebmailServerTest {
 protected:
  // The file is really written, as the attachment holds only its path. Both sizes are the length
  // of the content, 600,000 for long.txt.
  entity::MailAttachmentPtr AttachFile(const std::string& name, std::string content, int type) {
    const entity::MailAttachmentPtr file = entity::CreateMailAttachmentForAccountType(entity::kWebmail);
    file->Name = name;
    file->AttachmentType = type;
    file->LocalPath = folder_ / name;
    file->Size = file->TransferredSize = content.size();
    test::WriteText(file->LocalPath, content);
    return file;
  }
  int CountUploads() { return services_.Count(R"("kind":"request","name":"xqp:uploadAttach")"); }
  // Its server has the draft, in a version that is not `old`.
  entity::MailMetaPtr WaitForDraft(const std::string& old) {
    entity::MailMetaPtr draft;
    // Each round reads the store anew. While no draft or more than one is stored, draft is null
    // and the wait goes on; a draft that still has the id old does not end it either.
    EXPECT_TRUE(test::RunUntil([&] {
      const auto stored = client_.ReadStoredMails(account_, "2");
      draft = stored.size() == 1 ? stored[0] : nullptr;
      return draft && storage::IsValidRemoteId(draft->RemoteId) && draft->RemoteId != old;
    }));
    return draft;
  }
  void Send(const std::shared_ptr<entity::Mail>& mail, int64_t draft = 0) {
    const auto outgoing = client_.Expect<WriteMailCallback>();
    SaveMailToOutbox(mail, {.draft = {account_, draft}}, outgoing);
    const auto reported = client_.Expect<SendReportCallback>();
    SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
    const auto results = std::get<0>(reported.Wait());
    ASSERT_EQ(results.size(), 1);
    EXPECT_FALSE(results[0].error) << shared::ToText(results[0].error);
  }
  // What Ben got last, as it was sent.
  std::string ReadMailOfBen() {
    const std::string store = services_.settings_file().substr(0, services_.settings_file().rfind('/')) + "/store";
    std::string text;
    // The order of a directory is unspecified, so the result is definite while Ben has one mail,
    // as after the one Send that comes before each reading.
    for (const auto& file : std::filesystem::directory_iterator(store + "/ben@mail.example/inbox")) {
      text = test::ReadText(file.path());
    }
    return text;
  }

  const test::TemporaryFolder folder_;
};

TEST_F(CompositionTest, AFileGoesToTheServerOnce) {
  const auto mail = Write("Report");
  // The first is a reference to the picture by its ContentId, with the scheme in capitals; the
  // second, cid:p1, is plain text.
  mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>See <img src='CID:p1@x'> and cid:p1</p>");
  mail->attachments = {AttachFile("long.txt", std::string(600'000, 'x'), 2), AttachFile("p.png", "picture", 1)};
  mail->attachments[1]->ContentId = "p1@x";
  std::string last;
  int64_t draft = 0;
  for (int i = 0; i < 2; ++i) {
    const auto saved = client_.Expect<WriteMailCallback>();
    SaveDraft(false, mail, {.draft = {account_, draft}}, saved);
    const entity::MailPtr stored = std::get<0>(saved.Wait());
    draft = stored->meta->LocalId;
    // The same mail is saved twice, so it takes over the ids that the store gave its files. This
    // relies on both lists having the same order.
    for (int j = 0; j < 2; ++j) mail->attachments[j]->LocalId = stored->attachments[j]->LocalId;
    last = WaitForDraft(last)->RemoteId;
    EXPECT_TRUE(test::Becomes([&] { return CountMails(kAnna, "Report"); }, 1));
  }
  Send(mail, draft);
  // Two files in two saves and one send would make six uploads if each step sent them again; two
  // means once for each file.
  EXPECT_EQ(CountUploads(), 2);
  const std::string sent = ReadMailOfBen();
  EXPECT_THAT(sent, testing::HasSubstr("filename=\"long.txt\""));
  EXPECT_THAT(sent, testing::HasSubstr("cid:"));
  EXPECT_THAT(sent, testing::Not(testing::HasSubstr("sid=")));
}

TEST_F(CompositionTest, ADraftSaysForWhomItIsAsItWasSavedLast) {
  for (const bool has_file : {false, true}) {
    SCOPED_TRACE(has_file);
    const auto mail = Write("Invitation");
    if (has_file) mail->attachments = {AttachFile("a.txt", "text", 2)};
    mail->meta->ShowOneRcpt = true;
    mail->meta->SetAts({"ben@mail.example"});
    std::string last;
    int64_t draft = 0;
    // ClearAts at the end of the first round makes the second save one without mentions, so the
    // server must drop those it had. ShowOneRcpt is not touched and has to stay true in both.
    for (const char* const mentioned : {"[\"ben@mail.example\"]", "[]"}) {
      const auto saved = client_.Expect<WriteMailCallback>();
      SaveDraft(false, mail, {.draft = {account_, draft}}, saved);
      draft = std::get<0>(saved.Wait())->meta->LocalId;
      last = WaitForDraft(last)->RemoteId;
      EXPECT_TRUE(test::Becomes([&] { return CountMails(kAnna, "Invitation"); }, 1));
      const std::string there = services_.Order(R"({"do":"mails","user":"anna@mail.example"})");
      EXPECT_THAT(there, testing::HasSubstr("\"one\": true"));
      EXPECT_THAT(there, testing::HasSubstr(std::string("\"mentions\": ") + mentioned));
      mail->meta->ClearAts();
    }
    const auto cleaned = client_.Expect<std::function<void()>>();
    CleanWriteMail(account_, draft, cleaned);
    cleaned.Wait();
    EXPECT_TRUE(test::Becomes([&] { return CountMails(kAnna, ""); }, 0));
  }
}

TEST_F(CompositionTest, WhatTheServerHasIsForwardedWithoutBeingHere) {
  Deliver(
      "",
      R"(,"raw":"From: zoe@far.example\r\nTo: anna@mail.example\r\nSubject: Plans\r\nMIME-Version: 1.0\r\n)"
      R"(Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>Two</p>\r\n)"
      R"(--b\r\nContent-Type: text/plain\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\nfirst\r\n)"
      R"(--b\r\nContent-Type: text/plain\r\nContent-Disposition: attachment; filename=b.txt\r\n\r\nsecond\r\n--b--\r\n")");
  List("1");
  const entity::MailMetaPtr original = client_.ReadStoredMails(account_, "1")[0];
  const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
  FetchMail(account_, original->LocalId, false, 2, {.fetch_done = fetched});
  const auto read = std::get<0>(fetched.Wait());
  const auto mail = Write("Fw: Plans");
  for (const auto& attachment : read->attachments) {
    if (attachment->Name == "b.txt") mail->attachments = {attachment->Clone()};
  }
  ASSERT_EQ(mail->attachments.size(), 1);
  // The reference names the mail on the server by its RemoteId; with it, b.txt can be taken from
  // there, and the upload count below stays zero.
  const auto reference = std::make_shared<entity::RoravMailReferenceInfo>();
  reference->MailId = original->RemoteId;
  reference->Type = 2;
  mail->meta->RoravReferenceInfo = reference;
  Send(mail);
  EXPECT_EQ(CountUploads(), 0);
  const std::string sent = ReadMailOfBen();
  EXPECT_THAT(sent, testing::HasSubstr("c2Vjb25k"));
  EXPECT_THAT(sent, testing::Not(testing::HasSubstr("a.txt")));

  // A file that nobody has any more stops the mail, and is not left out.
  mail->attachments[0]->LocalId = 0;
  const auto lost = std::make_shared<entity::RoravAttachmentReferenceInfo>();
  lost->MailId = "gone";
  lost->RemoteOffset = 3;
  dynamic_cast<entity::RoravMailAttachment&>(*mail->attachments[0]).RoravReferenceInfo = lost;
  const auto outgoing = client_.Expect<WriteMailCallback>();
  SaveMailToOutbox(mail, {}, outgoing);
  const auto reported = client_.Expect<SendReportCallback>();
  // Called directly, as Send expects a result without an error.
  SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
  EXPECT_TRUE(std::get<0>(reported.Wait())[0].error);
}

}  // namespace
}  // namespace qx
