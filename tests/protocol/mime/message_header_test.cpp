/*
 * Checks work on the raw header of a message: taking fields out, putting one in front, decoding
 * fields into the mail's data, and removing recipients that others must not see. Edits happen in
 * the string itself and must leave the body alone, even where it looks like a field. For reading,
 * Parse comes first, and then Get, FillMailMeta or MarkForged use the parsed header. One test
 * settles which server's verdict on a forged mail counts.
 */
#include "protocol/mime/message_header.h"

#include <gtest/gtest.h>

#include "entity/forged_mail.h"
#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "protocol/mime/authentication_results.h"
#include "tests/support/last_run.h"
#include "tests/support/test_support.h"

namespace mime {
namespace {

TEST(MessageHeader, FieldsAreTakenOutAndPutInFront) {
  // The message starts with a mailbox line, which isn't a field and must stay first. One Bcc is
  // folded over two lines, another is written in capitals, and the last one belongs to the body.
  std::string message = "From me Tue Jul  1\r\nBcc: a@x,\r\n b@x\r\nSubject: S\r\nBCC: c@x\r\n\r\nBcc: body";
  RemoveHeader(&message, "bcc");
  EXPECT_EQ(message, "From me Tue Jul  1\r\nSubject: S\r\n\r\nBcc: body");
  AddHeader(&message, "X-Id", "1\r\nX-Evil: 2");
  EXPECT_EQ(message, "From me Tue Jul  1\r\nX-Id: 1  X-Evil: 2\r\nSubject: S\r\n\r\nBcc: body");

  MessageHeader header;
  ASSERT_TRUE(header.Parse(message));
  // size() includes the empty line, so it is the offset at which the body begins.
  EXPECT_EQ(message.substr(header.size()), "Bcc: body");
  EXPECT_EQ(header.Get("SUBJECT"), "S");
  EXPECT_EQ(header.Get("Bcc"), "");

  // The text starts with a blank and would become a continuation of the Subject if no empty line
  // were put between them.
  message = " only text";
  AddHeader(&message, "Subject", "S");
  EXPECT_EQ(message, "Subject: S\r\n\r\n only text");
}

TEST(MessageHeader, OneThatEndedTheClientIsNotDecodedAgain) {
  const test::TemporaryFolder folder;
  const std::string text = "Subject: =?utf-8?q?Boats?=\r\nFrom: Bert <bert@example.com>\r\nMessage-ID: <1@x>\r\n\r\n";
  // The reading number is taken from the header text. The encoded word then stays as it is, while
  // address and id are still split into their parts.
  test::BeginAfterCrash(folder / "reading", entity::GetReadingNumber(text));
  MessageHeader header;
  ASSERT_TRUE(header.Parse(text));
  entity::MailMeta meta;
  header.FillMailMeta(&meta);
  EXPECT_EQ(meta.Subject + " " + meta.Froms.Format() + " " + meta.MessageId,
            "=?utf-8?q?Boats?= Bert <bert@example.com> 1@x");
}

// The mail's last server has written the first one; what stands below may have come with the mail.
TEST(MessageHeader, OnlyTheUsersServerSaysThatAMailIsForged) {
  // The verdict is folded, written in capitals and has blanks around the equals sign, and must
  // still be found.
  const std::string fail =
      "Authentication-Results: mx.example.org 1;\r\n\tspf=pass; DMARC = fail (p=none) header.from=a\r\n";
  const std::string pass = "Authentication-Results: mx.example.org; dmarc=pass\r\n";
  const std::string other = "Authentication-Results: list.example; dmarc=fail\r\n";
  const std::string dkim = "Authentication-Results: mx.example.org; dkim=none\r\n";
  const std::string exchange =
      "Authentication-Results: spf=pass (sender IP is ::1) smtp.mailfrom=a;dmarc=none;compauth=fail reason=001\r\n";
  const std::string each_check =  // has a name of its own
      "Authentication-Results: bimi.example.org; bimi=none\r\nAuthentication-Results: dmarc.example.org; "
      "dmarc=fail\r\n";
  // Here compauth=pass outweighs dmarc=fail; in the field without a server name above,
  // compauth=fail is enough although dmarc is none.
  const std::string known_list = "Authentication-Results: spf=fail;dmarc=fail action=none;compauth=pass reason=130\r\n";
  // The topmost server that gives a verdict decides, so pass + other isn't forged and fail + pass
  // is. A field without a verdict, like dkim, lets the next one of its server speak. Words in a
  // comment or in quotes, as in the last row, don't count.
  const std::pair<std::string, bool> cases[] = {
      {fail, true},
      {each_check + pass, true},
      {known_list + other, false},
      {pass, false},
      {other, true},
      {pass + other, false},
      {dkim + fail, true},
      {fail + pass, true},
      {exchange, true},
      {exchange + pass, true},
      {pass + exchange, false},
      {"", false},
      {"Authentication-Results: mx (dmarc=fail); dmarc=pass reason=\"not; dmarc=fail\"\r\n", false}};
  for (const auto& [fields, forged] : cases) {
    const std::string message = fields + "From: boss@corp.example\r\n\r\n";
    MessageHeader header;
    header.Parse(message);
    entity::Mail mail;
    mail.contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    mail.contents[0]->ContentType = entity::kCalendarBody;
    MarkForged(header, &mail);
    EXPECT_EQ(entity::IsForged(mail), forged) << fields;
  }
}

TEST(MessageHeader, OthersSeeNoHiddenRecipients) {
  // Bcc and Resent-Bcc go with their folded lines. The ShowOneRcpt field is removed too, and takes
  // To and Cc with it if there are several recipients; a single To stays.
  const struct {
    std::string message, others;
  } cases[] = {
      {"To: a@x\r\nBcc: b@x,\r\n c@x\r\nResent-Bcc: d@x\r\n\r\nBcc: text", "To: a@x\r\n\r\nBcc: text"},
      {"To: a@x, b@x\r\nCc: c@x\r\nSubject: S\r\nX-Quorvane-ShowOneRcpt: 1\r\n\r\n", "Subject: S\r\n\r\n"},
      {"To: a@x\r\nX-Quorvane-ShowOneRcpt: 1\r\n\r\n", "To: a@x\r\n\r\n"},
  };
  for (const auto& [message, others] : cases) {
    std::string text = message;
    EXPECT_TRUE(RemoveHiddenRecipients(&text));
    EXPECT_EQ(text, others);
    // The result says whether something was removed, so a second call on the same text must return
    // false.
    EXPECT_FALSE(RemoveHiddenRecipients(&text));
  }
}

}  // namespace
}  // namespace mime
