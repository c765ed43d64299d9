/*
 * Checks that LeaveOutNumbers keeps three megabytes of prose at full size, cuts logs, tables and
 * encoded data to between 200,000 and 500,000 bytes of valid UTF-8, and still keeps prose that
 * follows a log.
 */
#include "storage/search/long_text.h"

#include <gtest/gtest.h>

#include "shared/utf8.h"

namespace storage {
namespace {

// Appends whole pieces, so no character is split and the text may exceed size by less than one
// piece. An empty piece would never end the loop.
std::string Repeat(std::string_view piece, size_t size) {
  std::string text;
  while (text.size() < size) text += piece;
  return text;
}

TEST(LongTextTest, BooksAreFoundToTheirEndAndLogsByTheirBeginning) {
  constexpr size_t kLong = 3'000'000;
  const std::pair<const char*, bool> cases[] = {
      {"Im Jahre 1842 verließ sie die kleine Straße, in der sie seit ihrer Kindheit gewohnt hatte. ", true},
      {"二〇〇八年，也就是2008年的8月，他们一家人又回到了原来的那座小城。", true},
      {"On page 12 we learned how boats are built, and by whom; nobody had told us before.\n", true},
      {"2026-12-29 22:35:06,123 [20417] INFO worker: request 6f1c09d2 opened by 10.0.0.17\n", false},
      {"Dec 29 22:35:06 host sshd[1234]: Failed password for root from 10.1.2.3 port 22\n", false},
      {"1;17.5;2026-01-01;88210;0.25\n", false},
      {"SGVsbG8gd29ybGQ3NDU2Nzg5MDEyMzQ1Njc4OTA=", false},
  };
  for (const auto& [piece, is_language] : cases) {
    const std::string text = Repeat(piece, kLong), kept = LeaveOutNumbers(text);
    // Equal sizes stand for a text from which nothing was left out.
    EXPECT_EQ(kept.size() == text.size(), is_language) << piece;
    EXPECT_GE(kept.size(), 200'000u) << piece;
    EXPECT_TRUE(is_language || kept.size() < 500'000) << piece;
    EXPECT_TRUE(shared::IsUtf8(kept)) << piece;
  }
  // What somebody writes below a log is found.
  const std::string letter = Repeat(cases[3].first, kLong) + Repeat(cases[2].first, 200'000);
  // The letter begins after three megabytes of log, so a cut that kept just the beginning would
  // lose it.
  EXPECT_TRUE(LeaveOutNumbers(letter).ends_with("nobody had told us before.\n"));
}

}  // namespace
}  // namespace storage
