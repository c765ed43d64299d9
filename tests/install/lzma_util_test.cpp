/*
 * Builds small archives, spoils some of them, and checks what LzmaUtil reports and what it leaves
 * on disk. OpenArchive finds the archive and compares it with the list of checksums if one is
 * given; Extract writes the files. Some damage may show only in the second step, so the tests
 * expect a code from each.
 */
#include "install/lzma_util.h"

#include <gtest/gtest.h>

#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "tests/install/faults.h"
#include "tests/install/package.h"

namespace installer {
namespace {

// The size takes eight bytes, lowest first, so 258 becomes 2, 1 and six zeros; the mark comes
// after them.
std::string MakeTail(uint64_t size) {
  std::string tail;
  for (int i = 0; i < 8; ++i) tail += static_cast<char>(size >> (8 * i));
  return tail + std::string(kArchiveMark);
}

// One bad entry must spoil the whole archive: opening works, but Extract refuses before the
// harmless entries are written.
TEST(LzmaUtilTest, NothingOfAHostileArchiveIsWritten) {
  struct Case {
    const char* what;
    std::map<std::string, std::string> entries;
    int result;
  };
  const Case cases[] = {
      {"plain", {{"a/b", "1"}, {"c", "2"}}, 0},
      {"leads out", {{"a/b", "1"}, {"x/../../c", "2"}}, LzmaUtil::kDamaged},
      {"leads to the top", {{"a/b", "1"}, {"/tmp/c", "2"}}, LzmaUtil::kDamaged},
      {"a link", {{"a/b", "1"}, {"c -> /etc", ""}}, LzmaUtil::kDamaged},
  };
  for (const Case& test : cases) {
    const test::TemporaryFolder folder;
    WriteArchive(folder / "x.7z", test.entries);
    std::filesystem::create_directory(folder / "out");
    LzmaUtil util;
    EXPECT_EQ(util.OpenArchive(folder / "x.7z"), 0) << test.what;
    EXPECT_EQ(util.Extract(folder / "out"), test.result) << test.what;
    // Three are the folder a, the file in it and c.
    EXPECT_EQ(platform::ListFolder(folder / "out", true).size(), test.result == 0 ? 3U : 0U) << test.what;
  }
}

TEST(LzmaUtilTest, TakesWhatStandsInTheList) {
  const test::TemporaryFolder folder;
  WriteArchive(folder / "x.7z", {{"größe", "1"}, {"program", "#!"}});
  const std::string data = test::ReadText(folder / "x.7z"), program = std::string(300'000, 'x');
  // The first line fits nothing, so the match has to be found further down.
  const std::string list = "0000\n" + platform::crypto::HashHex(platform::crypto::HashKind::kSha256, data) + "\n";
  // The archive stands behind 300'000 other bytes and is found by its tail; the checksum covers
  // the archive alone.
  test::WriteText(folder / "program", program + data + MakeTail(data.size()));
  test::WriteText(folder / "changed.7z", data + " ");
  // The tail claims one byte more than the archive has.
  test::WriteText(folder / "too long", data + MakeTail(data.size() + 1));
  test::WriteText(folder / "cut.7z", data.substr(0, data.size() / 2));
  const std::tuple<const char*, std::string, int, int> cases[] = {
      {"x.7z", list, 0, 0},
      {"program", list, 0, 0},
      {"changed.7z", list, LzmaUtil::kDamaged, LzmaUtil::kDamaged},
      {"too long", "", LzmaUtil::kDamaged, LzmaUtil::kDamaged},
      {"cut.7z", "", 0, LzmaUtil::kDamaged},
      {"missing", "", LzmaUtil::kMissing, LzmaUtil::kDamaged},
  };
  for (const auto& [name, checksums, opened, extracted] : cases) {
    const test::TemporaryFolder out;
    LzmaUtil util;
    EXPECT_EQ(util.OpenArchive(folder / name, checksums), opened) << name;
    // Called even if opening failed, and must then report damage and write nothing.
    EXPECT_EQ(util.Extract(out.path()), extracted) << name;
    EXPECT_EQ(test::ReadText(out / "größe"), extracted == 0 ? "1" : "") << name;
    const auto info = platform::GetFileInfo(out / "program");
    if (extracted == 0) {
      EXPECT_TRUE(info && info->modified_ms == 1'700'000'000'000 && (info->mode & 0777) == 0755) << name;
    }
  }
}

// One write fails and later ones succeed, so a lost error would leave a file with a hole and a
// good result. Result and contents must tell the same.
TEST(LzmaUtilTest, ADiskThatIsFullForAMomentLeavesNoDamagedFileUnnoticed) {
  const test::TemporaryFolder folder;
  // Random bytes hardly compress, which keeps the files large enough for several counted writes.
  const std::string content = platform::crypto::RandomBytes(1 << 20);
  WriteArchive(folder / "x.7z", {{"a", content}, {"b", content}});
  const auto unpack = [&](Fault fault, int step, const std::string& to) {
    return RunWithFault(fault, step, [&] {
      LzmaUtil util;
      // A failed opening gives -1, which arrives as 255.
      return util.OpenArchive(folder / "x.7z") != 0 ? -1 : util.Extract(to);
    });
  };
  int failed = 0;
  for (int step = 1; step < 5; ++step) {
    const std::string to = folder / std::to_string(step);
    const int result = unpack(Fault::kDiskFullForAMoment, step, to);
    const bool is_whole = test::ReadText(to + "/a") == content && test::ReadText(to + "/b") == content;
    EXPECT_EQ(result, is_whole ? 0 : LzmaUtil::kDiskFull) << step;
    failed += result != 0;
  }
  // At least two of the four steps must have hit a write, or the test would have shown nothing.
  EXPECT_GT(failed, 1);
}

}  // namespace
}  // namespace installer
