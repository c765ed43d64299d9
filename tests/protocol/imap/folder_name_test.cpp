/*
 * Checks that folder names survive the way into the modified UTF-7 of IMAP and back, and that
 * malformed ones are refused.
 */
#include "protocol/imap/folder_name.h"

#include <gtest/gtest.h>

namespace mail {
namespace {

TEST(FolderName, GoesBothWays) {
  const struct {
    const char *name, *encoded;
  } cases[] = {
      {"Work", "Work"},
      {"R&D", "R&-D"},
      {"台北", "&U,BTFw-"},
      {"~peter/mail/台北/日本語", "~peter/mail/&U,BTFw-/&ZeVnLIqe-"},
      {"a😀b", "a&2D3eAA-b"},
      {"é&é", "&AOk-&-&AOk-"},
      {"", ""},
  };
  for (const auto& each : cases) {
    // Old content shows that the result replaces the text, also when the name is empty.
    std::string text = "old";
    EXPECT_TRUE(EncodeIMAPFolderName(each.name, &text));
    EXPECT_EQ(text, each.encoded);
    EXPECT_TRUE(DecodeIMAPFolderName(each.encoded, &text));
    EXPECT_EQ(text, each.name);
  }
}

TEST(FolderName, WhatIsNotEncodedStaysAsItIs) {
  std::string text;
  // In order: raw characters beyond ASCII, a bare "&", no closing "-", a character outside the
  // alphabet, each half of a surrogate pair alone, and too few bits for one character. The output
  // is the input even on failure.
  for (const char* name : {"台北", "a&b", "&U,BTFw", "&U!BTFw-", "&2D0-", "&3gA-", "&U-"}) {
    EXPECT_FALSE(DecodeIMAPFolderName(name, &text)) << name;
    EXPECT_EQ(text, name);
  }
  EXPECT_FALSE(EncodeIMAPFolderName("\xFF", &text));
}

}  // namespace
}  // namespace mail
