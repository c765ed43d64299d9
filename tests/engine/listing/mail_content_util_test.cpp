#include "engine/listing/mail_content_util.h"

#include <gtest/gtest.h>

namespace qx {
namespace {

TEST(MailContentUtilTest, AMailWithoutBodyGetsAnEmptyOne) {
  const auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_kind = entity::kImap;
  mail->meta->LocalId = 7;
  MakeEmptyContent(mail);
  MakeEmptyContent(nullptr);
  ASSERT_EQ(mail->contents.size(), 1u);
  EXPECT_TRUE(mail->contents[0]->OrigBody && mail->contents[0]->OrigBody->empty());
  EXPECT_EQ(mail->contents[0]->MailId, 7);
  EXPECT_TRUE(mail->meta->Summary && mail->plain_text);
}

TEST(MailContentUtilTest, AHeaderTellsTheConversation) {
  entity::MailMeta meta;
  meta.Subject = "stays";
  meta.ReplyTos = std::vector<entity::MailAddress>{{"", "old@example.org"}};
  meta.SetAts({"anna@example.org"});
  AnalyzeMimeHeaders(&meta, "Subject: other\r\nIn-Reply-To: <1@x>\r\nReferences: <0@x> <1@x>\r\n\r\n");
  EXPECT_EQ(meta.Subject, "stays");
  EXPECT_TRUE(meta.ReplyTos.empty());
  EXPECT_EQ(meta.InReplyTos.items(), std::vector<std::string>{"1@x"});
  EXPECT_EQ(meta.ReferenceIds.items(), (std::vector<std::string>{"0@x", "1@x"}));
  EXPECT_TRUE(meta.GetAts(nullptr));
}

}  // namespace
}  // namespace qx
