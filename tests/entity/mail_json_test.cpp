/*
 * Checks the JSON that pages receive for mails, attachments and calendar events. The tests fill
 * entity objects by hand, run a conversion and compare single keys or the complete text; the
 * latter also fixes the order of keys and which numbers are written as strings. File names and the
 * readiness of bodies are tested beside it, as both decide what a page can show.
 */
#include "entity/mail_json.h"

#include <gtest/gtest.h>

#include "entity/calendar_json.h"
#include "platform/base/time.h"
#include "shared/scheme_url.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

entity::MailAttachmentPtr MakeAttachment(std::string name, std::string type) {
  auto attachment = entity::CreateMailAttachmentForAccountType(entity::kImap);
  attachment->Name = std::move(name);
  attachment->ContentType = std::move(type);
  return attachment;
}

TEST(MailJsonTest, MailsAsPagesReadThem) {
  entity::Mail mail;
  mail.meta = std::make_shared<entity::MailMeta>();
  mail.meta->account_id = 7;
  // This is 2^53 + 1, which a double cannot hold: read as a JavaScript number it would become
  // 9007199254740992. The id is therefore expected as a string.
  mail.meta->LocalId = 9007199254740993;
  mail.meta->account_kind = entity::kImap;
  mail.meta->ReceivedDate = platform::FromLocal({.year = 2024, .month = 5, .day = 1, .hour = 9, .minute = 30});
  mail.meta->Subject = "</script>";
  mail.meta->Froms = {"Li", "li@example.com"};
  mail.meta->ViduduzeTag = "[\"a\"]";
  const Json json = MailToJson(mail, true);
  EXPECT_EQ(json.Get("date", std::string()), "2024-05-01 09:30:00");
  EXPECT_EQ(json.Get("mailId", std::string()), "9007199254740993");
  EXPECT_EQ(json.Get("content", std::string()), "quorvane://webui/mailtranslatecontent/7/9007199254740993/mail.js");
  // The tag is stored as JSON text and must be embedded as an array. Embedded as a string, it
  // would be written here with outer quotes and backslashes.
  EXPECT_EQ(JsonWrite(*json.Find("viduduzeTag")), "[\"a\"]");
  EXPECT_EQ(json.FindPath("from.mail")->text(), "li@example.com");
  for (const char* key : {"summary", "sender", "to", "attachment", "hasRoravAttachment"}) EXPECT_FALSE(json.Find(key));

  // The keys order mails by date first and by LocalId among equal dates: id 12 sorts below the
  // large id, until one more second (1000 ms) outweighs it.
  entity::MailMeta other = *mail.meta;
  other.LocalId = 12;
  EXPECT_LT(MakeMailSortKey(other), MakeMailSortKey(*mail.meta));
  other.ReceivedDate += 1000;
  EXPECT_GT(MakeMailSortKey(other), MakeMailSortKey(*mail.meta));
}

TEST(MailJsonTest, AttachmentsHaveNamesAndAddresses) {
  test::TemporaryFolder folder;
  test::WriteText(folder / "a", "12345");
  entity::Mail mail;
  mail.meta = std::make_shared<entity::MailMeta>();
  mail.meta->account_id = 7;
  std::string text;
  EXPECT_FALSE(MailAttachmentsToJsonText(mail, &text));
  mail.attachments = {MakeAttachment("../../x\\a b.txt", "text/plain")};
  mail.attachments[0]->LocalId = 5;
  mail.attachments[0]->AttachmentType = 1;
  mail.attachments[0]->Size = mail.attachments[0]->TransferredSize = 5;
  mail.attachments[0]->LocalPath = folder / "a";
  auto huge = std::make_shared<entity::HugeMailAttachment>();
  huge->Name = "b";
  huge->HudgeAttachUrl = "https://h/1";
  huge->HudgeAttachExpiredDate = -1;
  mail.huge_attachments = {huge};
  ASSERT_TRUE(MailAttachmentsToJsonText(mail, &text));
  const auto name_part = [](int64_t id, const std::string& name) {
    return "\"" + qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailPart, 7, id, name) + "\"}";
  };
  // AttachmentType 1 is written as type 2, and the huge attachment gets type 3. The path in
  // "../../x\a b.txt" is cut off both in the name and in the address. The huge attachment has no
  // ContentType of its own and is given application/octet-stream.
  EXPECT_EQ(text,
            R"([{"contentType":"text/plain","id":"5","name":"a b.txt","size":5,"transferred":true,"transferredSize":5,)"
            R"("type":2,"url":)" +
                name_part(5, "a b.txt") +
                R"(,{"contentType":"application/octet-stream",)"
                R"("hugeExpiredDate":"-1","hugeLink":"https://h/1","hugeType":1,"id":"0","name":"b","size":0,)"
                R"("transferred":false,"transferredSize":0,"type":3,"url":)" +
                name_part(0, "b") + "]");

  // Nameless attachments are numbered among themselves, so "n" takes no number, and "x/" counts as
  // nameless because nothing follows the slash. The extension comes from the content type without
  // regard to case; either spelling for JPEG is accepted. A single nameless attachment gets no
  // number.
  const auto names =
      AssignAttachmentFileNames({MakeAttachment("", "image/JPEG"), MakeAttachment("x/", ""),
                                 MakeAttachment("", "application/octet-stream"), MakeAttachment("n", "")});
  ASSERT_EQ(names.size(), 4u);
  EXPECT_TRUE(names[0] == "未命名 1.jpg" || names[0] == "未命名 1.jpeg") << names[0];
  EXPECT_EQ(names[1] + "|" + names[2] + "|" + names[3], "未命名 2|未命名 3.bin|n");
  EXPECT_EQ(AssignAttachmentFileNames({MakeAttachment("", "")})[0], "未命名");
  // A slash is a separator only where the name looks like a path. "Invoice 12/2026.pdf" keeps both
  // halves joined by a dash, whereas a leading slash or a ".." step leaves just the last part.
  // After a Windows path is cut at its last backslash, the slash in "a/b.pdf" is again part of the
  // name.
  const std::pair<const char*, const char*> written[] = {{"Invoice 12/2026.pdf", "Invoice 12-2026.pdf"},
                                                         {"C:\\Users\\me\\a/b.pdf", "a-b.pdf"},
                                                         {"/home/me/scan.pdf", "scan.pdf"},
                                                         {"../../scan.pdf", "scan.pdf"},
                                                         {"a/../scan.pdf", "scan.pdf"}};
  for (const auto& [name, own] : written) EXPECT_EQ(AssignAttachmentFileNames({MakeAttachment(name, "")})[0], own);
}

TEST(MailJsonTest, ContentIsReadyWhenThePageCanShowIt) {
  const auto part = [](uint8_t type, bool body) {
    auto content = entity::CreateMailContentForAccountType(entity::kImap);
    content->ContentType = type;
    // The body is an empty string, yet it counts as fetched; a null pointer is what marks a
    // missing one.
    if (body) content->OrigBody = std::make_shared<std::string>();
    return content;
  };
  EXPECT_FALSE(IsMailContentReady({}));
  EXPECT_FALSE(IsMailContentReady({part(0, false)}));
  // A missing plain body does no harm once the HTML is there, but a second HTML part without its
  // body holds the page back.
  EXPECT_TRUE(IsMailContentReady({part(0, false), part(1, true)}));
  EXPECT_FALSE(IsMailContentReady({part(0, true), part(1, true), part(1, false)}));
}

TEST(CalendarJsonTest, EventsByTheirSpan) {
  // The spans below are judged by local midnight, so the zone must be fixed before the first
  // conversion. tzset makes the C library take up the changed variable.
  setenv("TZ", "Asia/Shanghai", 1);
  tzset();
  const auto at = [](int day, int hour) {
    return platform::FromLocal({.year = 2024, .month = 5, .day = day, .hour = hour}) / 1000;
  };
  const std::tuple<int64_t, int64_t, const char*, int> cases[] = {
      {at(1, 0), at(2, 0), "", 2},  {at(1, 0), at(3, 0), "", 1},
      {at(1, 23), at(2, 1), "", 1}, {at(1, 20), at(2, 0), "", 3},  // midnight is the next day's
      {at(1, 9), at(1, 10), "", 3}, {at(1, 9), at(1, 10), "FREQ=DAILY", 0},
  };
  std::vector<EventInstances> events;
  // Expected kinds: 2 for one whole day, 1 for a span over several days, 3 for hours within a day,
  // and 0 once a repeat rule is set. From 20:00 to midnight is still kind 3, because the end
  // itself is not part of the event.
  for (const auto& [start, end, rule, kind] : cases) {
    auto event = std::make_shared<ical::Event>();
    event->DTStart = start;
    event->DTEnd = end;
    event->RRule = rule;
    EXPECT_EQ(GetEventSpanKind(*event), kind);
    events.push_back({event, {{0, 3600}}});
  }
  const Json json = CalendarInstancesToJson(events, "（无标题）");
  // An instance lists start and end in UTC and then in local time, so second 0 appears as 00:00
  // and as 08:00 in Shanghai. The empty subject is replaced by the title passed in.
  EXPECT_EQ(JsonWrite(*json.Find("single")),
            R"([{"calendarId":0,"dttimestamp":"1970-01-01 00:00:00","eventId":0,"instances":[["1970-01-01 00:00:00",)"
            R"("1970-01-01 01:00:00","1970-01-01T08:00:00","1970-01-01T09:00:00"]],"subject":"（无标题）"}])");
  EXPECT_EQ(json.Find("multi")->items().size(), 2u);
}

}  // namespace
}  // namespace shared
