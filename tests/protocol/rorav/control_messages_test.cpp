#include "protocol/rorav/control_messages.h"

#include <gmock/gmock.h>

namespace rorav {
namespace {

TEST(ControlMessages, MentionedAddressesTravelSealed) {
  std::vector<std::string> mentioned;
  for (int i = 0; i < 20; ++i) mentioned.push_back("somebody" + std::to_string(i) + "@example.com");
  mentioned[7] = "research&development+100%25@example.com";
  std::string value;
  ASSERT_TRUE(EncodeControlMessages(mentioned, "a@example.com", "Tue, 1 Jul 2025 09:05:00 +0800", &value));
  EXPECT_THAT(value, testing::StartsWith("=?B?"));
  EXPECT_EQ(value.find("somebody"), value.npos);
  for (size_t begin = 0, end; begin < value.size(); begin = end + 2) {
    end = std::min(value.find("\r\n", begin), value.size());
    EXPECT_LE(end - begin, 76u);
  }

  std::vector<std::string> read = {"before"};
  EXPECT_TRUE(DecodeControlMessages(value, &read));
  EXPECT_EQ(read, mentioned);
  value[2] = 'b';
  EXPECT_TRUE(DecodeControlMessages(value, &read));
  for (const std::string& broken :
       {value.substr(0, 60), "=?Q?" + value.substr(4), std::string("=?B?"), std::string()}) {
    EXPECT_FALSE(DecodeControlMessages(broken, &read));
    EXPECT_TRUE(read.empty());
  }
}

}  // namespace
}  // namespace rorav
