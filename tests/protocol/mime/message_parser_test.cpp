/*
 * Takes raw messages through the parser and checks the mail that comes out. Most tests use the
 * small Parse helper and compare texts, either from Describe, which lists contents and files, or
 * from the bodies as a reader sees them. Others compare with Python, set limits for time and
 * memory, or use the asynchronous call with its callback. Attachments are written into the folder
 * given to Create, so the tests read them back from download_path.
 */
#include "protocol/mime/message_parser.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <regex>

#include "entity/reading_number.h"
#include "entity/visible_text.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "protocol/mime/message_builder.h"
#include "shared/charset.h"
#include "shared/html_text.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "tests/protocol/mime/python_reader.h"
#include "tests/support/last_run.h"
#include "tests/support/test_support.h"

namespace mime {
namespace {

constexpr entity::AccountKey kAccount{7, entity::kPop};

// The text is taken by value and moved on, so a caller with a very large mail can hand it over
// without a copy. The result is null if parsing fails.
std::shared_ptr<entity::Mail> Parse(std::string raw, const std::string& folder) {
  return MessageParser::Create(std::make_shared<std::string>(std::move(raw)), kAccount, folder)->ParseNow();
}

// "Subject: 0 plain text / 1 <html> / 2:a.txt (a file's text)"
std::string Describe(const entity::Mail& mail) {
  // The numbers are the raw types: 0, 1 and 2 for plain, HTML and calendar contents, and 1 or 2
  // for a picture within the text or a separate file. File texts come from the disk, so a wrong
  // decoding shows up in the result.
  std::string result = mail.meta->Subject + ":";
  for (const auto& content : mail.contents) {
    result += " / " + std::to_string(content->ContentType) + " " + *content->OrigBody;
  }
  for (const auto& attachment : mail.attachments) {
    result += " / " + std::to_string(attachment->AttachmentType) + ":" + attachment->Name + " (" +
              test::ReadText(attachment->download_path) + ")";
  }
  return result;
}

// The boundary is b throughout and lines end in a bare LF, which the parser has to accept. The
// subtype may bring further parameters, as "related; start=..." does below.
std::string Multipart(const std::string& subtype, const std::string& body) {
  return "Subject: S\nContent-Type: multipart/" + subtype + "; boundary=b\n\n" + body;
}

TEST(MessageParser, BrokenMailsKeepWhatCanBeRead) {
  const test::TemporaryFolder folder;
  // A line that is no field is skipped if a field follows, but starts the body if none does: "no
  // field" before "X: y" vanishes, before "nor this" it becomes text. Of two Subjects the first
  // wins. A boundary line may end in blanks, but "--bc" and " --b" are ordinary text. An outer
  // boundary also ends the inner multipart, so a later "--c" is only text.
  const std::pair<std::string, std::string> cases[] = {
      {"", ": / 0 "},
      {"Hello world", ": / 0 Hello world"},
      {"Hello\r\n\r\nworld", ": / 0 Hello\r\n\r\nworld"},
      {"one line\nand another\n\nand: more", ": / 0 one line\nand another\n\nand: more"},
      {"From a@example.com Tue Jul  1 09:05:00 2025\nSubject: S\n\nB", "S: / 0 B"},
      {"\xEF\xBB\xBF\r\n\r\nSubject: S\r\n\r\nB", "S: / 0 B"},
      {"Subject: S\nno field\nX: y\n\nB", "S: / 0 B"},
      {"Subject: S\nno field\nnor this\nB", "S: / 0 no field\nnor this\nB"},
      {"Subject: one\rtwo\n\nB", "one two: / 0 B"},
      {"Subject: S", "S: / 0 "},
      {"Subject : S\nsubject: T\n\nB", "S: / 0 B"},
      {"Subject: S\nContent-Type: multipart/mixed\n\n--b\n\nB\n--b--", "S: / 0 --b\n\nB\n--b--"},
      {"Subject: S\nContent-Type: multipart/mixed; boundary=b\n--b\nX: y\n\nA\n--b--", "S: / 0 A"},
      {Multipart("mixed", "Nothing here"), "S: / 0 Nothing here"},
      {Multipart("mixed", "before\n--b\n\nA\n--b  \n\nB\n--b--\nafter"), "S: / 0 A / 0 B"},
      {Multipart("mixed", "--b\n\nA\n--bc\nB\n --b\nC"), "S: / 0 A\n--bc\nB\n --b\nC"},
      {Multipart("mixed", "--b\nno header\n--b\nX: y\n--b\n\n\n\nC"), "S: / 0 no header / 0 \n\nC"},
      {Multipart("mixed",
                 "--b\nContent-Type: multipart/alternative; boundary=c\n\n--c\n\nA\n--c\n"
                 "Content-Type: text/html\n\nB\n--b\n\nC\n--c\n\nD\n--b--"),
       "S: / 0 A / 1 B / 0 C\n--c\n\nD"},
      {Multipart("strange", "--b\nContent-Type: html\n\nA\n--b\nContent-Type: text\n\nB\n--b\nContent-Type: ?\n\nC"),
       "S: / 1 A / 0 B / 0 C"},
      {"Subject: S\nContent-Type: multipart/mixed; boundary=b\nContent-Transfer-Encoding: base64\n\n"
       "LS1iCgpBCi0tYgpDb250ZW50LVR5cGU6IHRleHQvaHRtbAoKQgotLWItLQo=",
       "S: / 0 A / 1 B"},
      {"Subject: S\nContent-Type: text/plain; name=a.txt\n\nB", "S: / 0 B"},
      {"Subject: S\nContent-Transfer-Encoding: rot13\n\nB=3D", "S: / 0 B=3D"},
      {Multipart("mixed",
                 "--b\n\nA\n--b\nContent-Type: text/plain; name=a.txt\n\nB\n--b\n"
                 "Content-Disposition: attachment\nContent-Transfer-Encoding: base64\n\nQg==\n--b--"),
       "S: / 0 A / 2:a.txt (B) / 2:attachment-3.txt (B)"},
      {Multipart("alternative",
                 "--b\n\n\n--b\nContent-Type: text/html; name=mail.html\n\nB\n--b\n"
                 "Content-Type: text/calendar; name=a.ics; method=REQUEST\n\nC\n--b--"),
       "S: / 1 B / 2 C"},
      {Multipart("related",
                 "--b\nContent-Type: text/html\n\nA\n--b\nContent-Type: image/png\nContent-ID: <i>\n\nB\n--b\n"
                 "Content-Type: image/png; name=b.png\nContent-ID: <j>\n"
                 "Content-Disposition: attachment\n\nC\n--b--"),
       "S: / 1 A / 1:attachment-2.png (B) / 2:b.png (C)"},
      {Multipart("digest",
                 "--b\n\nSubject: In: side\n\nA\n--b\nContent-Type: message/rfc822\nContent-ID: <i>\n\nB\n--b--"),
       "S: / 0 A / 0 B / 2:In- side.eml (Subject: In: side\n\nA) / 2:attachment-2.eml (B)"},
      {Multipart("mixed",
                 "--b\nContent-Transfer-Encoding: x-uuencode\nContent-Type: a/b; name=a\n\n"
                 "begin 644 a\n%2&5L;&\\\n`\nend\n--b--"),
       "S: / 2:a (Hello)"},
  };
  // Files without a name are numbered by their place among the parts, like attachment-3.txt, and a
  // forwarded mail is named after its subject, with the colon of "In: side" replaced. An unknown
  // transfer encoding such as rot13 leaves the text as it is.
  for (const auto& [raw, expected] : cases) {
    const auto mail = Parse(raw, folder.path());
    ASSERT_TRUE(mail) << raw;
    EXPECT_EQ(Describe(*mail), expected) << raw;
  }
}

// One form of each text, and all texts, wherever they stand.
TEST(MessageParser, AReaderSeesAllTexts) {
  const test::TemporaryFolder folder;
  // Makes a part of the outer multipart that holds a plain and an HTML form. Two of them in one
  // mail need different boundaries here, and the line break at the end lets the next "--b" start a
  // line.
  const auto alternative = [](const std::string& boundary, const std::string& plain, const std::string& html) {
    return "--b\nContent-Type: multipart/alternative; boundary=" + boundary + "\n\n--" + boundary + "\n\n" + plain +
           "\n--" + boundary + "\nContent-Type: text/html\n\n" + html + "\n--" + boundary + "--\n";
  };
  // The photo is complete, while html stops after its header, so that each row can write its own
  // body behind it.
  const std::string photo = "--b\nContent-Type: image/png; name=p.png\n\nP\n",
                    html = "--b\nContent-Type: text/html\n\n";
  // Of an alternative only one form shows, so "no HTML?" is missing from the result. Open tags
  // must not reach into the next part: the title that is never closed swallows its own part, and C
  // still appears. In a related mail the start parameter picks the part that is shown, and the
  // plain part beside it stays hidden.
  const std::pair<std::string, const char*> cases[] = {
      {Multipart("mixed", "--b\n\nA\n" + photo + "--b\n\nB\n--b--"), "A\nB"},
      {Multipart("mixed",
                 alternative("c", "no HTML?", "<b>A") + photo + alternative("d", "B", "<i>B") + "--b\n\nC\n--b--"),
       "A\nB\nC"},
      {Multipart("mixed", "--b\n\nA\n" + html + "<title>never closed\n" + html + "<p>C\n--b--"), "A\nC"},
      {Multipart("alternative",
                 "--b\n\nA\n--b\nContent-Type: multipart/mixed; boundary=c\n\n--c\nContent-Type: "
                 "text/html\n\n<b>A</b>\n--c\nContent-Type: image/png; name=p.png\n\nP\n--c\nContent-Type: "
                 "text/html\n\nB\n--c--\n--b--"),
       "A\nB"},
      {Multipart("alternative", "--b\n\nA\n--b\nContent-Type: text/x-amp-html\n\n<amp>\n--b--"), "A"},
      {Multipart("digest",
                 "--b\n\nSubject: 1\n\nA\n--b\n\nContent-Type: multipart/mixed; boundary=c\n\n--c\nContent-Type: "
                 "text/html\n\nB\n--c\nContent-Type: image/png; name=p.png\n\nP\n--c\n\nC\n--c--\n--b--"),
       "A\nB\nC"},
      {Multipart("related", html + "A\n--b\nContent-Type: text/css\nContent-ID: <s>\n\np {}\n--b--"), "A"},
      {Multipart("related",
                 "--b\nContent-Type: image/png\nContent-ID: <p>\n\nP\n--b\nContent-Type: text/html\nContent-ID: "
                 "<r>\n\nA\n--b--"),
       "A"},
      {Multipart("related; start=\"<r>\"",
                 "--b\nContent-Type: text/plain\nContent-ID: <s>\n\nno text\n--b\nContent-Type: text/html\n"
                 "Content-ID: <r>\n\nA\n--b--"),
       "A"},
  };
  for (const auto& [raw, text] : cases) {
    const auto mail = Parse(raw, folder.path());
    EXPECT_EQ(entity::GetVisibleText(mail->contents), text) << raw;
    std::string html_text;
    // The HTML view is a second way to the same texts. Its line breaks count as blanks, so "A\nB"
    // is expected as "A B".
    shared::StripHtmlTags(mail->GetBodyAsHtml(), &html_text);
    shared::NormalizeWhitespace(&html_text);
    EXPECT_EQ(html_text, std::regex_replace(text, std::regex("\n"), " ")) << mail->GetBodyAsHtml();
    // Nobody who gets it from us sees less.
    std::string built;
    EXPECT_EQ(MessageBuilder(*mail).Write(&built), kBuilt);
    // Building the mail and parsing it again is the third way; text lost by the builder would show
    // only here.
    EXPECT_EQ(entity::GetVisibleText(Parse(built, folder.path())->contents), text) << built;
  }
}

// A few bytes alone would be taken for other letters.
TEST(MessageParser, BareLettersInTheHeaderAreThoseOfTheText) {
  const test::TemporaryFolder folder;
  const std::pair<const char*, const char*> cases[] = {
      {"iso-8859-1", "Gültig"}, {"koi8-r", "Отчёт за июнь"}, {"windows-1251", "Счёт"}, {"gbk", "改到地址变更"}};
  for (const auto& [charset, text] : cases) {
    std::string bytes;
    ASSERT_TRUE(shared::ConvertUtf8ToCharset(text, charset, &bytes));
    const std::string type = std::string("Content-Type: text/plain; charset=") + charset + "\n";
    // These fields stand before the line that names the charset, so their bytes can't be decoded
    // for good until the type is known.
    const std::string fields = "Subject: " + bytes + "\nFrom: " + bytes + " <a@example.org>\n";
    // The charset is named once in the mail's own header and once only in the first text part, one
    // level down.
    for (const std::string& message :
         {fields + type + "\nB", fields + "Content-Type: multipart/mixed; boundary=b\n\n--b\n" + type + "\nB\n--b--"}) {
      const auto mail = Parse(message, folder.path());
      EXPECT_EQ(mail->meta->Subject, text);
      EXPECT_EQ(mail->meta->Froms.name, text);
    }
    // The file's part names no charset itself; its name has to be read with that of the text
    // before it.
    const std::string file = "\n--b\nContent-Type: a/b; name=\"" + bytes + ".pdf\"\n\nC\n--b--";
    const auto mail = Parse("Content-Type: multipart/mixed; boundary=b\n\n--b\n" + type + "\nB" + file, folder.path());
    ASSERT_EQ(mail->attachments.size(), 1u);
    EXPECT_EQ(mail->attachments[0]->Name, text + std::string(".pdf"));
  }
  // UTF-16 can't be the charset of a header that is otherwise ASCII. Applying it would destroy the
  // address, so the declared charset must not be used here.
  const auto wide = Parse("From: Gültig <a@example.org>\nContent-Type: text/plain; charset=utf-16\n\nB", folder.path());
  EXPECT_EQ(wide->meta->Froms.mail, "a@example.org");
}

TEST(MessageParser, AMailThatNamesNoCharsetIsGuessedAsAWhole) {
  const test::TemporaryFolder folder;
  const struct {
    const char *charset, *sender, *subject, *text;
  } cases[] = {{"windows-1251", "Анна", "Договор от мая", "Привет"},
               {"windows-1251", "Иван Петров", "Re: заказ", "Спасибо, получили вчера вечером."},
               {"koi8-r", "Иван", "Заказ", "Добрый день! Посмотрите файл и ответьте до пятницы."}};
  for (const auto& mail : cases) {
    std::string bytes;
    // No charset is named anywhere. The four letters of a sender like Анна are little to judge by,
    // so header and body are converted together and the guess can rest on all of them.
    const std::string message = std::string("From: ") + mail.sender + " <a@example.org>\nSubject: " + mail.subject +
                                "\nContent-Type: text/plain\n\n" + mail.text;
    ASSERT_TRUE(shared::ConvertUtf8ToCharset(message, mail.charset, &bytes));
    const auto read = Parse(bytes, folder.path());
    EXPECT_EQ(read->meta->Froms.name, mail.sender);
    EXPECT_EQ(read->meta->Subject, mail.subject);
    EXPECT_EQ(entity::GetVisibleText(read->contents), mail.text);
  }
}

TEST(MessageParser, ReadsWhatPythonReads) {
  const test::TemporaryFolder folder;
  // The header mixes charsets and encodings within one subject, holds a group of addresses, and
  // has a date whose day changes in UTC: 23:59:59 on 29 February with -0330 is 03:29:59 on 1
  // March.
  const std::string header =
      "From: =?iso-8859-1?Q?Andr=E9_M=FCller?= <andre@example.com>\r\nTo: \"Smith, John\" <john@example.com>,\r\n"
      " team: a@example.com, =?utf-8?B?5byg5LiJ?= <b@example.com>;\r\nDate: Fri, 29 Feb 2008 23:59:59 -0330\r\n"
      "Subject: =?utf-8?B?5Lya6K6u?=\r\n =?utf-8?Q?_=E2=80=93_?= =?gb2312?B?vMfSqg==?= (1)\r\n"
      "Message-ID: <1@example.com>\r\nMIME-Version: 1.0\r\n";
  // In the second body the outer boundary "a b" is the beginning of the inner "a b c", so
  // comparing only the start of a line would end the wrong part. "--a b-" has one dash too few and
  // stays text. The pieces of the file name are cut within a character: %E8 ends the first and
  // %AE%AE begins the second.
  for (const std::string& body : {
           std::string(
               "Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n"
               "Gr=FC=DFe =\r\naus =3D\r\n\r\n"),
           std::string(
               "Content-Type: multipart/mixed; boundary=\"a b\"\r\n\r\npreamble\r\n--a b\r\n"
               "Content-Type: multipart/alternative;\r\n\tboundary=\"a b c\"\r\n\r\n--a b c\r\n\r\nplain\r\n\r\n"
               "--a b c\r\nContent-Type: text/html; charset=\"utf-8\"\r\nContent-Transfer-Encoding: base64\r\n\r\n"
               "PHA+5L2g5aW9PC9wPg==\r\n--a b c--\r\n\r\n--a b\r\nContent-Type: application/pdf\r\n"
               "Content-Disposition: attachment;\r\n filename*0*=utf-8''%E4%BC%9A%E8;\r\n filename*1*=%AE%AE;\r\n"
               " filename*2=\".pdf\"\r\nContent-Transfer-Encoding: BASE64\r\n\r\nJVBE\r\nRi0=\r\n--a b\r\n"
               "Content-Type: image/png; name=\"=?utf-8?B?5Zu+LnBuZw==?=\"\r\nContent-ID: <p@x>\r\n\r\n"
               "--a b-\r\n--a b--\r\nepilogue"),
       }) {
    const auto mail = Parse(header + body, folder.path());
    test::WriteText(folder / "mail.eml", header + body);
    const shared::Json python = ReadWithPython(folder / "mail.eml");
    EXPECT_EQ(mail->meta->Subject, python.Find("subject")->text());
    EXPECT_EQ(std::to_string(mail->meta->OrigDate / 1000), python.Find("date")->text());
    EXPECT_EQ(mail->meta->Froms.name + "|" + mail->meta->Froms.mail, python.Find("from")->items()[0].text());
    const auto& tos = python.Find("to")->items();
    ASSERT_EQ(mail->meta->Tos.items().size(), tos.size());
    for (size_t i = 0; i < tos.size(); ++i) {
      EXPECT_EQ(mail->meta->Tos.items()[i].name + "|" + mail->meta->Tos.items()[i].mail, tos[i].text());
    }
    std::vector<std::string> ours, theirs;
    // Contents have no name, hence the leading bar. Hex keeps bytes that aren't valid text
    // comparable and readable in a failure.
    for (const auto& content : mail->contents) ours.push_back("|" + platform::crypto::ToHex(*content->OrigBody));
    for (const auto& each : mail->attachments) {
      ours.push_back(each->Name + "|" + platform::crypto::ToHex(test::ReadText(each->download_path)));
    }
    for (const shared::Json& part : python.Find("parts")->items()) {
      theirs.push_back(part.Find("name")->text() + "|" + part.Find("content")->text());
    }
    // Our list has all contents before all files, while Python's follows the order of the parts.
    // They can be equal only because the texts come first in these mails.
    EXPECT_EQ(ours, theirs);
  }
}

TEST(MessageParser, FillsTheRow) {
  const test::TemporaryFolder folder;
  std::string subject;
  ASSERT_TRUE(shared::ConvertUtf8ToCharset("会议纪要", "gbk", &subject));
  // The subject is raw GBK although the mail declares us-ascii. There are two senders, two To
  // fields and two Received fields, to show which of them are kept.
  const std::string raw =
      "Received: from a by b; Tue, 1 Jul 2025 09:06:00 +0800\r\nReceived: from c by a; Tue, 1 Jul 2025 09:00:00 "
      "+0800\r\n"
      "Date: Tue, 1 Jul 2025 09:05:00 +0800\r\nFrom: A <a@x.com>, B <b@x.com>\r\nTo: c@x.com\r\nTO: d@x.com\r\n"
      "Subject: " +
      subject +
      "\r\nMessage-ID: <m@x>\r\nIn-Reply-To: <r@x>\r\nReferences: <t@x> <r@x>\r\n"
      "Disposition-Notification-To: a@x.com\r\nX-Quorvane-ShowOneRcpt: 1\r\nX-CUSTOM-QUOR-VANE-SENT-ID: s1\r\n"
      "Content-Type: text/plain; charset=us-ascii\r\n\r\nB";
  const entity::MailMeta meta = *Parse(raw, folder.path())->meta;
  EXPECT_EQ(meta.Subject, "会议纪要");
  EXPECT_EQ(meta.Froms.mail, "a@x.com");
  ASSERT_EQ(meta.Tos.items().size(), 2u);
  // A second To field adds its addresses, unlike a second Subject, of which only the first counts.
  EXPECT_EQ(meta.Tos.items()[1].mail, "d@x.com");
  EXPECT_EQ(meta.OrigDate, 1751331900'000);
  // The topmost Received field gives this date: 09:06 is 60'000 ms after the 09:05 of the Date
  // field. The 09:00 below it is ignored.
  EXPECT_EQ(meta.ReceivedDate, 1751331960'000);
  EXPECT_EQ(meta.MessageId, "m@x");
  // The topic is the first id in References, the one that began the conversation, and not the mail
  // being answered.
  EXPECT_EQ(meta.Topicid, "t@x");
  EXPECT_EQ(meta.InReplyTos.items(), std::vector<std::string>{"r@x"});
  EXPECT_EQ(meta.DispositionNotifycationTos.items().size(), 1u);
  EXPECT_TRUE(meta.ShowOneRcpt && meta.Unread);
  EXPECT_EQ(meta.SentId, "s1");
  EXPECT_EQ(meta.Size, static_cast<int64_t>(raw.size()));
}

TEST(MessageParser, AWrongCharsetDoesNotSpoilTheText) {
  const test::TemporaryFolder folder;
  const std::string text = "会议纪要已经发给大家，请查收附件。";
  for (const char* real : {"gbk", "utf-8", "big5"}) {
    for (const char* declared : {"", "; charset=us-ascii", "; charset=iso-8859-1", "; charset=nonsense"}) {
      std::string bytes;
      // Comparing with a std::string compares the letters; two plain pointers would only compare
      // addresses. Big5 gets a text of its own because it lacks the simplified characters of the
      // other one.
      ASSERT_TRUE(
          shared::ConvertUtf8ToCharset(real == std::string("big5") ? "會議紀要已經發給大家" : text, real, &bytes));
      // Any bytes can be read as iso-8859-1 without an error, so the declared charset can't be
      // refuted by a failed conversion; the parser has to look at the text.
      const auto mail = Parse(std::string("Content-Type: text/plain") + declared + "\n\n" + bytes, folder.path());
      EXPECT_THAT(mail->GetBodyAsHtml(), testing::HasSubstr(real == std::string("big5") ? "會議紀要" : "会议纪要"))
          << real << declared;
    }
  }
}

TEST(MessageParser, HostileStructuresAreReadInTimeAndNothingIsLost) {
  const test::TemporaryFolder folder;
  std::string many = Multipart("mixed", "");
  for (int i = 0; i < 10'000; ++i) many += "--b\n\npart " + std::to_string(i) + "\n";
  EXPECT_EQ(Parse(many, folder.path())->contents.size(), 10'000u);

  // With 30'000 parts a limit is reached, and what is left must come as one attachment instead of
  // being dropped.
  for (int i = 10'000; i < 30'000; ++i) many += "--b\n\npart " + std::to_string(i) + "\n";
  auto mail = Parse(many, folder.path());
  ASSERT_EQ(mail->attachments.size(), 1u);
  EXPECT_THAT(test::ReadText(mail->attachments[0]->download_path), testing::EndsWith("part 29999\n"));
  // Parts are numbered from 0, so n contents are the parts 0 to n - 1 and the remainder has to
  // begin with part n. This shows that none is lost or given twice at the seam.
  EXPECT_THAT(test::ReadText(mail->attachments[0]->download_path),
              testing::StartsWith("--b\n\npart " + std::to_string(mail->contents.size()) + "\n"));

  std::string files = Multipart("mixed", "");
  for (int i = 0; i < 5000; ++i) files += "--b\nContent-Type: image/png\n\npicture " + std::to_string(i) + "\n";
  mail = Parse(files, folder.path());
  // At most 1000 pictures become files of their own, and one more file takes the rest, which must
  // reach to the last picture.
  EXPECT_LE(mail->attachments.size(), 1001u) << "each is a file on the disk";
  EXPECT_THAT(test::ReadText(mail->attachments.back()->download_path), testing::EndsWith("picture 4999\n"));

  // Each level opens a multipart inside the one before and none is closed. The text at the very
  // end can be reached only through all of them.
  const auto nest = [](int levels) {
    std::string text = "Subject: deep\n";
    for (int i = 0; i < levels; ++i) {
      const std::string boundary = "b" + std::to_string(i);
      text += "Content-Type: multipart/mixed; boundary=" + boundary + "\n\n--" + boundary + "\n";
    }
    return text + "\nthe innermost";
  };
  EXPECT_EQ(Describe(*Parse(nest(500), folder.path())), "deep: / 0 the innermost");
  // At 50'000 levels the parser stops going deeper at some point and hands over the rest as one
  // file, with the innermost text still in it.
  mail = Parse(nest(50'000), folder.path());
  ASSERT_EQ(mail->attachments.size(), 1u);
  EXPECT_THAT(test::ReadText(mail->attachments[0]->download_path), testing::EndsWith("the innermost"));
  std::string alike;  // each beyond the deepest level would be a part beside the others
  for (int i = 0; i < 5000; ++i) alike += "Content-Type: multipart/mixed; boundary=b\n\n--b\n";
  EXPECT_EQ(Parse(alike, folder.path())->attachments.size(), 1u);

  // What makes careless readers look at everything again and again.
  const int64_t start = platform::TicksMs();
  // Each piece opens something that may never be closed. A reader that searches to the end from
  // every opening bracket in 300'000 would take about 45'000 million steps, so the work must not
  // grow with the square of the length.
  for (const char* piece :
       {"=?a?b?", "(", "\"", "<", "a;", "a*1=", "--", "\n--", "\n ", "=?a?Q?=?=", "x=\"", "@,", "a=b "}) {
    std::string value;
    while (value.size() < 300'000) value += piece;
    Parse("Subject: " + value + "\nTo: " + value + "\nContent-Type: " + value + "\nReferences: " + value +
              "\nDate: " + value + "\n\n" + value,
          folder.path());
    // Here the value stands where the header of an inner message begins, so the pieces also meet
    // the reader one level down.
    Parse(Multipart("mixed", "--b\nContent-Type: message/rfc822\n\n" + value), folder.path());
  }
  // The limit covers 26 parses, two for each of the 13 pieces.
  EXPECT_LT(platform::TicksMs() - start, 60'000);
}

TEST(MessageParser, LargeAttachmentsNeedNoMemoryOfTheirOwn) {
  const test::TemporaryFolder folder;
  std::string line, raw = Multipart("mixed",
                                    "--b\n\nA\n--b\nContent-Type: a/b; name=large\n"
                                    "Content-Transfer-Encoding: base64\n\n");
  // Nineteen groups of four letters make a line of 76, which decodes to 19 times 3, or 57 bytes.
  for (int i = 0; i < 19; ++i) line += "QUJD";
  // Reserved beyond the final size, so that growing the string needs no second buffer that would
  // raise the peak before it is measured.
  raw.reserve(201'000'000);
  while (raw.size() < 200'000'000) raw += line + "\r\n";
  // A line has 76 letters and two bytes for its end. The header at the front is counted as a line
  // or two as well, which is why the size is checked with a tolerance of 200 bytes.
  const uint64_t lines = raw.size() / 78;
  raw += "--b--\n";
  rusage before, after;
  // ru_maxrss is the highest use so far, and the raw text is already part of it. The difference is
  // what parsing needs on top.
  getrusage(RUSAGE_SELF, &before);
  const auto mail = Parse(std::move(raw), folder.path());
  getrusage(RUSAGE_SELF, &after);
  ASSERT_EQ(mail->attachments.size(), 1u);
  EXPECT_NEAR(mail->attachments[0]->Size, lines * 57, 200);
  EXPECT_EQ(platform::GetFileInfo(mail->attachments[0]->download_path)->size, mail->attachments[0]->Size);
  // The decoded file has about 146 MB, so staying below 50 MB shows that it is written piece by
  // piece and not held as a whole.
  EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 50'000) << "KB";
}

// A server tells the size of its text.
TEST(MailStructure, AFileIsAsLargeBeforeItIsFetched) {
  for (const uint64_t bytes : {1, 10, 57, 58, 1'000'000}) {
    // Base64 makes four letters of every three bytes begun, and each line of up to 76 letters adds
    // two bytes. For 58 bytes that is 80 letters on two lines, so the server reports 84.
    const uint64_t letters = (bytes + 2) / 3 * 4, line_ends = (letters + 75) / 76 * 2;
    Part part;
    part.type = "a/b";
    part.is_attachment = true;
    part.encoding = TransferEncoding::Base64;
    part.size = letters + line_ends;
    entity::Mail mail;
    FillMailFromStructure(part, entity::kImap, &mail, {});
    ASSERT_EQ(mail.attachments.size(), 1u);
    // Padding hides up to two bytes, so the size worked out may lie between bytes and bytes + 2.
    // For 58 bytes, 20 groups of three give 60, which is still within the range.
    EXPECT_NEAR(mail.attachments[0]->Size, bytes + 1, 1);
  }
}

TEST(MessageParser, ExternalPartsComeFromTheirFile) {
  const test::TemporaryFolder folder;
  test::WriteText(folder / "outside", "QUJD from outside");
  const auto raw = std::make_shared<std::string>(Multipart(
      "mixed", "--b\n\nA\n--b\nX-OUT: path=a\nContent-Type: a/b; name=a\nContent-Transfer-Encoding: base64\n\n--b--"));
  const auto parser = MessageParser::Create(raw, kAccount, folder.path());
  // The first function recognises by its header a part whose body lies elsewhere; the second gives
  // the path of that file. The file's text is taken as it is: "QUJD" comes back unchanged although
  // the part says base64.
  parser->SetExternalPartHandler([](std::string_view header) { return header.find("X-OUT:") != header.npos; },
                                 [&](std::string_view) { return folder / "outside"; });
  EXPECT_EQ(Describe(*parser->ParseNow()), "S: / 0 A / 2:a (QUJD from outside)");
}

TEST(MessageParser, FailsOnlyWithoutAPlaceForFilesOrWhenAskedForMessages) {
  const test::TemporaryFolder folder;
  // A plain file stands where a folder is expected, so no attachment can be stored there. Only the
  // mail that has one fails; the other needs no place on the disk.
  test::WriteText(folder / "file", "no folder");
  const std::string with_file = Multipart("mixed", "--b\nContent-Type: a/b\n\nA\n--b--");
  EXPECT_FALSE(Parse(with_file, folder / "file"));
  EXPECT_TRUE(Parse("Subject: S\n\nB", folder / "file"));

  // The literal is split because the E of "ELF" would otherwise be read as another digit of the
  // hex number.
  const auto parser = MessageParser::Create(std::make_shared<std::string>("\x7F"
                                                                          "ELF"),
                                            kAccount, folder.path());
  EXPECT_TRUE(parser->ParseNow());
  // The same parser is asked twice. By default such data still becomes a mail; with this set,
  // input that doesn't look like a message gives null.
  parser->SetOnlyMessages(true);
  EXPECT_FALSE(parser->ParseNow());
}

TEST(MessageParser, AnswersOnceOnTheCallersThread) {
  const test::TemporaryFolder folder;
  platform::PlainLoop loop;
  auto* threads = shared::ThreadManager::GetInstance();
  // The callback refers to the local variables of this lambda, so RunUntil must wait for the
  // answer before they go out of scope. The result is the error's code, or 0 without an error.
  const auto parse = [&](const std::string& place) {
    int answers = 0;
    shared::ErrorPtr failure;
    const auto raw = std::make_shared<std::string>(Multipart("mixed", "--b\nContent-Type: a/b\n\nA\n--b--"));
    MessageParser::Create(raw, kAccount, place)->Parse([&](const shared::ErrorPtr& error, auto mail) {
      ++answers;
      failure = error;
      EXPECT_TRUE(shared::IsOnThread(shared::QX_MAIN));
      // Exactly one of the two is set: a mail without an error, or an error without a mail.
      EXPECT_EQ(mail == nullptr, error != nullptr);
    });
    EXPECT_TRUE(test::RunUntil([&] { return answers > 0; }));
    return failure ? failure->code : 0;
  };
  // The threads haven't been started at this point, and the callback must be called all the same,
  // or a caller would wait forever.
  EXPECT_EQ(parse(folder.path()), 21u);  // the client is ending
  ASSERT_TRUE(threads->Start());
  EXPECT_EQ(parse(folder.path()), 0u);
  test::WriteText(folder / "file", "no folder");
  // The background thread can't store the attachment, and its failure has to reach the callback as
  // an error code.
  EXPECT_EQ(parse(folder / "file"), 35u);
  threads->Stop();
}

TEST(MessageParser, AMessageThatEndedTheClientComesAsItsText) {
  const test::TemporaryFolder folder;
  const std::string raw =
      "Subject: =?utf-8?q?Boats?=\r\nFrom: Bert <bert@example.com>\r\nContent-Type: text/html\r\n\r\n<b>Harbour</b>";
  // The reading number comes from the raw text of the whole message, so the mark fits this one
  // message only.
  test::BeginAfterCrash(folder / "reading", entity::GetReadingNumber(raw));
  const auto mail = Parse(raw, folder.path());
  // The whole source is shown as plain text and the subject stays encoded, so neither the HTML nor
  // the encoded word is interpreted again. The sender is still filled in.
  EXPECT_EQ(Describe(*mail), "=?utf-8?q?Boats?=: / 0 " + raw);
  EXPECT_EQ(mail->meta->Froms.Format(), "Bert <bert@example.com>");
  // One more letter makes it another message with another number, and it is read in the normal way
  // although the mark is still set.
  EXPECT_EQ(Describe(*Parse(raw + "s", folder.path())), "Boats: / 1 <b>Harbour</b>s");
}

}  // namespace
}  // namespace mime
