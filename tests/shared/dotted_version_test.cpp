/*
 * Checks that dotted versions compare part by part as numbers, with missing parts counting as
 * zero, and that malformed text yields no value.
 */
#include "shared/dotted_version.h"

#include <gtest/gtest.h>

namespace shared {
namespace {

TEST(DottedVersionTest, OrdersByNumbersAndRefusesTheRest) {
  const auto version = [](const char* text) { return DottedVersion::Parse(text).value(); };
  EXPECT_LT(version("1.9"), version("1.10"));
  EXPECT_LT(version("1.0.0.1"), version("1.0.0.2"));
  EXPECT_EQ(version("1.2"), version("01.2.0.0"));
  EXPECT_GT(version("1.2.0.1"), version("1.2"));
  // Leading zeros go, but the trailing part stays.
  EXPECT_EQ(version("010.2.0").ToString(), "10.2.0");
  // 4294967296 is 2^32, one more than 32 bits hold.
  for (const char* text : {"", ".", "1.", ".1", "1..2", "1.2a", " 1", "-1", "+1", "1.4294967296"}) {
    EXPECT_FALSE(DottedVersion::Parse(text)) << text;
  }
}

}  // namespace
}  // namespace shared
