/*
 * Checks that a body structure on record as being read when the client crashed is read again
 * without decoding its names. The same value is read twice, with BeginAfterCrash between, so only
 * that record can explain the difference.
 */
#include "protocol/imap/body_structure.h"

#include "tests/support/last_run.h"
#include "tests/support/test_support.h"

namespace mail {
namespace {

IMAPValue Read(const std::string& text) {
  size_t at = 0;
  // Hands out the text piece by piece from where the last call stopped, and 0 at its end.
  ResponseReader reader([&](char* buffer, size_t size) {
    const size_t count = text.copy(buffer, size, at);
    at += count;
    return static_cast<ptrdiff_t>(count);
  });
  std::vector<IMAPValue> response;
  EXPECT_TRUE(reader.Next(&response));
  return response.back();
}

TEST(BodyStructure, OneThatEndedTheClientIsNotDecodedAgain) {
  const test::TemporaryFolder folder;
  const IMAPValue value = Read(
      "* (\"application\" \"pdf\" (\"name\" \"=?utf-8?q?M=C3=A4rz?=\") NIL NIL \"base64\" 9 NIL "
      "(\"attachment\" (\"filename*\" \"utf-8''M%C3%A4rz.pdf\")))\r\n");
  mime::Part before, after;
  ASSERT_TRUE(ReadBodyStructure(value, &before));
  EXPECT_EQ(before.filename + " " + before.parameters["name"], "März.pdf März");
  // The number is computed from the value itself, so the record concerns this structure.
  test::BeginAfterCrash(folder / "reading", GetReadingNumber(value));
  ASSERT_TRUE(ReadBodyStructure(value, &after));
  // The names stay as they were sent, except that each "?" becomes "-". The part must still be
  // known as an attachment.
  EXPECT_EQ(after.filename + " " + after.parameters["name"], "utf-8''M%C3%A4rz.pdf =-utf-8-q-M=C3=A4rz-=");
  EXPECT_TRUE(after.is_attachment);
}

}  // namespace
}  // namespace mail
