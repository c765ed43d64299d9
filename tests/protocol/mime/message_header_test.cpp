#include "protocol/mime/message_header.h"

#include <gtest/gtest.h>

namespace mime {
namespace {

TEST(MessageHeader, FieldsAreTakenOutAndPutInFront) {
  std::string message = "From me Tue Jul  1\r\nBcc: a@x,\r\n b@x\r\nSubject: S\r\nBCC: c@x\r\n\r\nBcc: body";
  RemoveHeader(&message, "bcc");
  EXPECT_EQ(message, "From me Tue Jul  1\r\nSubject: S\r\n\r\nBcc: body");
  AddHeader(&message, "X-Id", "1\r\nX-Evil: 2");
  EXPECT_EQ(message, "From me Tue Jul  1\r\nX-Id: 1  X-Evil: 2\r\nSubject: S\r\n\r\nBcc: body");

  MessageHeader header;
  ASSERT_TRUE(header.Parse(message));
  EXPECT_EQ(message.substr(header.size()), "Bcc: body");
  EXPECT_EQ(header.Get("SUBJECT"), "S");
  EXPECT_EQ(header.Get("Bcc"), "");

  message = " only text";
  AddHeader(&message, "Subject", "S");
  EXPECT_EQ(message, "Subject: S\r\n\r\n only text");
}

TEST(MessageHeader, OthersSeeNoHiddenRecipients) {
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
    EXPECT_FALSE(RemoveHiddenRecipients(&text));
  }
}

}  // namespace
}  // namespace mime
