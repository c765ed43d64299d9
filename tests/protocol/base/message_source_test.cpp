/*
 * Checks that MessageSource delivers a text or a file with CRLF line ends, whatever line ends are
 * stored and however small the buffer is.
 */
#include "protocol/base/message_source.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/support/test_support.h"

namespace mail {
namespace {

// Read returns the number of bytes, 0 at the end and a negative number on failure, and a failure
// discards what was read before.
std::string ReadAll(MessageSource& source, size_t capacity) {
  std::string all(capacity, '\0'), text;
  for (ptrdiff_t count; (count = source.Read(all.data(), capacity)) != 0;) {
    if (count < 0) return "failed";
    text.append(all, 0, count);
  }
  return text;
}

TEST(MessageSource, EveryLineEndsInTheWayOfTheNet) {
  const struct {
    const char *stored, *sent;
  } cases[] = {{"a\r\nb\r\n", "a\r\nb\r\n"},
               {"a\nb\n\nc", "a\r\nb\r\n\r\nc"},
               {"a\rb\r\r\n\r", "a\r\nb\r\n\r\n\r\n"},
               {"\n", "\r\n"},
               {"", ""}};
  const test::TemporaryFolder folder;
  for (const auto& each : cases) {
    test::WriteText(folder / "mail", each.stored);
    // With 2 bytes, "a\nb" leaves one free place after the a for a line end of two.
    for (const size_t capacity : {2, 3, 1000}) {
      const auto text = MessageSource::FromText(std::make_shared<std::string>(each.stored));
      const auto file = MessageSource::FromFile(folder / "mail");
      ASSERT_TRUE(file);
      for (MessageSource* source : {text.get(), file.get()}) {
        // The size counts what is sent: "a\nb\n\nc" has 6 bytes stored but 9 sent.
        EXPECT_EQ(source->size(), strlen(each.sent)) << each.stored;
        EXPECT_EQ(ReadAll(*source, capacity), each.sent);
        source->Rewind();
        EXPECT_EQ(ReadAll(*source, capacity), each.sent);
      }
    }
  }
}

TEST(MessageSource, AFileThatShrinksFails) {
  const test::TemporaryFolder folder;
  for (const char* line : {"line\r\n", "line\n"}) {
    std::string text;
    for (int i = 0; i < 1000; ++i) text += line;
    test::WriteText(folder / "mail", text);
    const auto source = MessageSource::FromFile(folder / "mail");
    // Cut only after opening, so the source has already seen 5000 or 6000 bytes. The early end
    // must not look like a complete mail.
    std::filesystem::resize_file(folder / "mail", 100);
    EXPECT_EQ(ReadAll(*source, 64), "failed");
  }
  EXPECT_FALSE(MessageSource::FromFile(folder / "missing"));
}

}  // namespace
}  // namespace mail
