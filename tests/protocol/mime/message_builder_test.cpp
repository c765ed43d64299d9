/*
 * Builds mails from the entity types and checks the text that comes out. The fixture holds one
 * fully filled mail and a temporary folder; tests add contents and files, build, and then search
 * the text or parse it again. One test also lets Python read the result, so that a mistake shared
 * by builder and parser would show. Tests change the same mail step by step, so the order of their
 * lines matters. The last ones cover failing builds and mails without an id.
 */
#include "protocol/mime/message_builder.h"

#include <gmock/gmock.h>

#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "protocol/mime/message_parser.h"
#include "shared/charset.h"
#include "tests/protocol/mime/python_reader.h"
#include "tests/support/last_run.h"
#include "tests/support/test_support.h"

namespace mime {
namespace {

using testing::HasSubstr;
using testing::Not;

// A mail with everything: what it holds must come back whoever reads it.
class Built : public testing::Test {
 protected:
  Built() {
    mail.meta = std::make_shared<entity::MailMeta>();
    mail.meta->Subject =
        "会议纪要 – a subject with many words, so long that it needs more than a single line of the header";
    // The names need quoting, encoding or both: a comma would otherwise split an address, and a
    // quote would end the quoted name early.
    mail.meta->Froms = {"Li, Wei", "li@example.com"};
    mail.meta->Tos = std::vector<entity::MailAddress>{{"张三, Ltd.", "zhang@example.com"}, {"", "plain@example.com"}};
    mail.meta->Ccs =
        std::vector<entity::MailAddress>{{"O'Neil \"Bob\"", "bob@example.com"}, {"🌊 Café Ünïcode", "wave@example.com"}};
    mail.meta->Bccs = std::vector<entity::MailAddress>{{"", "secret@example.com"}};
    mail.meta->OrigDate = 1751331900'000;
    mail.meta->MessageId = "id@example.com";
    mail.meta->ReferenceIds = std::vector<std::string>{"a@x", "b@x"};
    // With this set, an HTML mail also gets a plain form. HasOnlyTheLevelsThatItNeeds clears it to
    // get the HTML alone.
    mail.meta->SentId = "sent";
    mail.meta->SetAts({"zhang@example.com", "bob@example.com"});
  }

  // Types are 0 for plain text, 1 for HTML and 2 for a calendar. The body is stored as it is, so
  // the caller must pass bytes that are already in the named charset.
  void AddContent(uint8_t type, std::string body, const std::string& charset = "utf-8") {
    auto content = std::make_shared<entity::IMFMailContent>();
    content->ContentType = type;
    content->Charset = charset;
    content->OrigBody = std::make_shared<std::string>(std::move(body));
    mail.contents.push_back(content);
  }

  // Type 1 is a picture that belongs into the text and 2 is a separate file. The data goes to a
  // real file, because the builder reads attachments from LocalPath while it writes.
  void AddFile(int32_t type, const std::string& name, const std::string& content_type, const std::string& data,
               const std::string& id = {}) {
    auto attachment = std::make_shared<entity::IMFMailAttachment>();
    attachment->AttachmentType = type;
    attachment->Name = name;
    attachment->ContentType = content_type;
    attachment->ContentId = id;
    // The number is the count of attachments so far, so a header-like or very long Name never
    // reaches the disk here. After the list is cleared, numbering starts again at 0 and the old
    // file is overwritten.
    attachment->LocalPath = folder / ("file" + std::to_string(mail.attachments.size()));
    test::WriteText(attachment->LocalPath, data);
    mail.attachments.push_back(attachment);
  }

  // The result is checked with EXPECT, so a failed build is reported but the test goes on with the
  // text it got.
  std::string Build(BuildOptions options = {}) {
    std::string text;
    EXPECT_EQ(MessageBuilder(mail, options).Write(&text), kBuilt);
    return text;
  }

  // Builds anew on each call and so reflects the mail as it is at that moment. The parsed
  // attachments land in the same folder as the originals.
  std::shared_ptr<entity::Mail> ReadBack() {
    return MessageParser::Create(std::make_shared<std::string>(Build()), {1, entity::kPop}, folder.path())->ParseNow();
  }

  const test::TemporaryFolder folder;
  entity::Mail mail;
};

TEST_F(Built, IsReadBackByOurselvesAndByPython) {
  std::string gbk, binary = platform::crypto::RandomBytes(100'000);
  ASSERT_TRUE(shared::ConvertUtf8ToCharset("你好，世界。Hello.\r\n", "gbk", &gbk));
  AddContent(0, gbk, "gbk");
  // The body collects what transport tends to damage: a line of over 2000 letters, non-ASCII
  // letters, a blank at a line's end, a line with a single dot, and a line that starts with "From
  // ". The literal is split after \x9F because the following e would otherwise be read as another
  // hex digit.
  AddContent(1, "<p>A long line " + std::string(2000, 'x') +
                    " with Gr\xC3\xBC\xC3\x9F"
                    "e = </p>\r\n.\r\nFrom here \r\n");
  AddContent(2, "BEGIN:VCALENDAR\r\nMETHOD:REPLY\r\nEND:VCALENDAR\r\n");
  AddFile(1, "图.png", "image/png", binary, "picture@x");
  AddFile(2, "一个名字很长的文件，长到一行放不下，所以要分成几段来写.pdf", "application/pdf", "");
  // The type carries a line break and a further field; what is written must still be one type on
  // which both readers agree.
  AddFile(2, "a \"b\".txt", "text/plain; charset=evil\r\nX: y", "text\n");
  AddFile(2, "mail.eml", "message/rfc822", "Subject: inner\r\n\r\nbody");
  AddFile(2, "mail8.eml", "message/rfc822", "Subject: inner\r\n\r\n\xC3\xBC");

  const auto back = ReadBack();
  EXPECT_EQ(back->meta->Subject, mail.meta->Subject);
  EXPECT_EQ(back->meta->Froms.name, "Li, Wei");
  ASSERT_EQ(back->meta->Tos.items().size(), 2u);
  EXPECT_EQ(back->meta->Tos.items()[0].name, "张三, Ltd.");
  EXPECT_EQ(back->meta->Ccs.items()[0].name, "O'Neil \"Bob\"");
  EXPECT_EQ(back->meta->OrigDate, mail.meta->OrigDate);
  EXPECT_EQ(back->meta->ReferenceIds.items(), mail.meta->ReferenceIds.items());
  EXPECT_EQ(back->meta->SentId, "sent");
  std::vector<std::string> mentioned;
  EXPECT_TRUE(back->meta->GetAts(&mentioned));
  EXPECT_THAT(mentioned, testing::ElementsAre("zhang@example.com", "bob@example.com"));
  ASSERT_EQ(back->contents.size(), 3u);
  // OrigBody is compared as bytes in its own charset, so the GBK text must come back as GBK and
  // not as UTF-8.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(*back->contents[i]->OrigBody, *mail.contents[i]->OrigBody);
  EXPECT_EQ(back->contents[2]->calendar_kind, 2);

  test::WriteText(folder / "built.eml", Build());
  const shared::Json python = ReadWithPython(folder / "built.eml");
  EXPECT_EQ(python.Find("subject")->text(), mail.meta->Subject);
  EXPECT_EQ(python.Find("from")->items()[0].text(), "Li, Wei|li@example.com");
  EXPECT_EQ(python.Find("to")->items()[0].text(), "张三, Ltd.|zhang@example.com");
  EXPECT_EQ(python.Find("cc")->items()[0].text(), "O'Neil \"Bob\"|bob@example.com");
  EXPECT_EQ(python.Find("cc")->items()[1].text(), "🌊 Café Ünïcode|wave@example.com");
  // Python gives seconds while OrigDate holds milliseconds, so the last three zeros are missing
  // here.
  EXPECT_EQ(python.Find("date")->text(), "1751331900");
  // Python's parser collects what it finds irregular in a mail as defects; the whole answer is
  // printed if there are some.
  EXPECT_TRUE(python.Find("defects")->items().empty()) << shared::JsonWrite(python);
  const auto& parts = python.Find("parts")->items();
  // Three contents and five files. The contents come first, so the attachment with index i is part
  // i + 3 below.
  ASSERT_EQ(parts.size(), 8u);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(parts[i].Find("content")->text(), platform::crypto::ToHex(*mail.contents[i]->OrigBody));
  }
  EXPECT_EQ(parts[2].Find("method")->text(), "REPLY");
  ASSERT_EQ(back->attachments.size(), mail.attachments.size());
  for (size_t i = 0; i < back->attachments.size(); ++i) {
    const entity::MailAttachment &written = *mail.attachments[i], &read = *back->attachments[i];
    const std::string data = test::ReadText(written.LocalPath);
    EXPECT_EQ(read.Name, written.Name);
    EXPECT_EQ(read.AttachmentType, written.AttachmentType);
    EXPECT_EQ(read.ContentId, written.ContentId);
    EXPECT_EQ(test::ReadText(read.download_path), data);
    EXPECT_EQ(read.ContentType, parts[i + 3].Find("type")->text());
    EXPECT_EQ(parts[i + 3].Find("name")->text(), written.Name);
    // Python's parser turns such a part into a message of its own, so its bytes can't be compared
    // directly. The file mail8.eml is still compared, as it travels under another type.
    if (read.ContentType != "message/rfc822") {
      EXPECT_EQ(parts[i + 3].Find("content")->text(), platform::crypto::ToHex(data));
    }
  }
  EXPECT_EQ(back->attachments[3]->ContentType, "message/rfc822");
  EXPECT_EQ(back->attachments[4]->ContentType, "application/octet-stream");  // it is no plain ASCII
}

TEST_F(Built, SaysWhichTextFilesAreUtf8) {
  // The charset is named only for a text type whose data is valid UTF-8 and more than ASCII. The
  // bytes \xFC\xDF are Latin-1 and not valid UTF-8, and JSON isn't a text type. In the last row
  // replace(0, 6, ...) swaps six line breaks for two characters of three bytes each, so non-ASCII
  // letters stand at both ends of over 300'000 bytes.
  const std::tuple<const char*, std::string, bool> cases[] = {
      {"text/plain", "你好", true},
      {"text/csv", "a,b\nü", true},
      {"text/plain", "ASCII", false},
      {"text/plain", "Gr\xFC\xDF\x65\n", false},
      {"application/json", "你好", false},
      {"text/plain", "a" + std::string(300'000, '\n').replace(0, 6, "你好") + "你好", true},
  };
  for (const auto& [type, data, is_utf8] : cases) {
    mail.attachments.clear();
    AddFile(2, "a.txt", type, data);
    const std::string field = std::string("Content-Type: ") + type + (is_utf8 ? "; charset=utf-8" : "");
    // The name must follow the type directly, so an unwanted charset between them makes the rows
    // with false fail.
    EXPECT_THAT(Build(), HasSubstr(field + ";\r\n name=\"a.txt\"")) << data.substr(0, 10);
  }
}

TEST_F(Built, HasOnlyTheLevelsThatItNeeds) {
  AddContent(1, "<b>Hi</b>");
  EXPECT_THAT(Build(), HasSubstr("multipart/alternative"));  // a mail of our own always has a plain form
  mail.meta->SentId.clear();
  // An HTML body without a plain form needs no container, so its type stands in the header of the
  // mail itself.
  EXPECT_THAT(Build(), Not(HasSubstr("multipart")));
  EXPECT_THAT(Build(), HasSubstr("MIME-Version: 1.0\r\nContent-Type: text/html; charset=utf-8\r\n"));
  // A plain text given by the caller brings the second form back, although SentId is still empty.
  mail.plain_text = std::make_shared<std::string>("Hi");
  EXPECT_THAT(Build(), HasSubstr("multipart/alternative"));
  AddFile(2, "a", "a/b", "A");
  const auto back = ReadBack();
  ASSERT_EQ(back->contents.size(), 2u);
  EXPECT_EQ(*back->contents[0]->OrigBody, "Hi");
  EXPECT_EQ(back->attachments.size(), 1u);
  // Without contents the plain text that is still set goes unused, and the single file becomes the
  // whole body.
  mail.contents.clear();
  EXPECT_THAT(Build(), Not(HasSubstr("multipart")));
  EXPECT_EQ(ReadBack()->attachments.size(), 1u);
}

TEST_F(Built, HasThePlainWordsOfAnHtmlThatEndedTheClient) {
  AddContent(entity::kHtmlBody, "<a href='https://harbour.example/'>Boats</a>");
  EXPECT_THAT(Build(), HasSubstr("Boats <https://harbour.example/>"));
  // Marks these contents, by their reading number, as the ones being read when the last run ended.
  // The builder then keeps the words but leaves out the address of the link.
  test::BeginAfterCrash(folder / "reading", entity::GetReadingNumber(mail.contents));
  EXPECT_THAT(Build(), AllOf(HasSubstr("\r\n\r\nBoats\r\n"), Not(HasSubstr("Boats <https"))));
}

TEST_F(Built, NamesOnlyWhomItShould) {
  AddContent(0, "text");
  // Both addresses are folded in the middle, so an attendee can be recognised only after the lines
  // have been joined.
  AddContent(2,
             "BEGIN:VCALENDAR\r\nATTENDEE;CN=Zhang:mailto:zh\r\n ang@example.com\r\n"
             "ATTENDEE;ROLE=REQ-PARTICIPANT:mailto:Bob@exam\r\n ple.com\r\nEND:VCALENDAR\r\n");
  EXPECT_THAT(Build(), HasSubstr("Bcc: secret@example.com\r\n"));
  EXPECT_THAT(Build({.without_bcc = true}), Not(HasSubstr("secret")));
  const std::string single = Build({.only_to = "bob@example.com"});
  // Bob stands in Cc but becomes the only To. As Subject follows at once, there is no Cc or Bcc
  // between them.
  EXPECT_THAT(single, HasSubstr("To: \"O'Neil \\\"Bob\\\"\" <bob@example.com>\r\nSubject"));
  EXPECT_THAT(single, AllOf(Not(HasSubstr("zhang")), Not(HasSubstr("Zhang"))));
  EXPECT_THAT(single, HasSubstr("VCALENDAR\r\nATTENDEE;ROLE=REQ-PARTICIPANT:mailto:Bob@exam\r\n ple.com\r\nEND:"));
}

TEST_F(Built, AHeaderFieldCannotBeSmuggledIn) {
  // The value closes its line, adds a field and ends the header. It goes into each place that
  // takes free text: charset, type, file name, content id, subject, ids and addresses.
  const std::string evil = "x\r\nX-Evil: 1\r\n\r\n<script>";
  AddContent(0, "text", evil);
  AddFile(2, evil, evil, "A", evil);
  mail.meta->Subject = mail.meta->MessageId = mail.meta->SentId = evil;
  mail.meta->Froms = {evil, evil};
  mail.meta->Tos = std::vector<entity::MailAddress>{{"", evil}};
  mail.meta->ReferenceIds = std::vector<std::string>{evil};
  // The words may appear inside a value; only a line break in front of them would make a field.
  EXPECT_THAT(Build(), Not(HasSubstr("\nX-Evil")));
}

TEST_F(Built, NothingIsLeftOfAFailure) {
  // The old value shows that a failed build empties the string instead of leaving it or half a
  // mail behind.
  std::string text = "before";
  AddContent(0, "text");
  mail.contents[0]->OrigBody = nullptr;
  EXPECT_EQ(MessageBuilder(mail).Write(&text), kBuildFailed);  // never an empty mail instead of the real one
  EXPECT_EQ(text, "");
  mail.contents[0]->OrigBody = std::make_shared<std::string>("text");
  AddContent(1, "<b>text</b>");
  // Takes the body out and leaves null in its place, so that it can be put back after the failure.
  const auto html = std::exchange(mail.contents[1]->OrigBody, nullptr);
  EXPECT_EQ(MessageBuilder(mail).Write(&text), kBuildFailed);
  mail.contents[1]->OrigBody = html;
  AddFile(2, "a", "a/b", "A");
  EXPECT_EQ(MessageBuilder(mail).WriteToFile(folder / "new/a.eml"), kBuilt);
  EXPECT_THAT(test::ReadText(folder / "new/a.eml"), HasSubstr("text"));

  platform::DeletePath(mail.attachments[0]->LocalPath, false);
  EXPECT_EQ(MessageBuilder(mail).Write(&text), kBuildFile);
  // The earlier a.eml must survive this failed write, and the count of one entry below shows that
  // no unfinished file stays beside it.
  EXPECT_EQ(MessageBuilder(mail).WriteToFile(folder / "new/a.eml"), kBuildFile);
  EXPECT_THAT(test::ReadText(folder / "new/a.eml"), HasSubstr("text"));
  EXPECT_EQ(platform::ListFolder(folder / "new").size(), 1u);
  // The attachment is still gone, yet the refusal of the sink decides the result.
  EXPECT_EQ(MessageBuilder(mail).WriteTo([](std::string_view) { return false; }), kBuildFailed);
}

TEST_F(Built, EveryMailGetsAnId) {
  EnsureMessageId(mail.meta.get());
  EXPECT_EQ(mail.meta->MessageId, "id@example.com");
  mail.meta->MessageId.clear();
  EnsureMessageId(mail.meta.get());
  // The new id ends with the domain of the sender's address; an id that is already there was kept
  // above.
  EXPECT_THAT(mail.meta->MessageId, testing::EndsWith("@example.com"));
}

}  // namespace
}  // namespace mime
