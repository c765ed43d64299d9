/*
 * Checks the rules that mail objects keep when they are copied, compressed and asked for their
 * text. A Mail reaches its meta, contents and attachments through pointers, so the copy tests
 * change one side and then look at the other. Bodies pass through CompressBody and UncompressBody,
 * and CompressType tells which form OrigBody is in. The last test covers how a mailbox finds its
 * place in the folder tree.
 */
#include "entity/mail.h"

#include <gtest/gtest.h>

#include "entity/mailbox.h"

namespace entity {
namespace {

TEST(MailMetaTest, ExtraInformationOfACopyIsItsOwn) {
  MailMeta mail;
  EXPECT_FALSE(mail.IsAtMe());
  EXPECT_EQ(mail.GetMerchId(), "");
  // With no addresses stored there is nothing to match, and the call must not create an ExtraInfos
  // object just to record that.
  mail.UpdateAtMe("li@example.com");
  EXPECT_EQ(mail.ExtraInfos, nullptr);

  mail.SetAts({"Li@Example.com", "bo@example.com"});
  MailMeta copy = mail;
  copy.UpdateAtMe("li@example.com");
  EXPECT_TRUE(copy.IsAtMe());
  EXPECT_FALSE(mail.IsAtMe());
  copy.ClearAts();
  EXPECT_FALSE(copy.IsAtMe());
  EXPECT_FALSE(copy.GetAts(nullptr));
  std::vector<std::string> ats;
  EXPECT_TRUE(mail.GetAts(&ats));
  EXPECT_EQ(ats.size(), 2u);
}

TEST(MailMetaTest, ExtraInformationWritesOnlyWhatIsSet) {
  MailExtraInfo info;
  // With nothing set the text is empty, not "{}".
  EXPECT_EQ(shared::JsonWrite(info), "");
  info.at_me = true;
  info.merchid = "7";
  info.ats = {"a@b"};
  const std::string text = shared::JsonWrite(info);
  EXPECT_EQ(text, R"({"atMe":true,"ats":["a@b"],"merchid":"7"})");
  MailExtraInfo again;
  ASSERT_TRUE(again.FromJson(shared::JsonRead(text)));
  EXPECT_EQ(again.ToJson(), info.ToJson());
  EXPECT_FALSE(again.FromJson(shared::JsonRead("[]")));
}

TEST(MailMetaTest, ReadReceiptsAreNotOwedToFakes) {
  MailMeta mail;
  EXPECT_FALSE(mail.WantsReadReceipt());
  mail.DispositionNotifycationTos = std::vector<MailAddress>{{"", "li@example.com"}};
  EXPECT_TRUE(mail.WantsReadReceipt());
  // The marker counts as an element of an array, as in the second tag; as the key of an object it
  // changes nothing.
  mail.ViduduzeTag = R"({"%st_sys_fake%": 1})";
  EXPECT_TRUE(mail.WantsReadReceipt());
  mail.ViduduzeTag = R"(["x", "%st_sys_fake%"])";
  EXPECT_FALSE(mail.WantsReadReceipt());
}

TEST(MailContentTest, BodiesComeBackFromTheirStoredForm) {
  const MailContentPtr content = CreateMailContentForAccountType(entity::kImap);
  const std::string text(100000, 'x');
  content->OrigBody = std::make_shared<std::string>(text);
  const MailContentPtr copy = content->Clone();
  std::string replaced;
  // The argument receives the text that was replaced, so a caller can go on using it without
  // unpacking. The clone must keep the readable text too.
  content->CompressBody(&replaced);
  EXPECT_EQ(content->CompressType, 1);
  EXPECT_LT(content->OrigBody->size(), 1000u);
  EXPECT_EQ(replaced, text);
  EXPECT_EQ(*copy->OrigBody, text);
  content->UncompressBody();
  EXPECT_EQ(*content->OrigBody, text);
  EXPECT_EQ(content->CompressType, 0);

  *content->OrigBody = "short";
  // Five letters are left as they are, and null is allowed for a caller that does not want the old
  // text.
  content->CompressBody(nullptr);
  EXPECT_EQ(*content->OrigBody, "short");
  content->CompressType = 1;  // damaged in the database
  // OrigBody holds plain letters although CompressType claims otherwise. Unpacking fails, and a
  // failure must leave both the body and the type untouched.
  content->UncompressBody();
  EXPECT_EQ(*content->OrigBody, "short");
  EXPECT_EQ(content->CompressType, 1);
}

TEST(MailContentTest, ASmallStreamDoesNotBecomeGigabytes) {
  const MailContentPtr content = CreateMailContentForAccountType(entity::kWebmail);
  // This is 67,108,865 bytes, one more than 64 MiB. Equal bytes pack into very little, so the size
  // of the stored form says nothing about the result; unpacking has to stop at its limit and leave
  // the content compressed.
  content->OrigBody = std::make_shared<std::string>((64 << 20) + 1, '\0');
  content->CompressBody(nullptr);
  ASSERT_EQ(content->CompressType, 1);
  const size_t size = content->OrigBody->size();
  content->UncompressBody();
  EXPECT_EQ(content->CompressType, 1);
  EXPECT_EQ(content->OrigBody->size(), size);
}

TEST(MailTest, CopiesAreDeepAndKeepTheirClass) {
  Mail mail;
  mail.meta = std::make_shared<MailMeta>();
  mail.contents = {CreateMailContentForAccountType(entity::kImap), MakeActiveSyncMailContent()};
  mail.contents[1]->ContentType = 2;
  // Each account kind may have its own attachment class. The typeid comparison below would fail if
  // CopyFrom cut them down to a common base.
  for (const entity::AccountKind kind : {entity::kWebmail, entity::kImap, entity::kPop, entity::kActiveSync})
    mail.attachments.push_back(CreateMailAttachmentForAccountType(kind));
  mail.attachments[0]->AttachmentType = 1;
  mail.huge_attachments.push_back(std::make_shared<HugeMailAttachment>());
  EXPECT_EQ(mail.GetAttachmentsOfType1().size(), 1u);
  EXPECT_EQ(mail.GetAttachmentsOfType2().size(), 3u);
  EXPECT_TRUE(mail.HasCalendarContent(false));
  EXPECT_FALSE(mail.HasCalendarContent(true));

  Mail copy;
  copy.CopyFrom(mail);
  copy.meta->Subject = "changed";
  copy.attachments[1]->Name = "changed";
  EXPECT_EQ(mail.meta->Subject, "");
  EXPECT_EQ(mail.attachments[1]->Name, "");
  EXPECT_TRUE(std::dynamic_pointer_cast<ActiveSyncMailContent>(copy.GetCalendarContent()));
  EXPECT_TRUE(std::dynamic_pointer_cast<HugeMailAttachment>(copy.huge_attachments[0]));
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(typeid(*copy.attachments[i]), typeid(*mail.attachments[i]));

  // What remains is the attachment of type 1 and the huge one. The huge one keeps HasAttachments
  // true; without it the flag falls, as type 1 alone does not count.
  copy.attachments.resize(1);
  copy.UpdateHasAttachments();
  EXPECT_TRUE(copy.meta->HasAttachments);
  copy.huge_attachments.clear();
  copy.UpdateHasAttachments();
  EXPECT_FALSE(copy.meta->HasAttachments);
}

TEST(MailTest, TheBodyAsHtml) {
  Mail mail;
  EXPECT_EQ(mail.GetBodyAsHtml(), "");
  const auto add = [&mail](uint8_t type, const char* charset, const char* body) {
    auto content = std::make_shared<IMFMailContent>();
    content->ContentType = type;
    content->Charset = charset;
    if (body) content->OrigBody = std::make_shared<std::string>(body);
    mail.contents.push_back(content);
  };
  // The bodies are added against their rank, so position cannot explain the results: the calendar
  // description serves until there is plain text, and HTML beats both. An HTML part whose body is
  // still null is skipped. Plain and calendar text is escaped, and each body is converted from its
  // own Charset.
  add(2, "utf-8", "BEGIN:VCALENDAR\nBEGIN:VEVENT\nDESCRIPTION:a <b>\nEND:VEVENT\nEND:VCALENDAR");
  EXPECT_EQ(mail.GetBodyAsHtml(), "a &lt;b&gt;");
  add(1, "", nullptr);  // not fetched yet
  add(0, "gb2312", "\xC4\xE3\xBA\xC3 <");
  EXPECT_EQ(mail.GetBodyAsHtml(), "你好 &lt;");
  add(1, "iso-8859-1", "<p>\xE9</p>");
  EXPECT_EQ(mail.GetBodyAsHtml(), "<p>é</p>");
}

TEST(MailboxTest, PlaceInTheTree) {
  Mailbox mailbox{
      .account_id = 7, .account_kind = entity::kImap, .Id = "收件箱/a", .Parent = "收件箱", .DisplayName = "a"};
  EXPECT_EQ(mailbox.Delimiter(), "/");
  EXPECT_FALSE(mailbox.IsTopLevel());
  EXPECT_EQ(ToText(mailbox), "<Mailbox account: 7, mailbox:收件箱/a, name:a>");
  // The assignment replaces the whole object, so Remind is back at its default, which leaves
  // reminders on for this inbox. A Parent of "0" means the top level for ActiveSync.
  mailbox = {.account_kind = entity::kActiveSync, .Id = "5", .Parent = "0", .Type = entity::kInbox};
  EXPECT_TRUE(mailbox.IsTopLevel());
  EXPECT_TRUE(mailbox.IsRemindOn());
  mailbox.Remind = 3;
  EXPECT_FALSE(mailbox.IsRemindOn());
}

}  // namespace
}  // namespace entity
