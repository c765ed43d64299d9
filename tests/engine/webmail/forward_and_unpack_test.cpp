/*
 * Delivers hand-written raw mails and checks what the client makes of them: files unpacked from
 * winmail.dat, a calendar part taken as the meeting or kept as a file, and a forward by rule.
 * DeliverRaw puts a mail on the server, List brings it into the client's inbox, and FetchMail or a
 * forward runner then works on the stored mail. The inbox keeps the mails of earlier rounds, so
 * tests with several rounds pick theirs by subject.
 */
#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/mail_server.h"
#include "engine/rules/automator_job.h"
#include "engine/rules/automator_runner.h"
#include "tests/engine/webmail/webmail_test.h"

namespace qx {
namespace {

class WebmailMessageTest : public WebmailServerTest {
 protected:
  // The text lands inside a JSON string, so a line end must come as the four characters \r\n, not
  // as a real one. The blank line between headers and body is the caller's to add.
  void DeliverRaw(const std::string& lines) {
    Deliver("", R"(,"raw":"From: zoe@far.example\r\nTo: anna@mail.example\r\nMIME-Version: 1.0\r\n)" + lines + "\"");
  }
};

TEST_F(WebmailMessageTest, WinmailDatIsUnpackedAndNeverCostsAMail) {
  // One file, "../plan.txt".
  constexpr const char* kPacked =
      "eJ8+IgEAAQaQCAAEAAAAAAABAAEAAgKQBgAOAAAAAAAAAAAAAAAAAAAAAAAAAAIQgAEADAAAAC4uL3BsYW4udHh0"
      "AMQDAg+ABgAIAAAAdGhlIHBsYW4MAw==";
  // Gives name=text for each attachment, one after the other, so one comparison covers number,
  // names and contents.
  const auto read = [&](const std::string& subject, const std::string& packed) {
    DeliverRaw("Subject: " + subject +
               R"(\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain\r\n\r\nSee\r\n)"
               R"(--b\r\nContent-Type: application/ms-tnef; name=winmail.dat\r\n)"
               R"(Content-Disposition: attachment; filename=winmail.dat\r\nContent-Transfer-Encoding: base64\r\n\r\n)" +
               packed + R"(\r\n--b--\r\n)");
    List("1");
    std::string names;
    for (const entity::MailMetaPtr& stored : client_.ReadStoredMails(account_, "1")) {
      if (stored->Subject != subject) continue;
      const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
      FetchMail(account_, stored->LocalId, false, 2, {.fetch_done = fetched});
      const auto& [mail, error] = fetched.Wait();
      EXPECT_FALSE(error) << shared::ToText(error);
      for (const auto& file : mail->attachments) names += file->Name + "=" + test::ReadText(file->LocalPath);
    }
    return names;
  };
  EXPECT_EQ(read("good", kPacked), "plan.txt=the plan");
  // What cannot be unpacked stays as the attachment winmail.dat, and the mail itself still opens
  // without an error.
  EXPECT_EQ(read("damaged", "QUJD"), "winmail.dat=");
}

// The first calendar is the meeting, whatever its name; others stay files.
TEST_F(WebmailMessageTest, AMeetingIsFoundAmongTheParts) {
  constexpr const char* kInline = R"(Content-Type: text/calendar; name=walk.ics\r\nContent-ID: <c>\r\n)";
  constexpr const char* kFile =
      R"(Content-Type: text/calendar\r\nContent-Disposition: attachment; filename=meeting.ics\r\n)";
  struct Case {
    std::string subject, header, part;
    bool is_meeting;
    size_t files;
  };
  // Each mail also has other.ics, which stays a file. An inline calendar becomes the meeting and
  // leaves 1 file; one sent as an attachment leaves 2, unless the User-Agent header of the third
  // case makes it the meeting after all.
  for (const auto& [subject, header, part, is_meeting, files] :
       {Case{"inline", "", kInline, true, 1}, Case{"file", "", kFile, false, 2},
        Case{"mac", R"(User-Agent: Microsoft-MacOutlook/16\r\n)", kFile, true, 1}}) {
    DeliverRaw(
        "Subject: " + subject + R"(\r\n)" + header +
        R"(Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain\r\n\r\nSee\r\n--b\r\n)" +
        part + R"(\r\nBEGIN:VCALENDAR\r\nEND:VCALENDAR\r\n--b\r\n)" +
        R"(Content-Type: text/calendar\r\nContent-Disposition: attachment; filename=other.ics\r\n\r\nx\r\n--b--\r\n)");
    List("1");
    const entity::MailMetas stored = client_.ReadStoredMails(account_, "1");
    const auto sent = std::ranges::find(stored, subject, &entity::MailMeta::Subject);
    ASSERT_NE(sent, stored.end());
    const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
    FetchMail(account_, (*sent)->LocalId, false, 2, {.fetch_done = fetched});
    const auto& [mail, error] = fetched.Wait();
    ASSERT_FALSE(error) << shared::ToText(error);
    EXPECT_EQ(mail->meta->has_calendar, is_meeting) << subject;
    EXPECT_EQ(mail->attachments.size(), files) << subject;
  }
}

TEST_F(WebmailMessageTest, ARuleForwardsButNotRoundAndRound) {
  DeliverRaw(R"(Subject: Plan\r\nDisposition-Notification-To: zoe@far.example\r\n\r\nHere it is\r\n)");
  DeliverRaw(R"(Subject: Away\r\nAuto-Submitted: auto-replied\r\n\r\nI am away\r\n)");
  List("1");
  for (const entity::MailMetaPtr& mail : client_.ReadStoredMails(account_, "1")) {
    const auto runner =
        MailServer::Of(entity::kWebmail)
            ->MakeForwardRunner({account_, entity::kWebmail}, MakeForwardJob(*mail, {.receiver = "ben@mail.example"}))
            .flow;
    const auto done = client_.Expect<AutomatorRunner::Callback>();
    runner->Run(done);
    // A mail that the rule passes over ends without an error too; only the counts below tell Plan,
    // sent on, from Away, an automatic reply that is not.
    EXPECT_FALSE(std::get<0>(done.Wait()).error);
  }
  EXPECT_EQ(CountMails("ben@mail.example", "Plan"), 1);
  EXPECT_EQ(CountMails("ben@mail.example", "Away"), 0);
}

}  // namespace
}  // namespace qx
