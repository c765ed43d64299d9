/*
 * Parses color text into a number and prints it back: alpha comes last in the text but sits in the
 * number's top byte, and is FF if absent.
 */
#include "shared/color_text.h"

#include <gtest/gtest.h>

namespace shared {
namespace {

TEST(ColorTextTest, BothWays) {
  uint32_t color = 0;
  ASSERT_TRUE(ParseColor("#336699", &color));
  EXPECT_EQ(color, 0xFF336699);
  ASSERT_TRUE(ParseColor(" \t#33669980 ", &color));
  EXPECT_EQ(color, 0x80336699);
  EXPECT_EQ(FormatColor(0xFF0A0B0C), "#0A0B0CFF");
  for (const char* text : {"", " # ", "#12345G", "#112233445566"}) EXPECT_FALSE(ParseColor(text, &color)) << text;
  // A refused text leaves the caller's color as the last success set it.
  EXPECT_EQ(color, 0x80336699);
}

}  // namespace
}  // namespace shared
