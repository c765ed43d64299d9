#include <gtest/gtest.h>
#include <sys/stat.h>

#include "engine/import/index_file.h"
#include "engine/import/mbox_file.h"
#include "engine/import/uidl_file.h"
#include "engine/import/unlisted_messages.h"
#include "platform/files/files.h"
#include "shared/text.h"
#include "tests/engine/import/old_folder.h"

namespace migration {
namespace {

// "0:uid 3 !4": the blocks of the entries, those that are deleted in brackets, damaged ones with a mark.
std::string Scan(const std::string& path) {
  IndexFile file;
  if (!file.Init(path)) return "missing";
  std::string result;
  IndexEntry entry;
  file.ScanBegin();
  while (file.Next(&entry)) {
    const std::string id = std::to_string(entry.id) + (entry.uid.empty() ? "" : ":" + entry.uid);
    result += (result.empty() ? "" : " ") + (entry.damaged ? "!" + id : entry.deleted ? "(" + id + ")" : id);
  }
  return result;
}

TEST(IndexFile, SkipsDamagedPlacesAndGoesOn) {
  const test::TemporaryFolder folder;
  const std::string path = folder / "in.indx";
  const std::string header(128, 'h');
  const auto good = [](int block, const std::string& uid = "") { return test::OldEntry{.uid = uid}.Format(block); };
  std::string long_text = test::OldEntry{}.Format(1);
  std::ranges::fill(long_text.begin() + 0x50, long_text.end(), 'x');  // no text ends
  std::string negative = test::OldEntry{.title = ""}.Format(1);
  test::Put(&negative, 0x50 + 2 + 4 + 2, int32_t{-5});
  std::string large = test::OldEntry{}.Format(1);
  test::Put(&large, 0x26, int32_t{100});  // more than is stored
  const std::pair<std::string, std::string> cases[] = {
      {header, ""},
      {header.substr(1), "missing"},
      {header + good(0, "a") + good(1, "b"), "0:a 1:b"},
      {header + test::OldEntry{.blocks = 3}.Format(0) + good(3), "0 3"},
      {header + test::OldEntry{.deleted = 1}.Format(0) + good(1), "(0) 1"},
      {header + good(0) + test::OldEntry{.uid = "b", .id = 7}.Format(1) + good(2), "0 !1:b 2"},
      {header + good(0) + test::OldEntry{.trailer = 2}.Format(1) + good(2), "0 !1 2"},
      {header + good(0) + long_text + good(2), "0 !1 2"},
      {header + good(0) + negative + good(2), "0 !1 2"},
      {header + good(0) + large + good(2), "0 !1 2"},
      {header + good(0) + std::string(700, '\0'), "0 (1) (2)"},  // never used
      {header + good(0) + std::string(512, '\0') + good(2), "0 !1 2"},
      {header + good(0) + good(1).substr(0, 400), "0 !1"},
      {header + test::OldEntry{.blocks = 100}.Format(0).substr(0, 512) + good(1), "!0 1"},
      // It claims the next ones, too.
      {header + test::OldEntry{.blocks = 3}.Format(0).substr(0, 512) + good(1, "b") + good(2, "c"), "0 1:b 2:c"},
  };
  for (const auto& [data, expected] : cases) {
    test::WriteText(path, data);
    EXPECT_EQ(Scan(path), expected);
  }

  std::string title_alone = test::OldEntry{.received = 77, .title = "Plan"}.Format(0);
  std::ranges::fill(title_alone.begin() + 0x50 + 10, title_alone.end(), 'x');
  test::WriteText(path, header + title_alone);
  IndexFile file;
  IndexEntry entry;
  ASSERT_TRUE(file.Init(path));
  file.ScanBegin();
  ASSERT_TRUE(file.Next(&entry));
  EXPECT_TRUE(entry.damaged);
  EXPECT_EQ(entry.receivedTime, 77);
}

TEST(UidlFile, TakesTheStatesThatMeanHere) {
  const test::TemporaryFolder folder;
  test::WriteText(folder / "UIDL",
                  "a&& 1 &&D1\r\nb&&1&&D2&&second\nc&&1&&D4&&\nd&&1&&D3&&x\na&&1&&D1&&later\n1&&2\n\ne&&1&&D1");
  const auto read = [&](entity::AccountKind kind) {
    std::map<std::string, std::string> uidls;
    UidlFile file(kind, folder.path());
    EXPECT_TRUE(file.Open());
    file.ReadMap(&uidls);
    return uidls;
  };
  using Map = std::map<std::string, std::string>;
  EXPECT_EQ(read(entity::kWebmail), (Map{{"a", ""}, {"b", "second"}, {"c", ""}, {"e", ""}}));
  EXPECT_EQ(read(entity::kPop), (Map{{"a", ""}, {"b", "second"}, {"e", ""}}));
  EXPECT_FALSE(UidlFile(entity::kPop, folder / "none").Open());
}

TEST(MboxFile, FindsAMessageInItsPartOfTheData) {
  const test::TemporaryFolder folder;
  const auto sparse = [&](const char* name, int64_t offset, const std::string& message) {
    platform::File file;
    ASSERT_TRUE(file.Open(folder / name, platform::File::kCreate));
    ASSERT_TRUE(file.WriteAt(offset, message));
  };
  constexpr int64_t kFar = int64_t{5} << 30;
  sparse("In.mbox", kFar, "Subject: far\n\nB");
  sparse("in.mbox_ext1", 7, "Subject: two\n\nB");
  sparse("in.mbox_ext3", 0, "Subject: none\n\nB");
  MboxFile file({7, entity::kPop}, folder.path(), folder / "receive");
  ASSERT_TRUE(file.Open("in.mbox"));
  const auto read = [&](uint64_t number, int64_t offset, int32_t size) {
    const auto message = file.ReadMail({.receivedTime = 5, .mboxOffset = number << 56 | offset, .mboxSize = size});
    return message.mail ? message.mail->meta->Subject + std::to_string(message.mail->meta->ReceivedDate) : "";
  };
  EXPECT_EQ(read(0, kFar, 15), "far5000");
  EXPECT_EQ(read(1, 7, 15), "two5000");
  EXPECT_EQ(read(2, 0, 15), "");
  EXPECT_EQ(read(0, kFar, 16), "");  // cut off
  EXPECT_EQ(read(0, kFar, -1), "");
  EXPECT_EQ(read(0, kFar - 20, 15), "");  // no message
  EXPECT_EQ(read(0, kFar + 4, 11), "");   // its end
}

TEST(MessageFinder, FindsWhatIsWholeAmongWhatIsDamaged) {
  const std::string first = "Received: x\r\nFrom: a@x\r\n", parted = "Content-Type: multipart/mixed; boundary=b\r\n";
  const std::string plain = first + "\r\none\r\n", large = first + "\r\n" + std::string(9 << 20, 'x') + "\r\n";
  const std::string mixed = first + parted + "\r\n--b\r\n\r\n" + plain + "--b--";
  const std::string piece = "of another mail\r\n";
  const test::TemporaryFolder folder;
  test::WriteText(folder / "in.mbox", piece + plain + std::string(5000, '\0') + mixed + "\r\n" + piece + large +
                                          std::string(9 << 20, '\0') + plain + mixed);
  platform::File file;
  ASSERT_TRUE(file.Open(folder / "in.mbox", platform::File::kRead));
  MessageFinder finder(&file, 0, file.size());
  std::vector<size_t> sizes;
  for (MessageFinder::Found found; finder.Next(&found);) {
    sizes.push_back(found.text.size());
    EXPECT_TRUE(found.text.starts_with(first)) << found.offset;
  }
  EXPECT_EQ(sizes, (std::vector{plain.size(), mixed.size() + 1, large.size(), plain.size(), mixed.size()}));
}

// It tells its length nowhere.
TEST(MessageFinder, APlainTextEndsWhereWhatIsLeftOfTheNextMailBegins) {
  const std::string plain = "Received: x\r\nFrom: a@x\r\n\r\nFrom: you\r\nSubject: quoted\r\n\r\nMore\r\n";
  const std::pair<std::string, int> cases[] = {{"Subject: b\r\nMessage-ID: <b>\r\nMIME-Version: 1.0\r\n\r\nText", 2},
                                               {"Received: by x", 2},
                                               {"X-Mailer: x\r\nMIME-Version: 1.0\r\nSub", 2},
                                               {"Date: today", 1}};
  for (const auto& [rest, count] : cases) {
    const test::TemporaryFolder folder;
    test::WriteText(folder / "in.mbox", plain + rest);
    platform::File file;
    ASSERT_TRUE(file.Open(folder / "in.mbox", platform::File::kRead));
    MessageFinder finder(&file, 0, file.size());
    std::vector<std::string> found;
    for (MessageFinder::Found message; finder.Next(&message);) found.emplace_back(message.text);
    EXPECT_EQ(found, count == 1 ? std::vector{plain + rest} : std::vector({plain, rest}));
  }
}

TEST(MessageFinder, WhatWasWrittenOverAMessageBelongsToNoOther) {
  const std::string header = "Received: x\r\nFrom: a@x\r\n", plain = header + "\r\nText\r\n";
  const std::string mixed = header + "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nText\r\n--b--\r\n";
  std::string foreign;
  for (int i = 0; i < 700; ++i) foreign += static_cast<char>(i * 73 + 1);
  for (const std::string& over : {foreign, std::string(600, '\0')}) {
    for (const std::string& before : {plain, mixed}) {
      const test::TemporaryFolder folder;
      test::WriteText(folder / "in.mbox", before + over + "rest of its text\r\n" + plain);
      platform::File file;
      ASSERT_TRUE(file.Open(folder / "in.mbox", platform::File::kRead));
      MessageFinder finder(&file, 0, file.size());
      std::vector<std::string> found;
      for (MessageFinder::Found message; finder.Next(&message);) {
        found.emplace_back(shared::TrimAscii(message.text));
        EXPECT_FALSE(message.is_cut);
      }
      EXPECT_EQ(found, std::vector({std::string(shared::TrimAscii(before)), std::string(shared::TrimAscii(plain))}));
      EXPECT_EQ(finder.remains().size(), 1u);
    }
  }
}

TEST(MboxFile, NamesAnAttachmentThatIsThereButCannotBeRead) {
  const test::TemporaryFolder folder;
  ASSERT_TRUE(platform::CreateFolder(folder / "attachment"));
  ASSERT_EQ(mknod((folder / "attachment/a.bin").c_str(), S_IFSOCK | 0600, 0), 0);
  const std::string message =
      "Subject: a\r\nContent-Type: application/x-plan\r\nX-ZMIME-ATTACHMENT: path=\"attachment\\a.bin\"\r\n\r\n";
  test::WriteText(folder / "in.mbox", message);
  MboxFile file({7, entity::kPop}, folder.path(), folder / "receive");
  ASSERT_TRUE(file.Open("in.mbox"));
  const MboxFile::Message read = file.ReadMail({.mboxSize = static_cast<int32_t>(message.size())});
  EXPECT_TRUE(read.mail);
  EXPECT_EQ(read.lost_files, std::vector<std::string>{"attachment\\a.bin"});
}

TEST(MboxFile, ReadsAttachmentsFromTheirFoldersAlone) {
  const test::TemporaryFolder folder;
  const std::string account = folder / "data/acc";
  for (const char* name : {"data/acc/attachment/sub", "data/acc/attaches", "data/other/attachment"}) {
    platform::CreateFolder(folder / name);
  }
  test::WriteText(account + "/attachment/sub/A.bin", "a");
  test::WriteText(account + "/attaches/b.bin", "b");
  test::WriteText(account + "/attachment/\xBA\xBA.bin", "g");  // copied byte for byte
  test::WriteText(account + "/Account.cfg", "secret");
  test::WriteText(folder / "data/other/attachment/c.bin", "secret");
  test::WriteText(folder / "secret", "secret");
  std::filesystem::create_symlink(folder / "secret", account + "/attachment/link");
  const std::pair<std::string, std::string> cases[] = {
      {"path=\"attachment\\sub\\a.bin\"", "a"},
      {"x=1; path=\"D:\\Old\\data\\acc\\attachment\\sub\\a.bin\"; y", "a"},
      {"path=\"\\gone\\b.bin\"", "b"},
      {"path=\"attachment\\\xBA\xBA.bin\"", "g"},
      {"path=\"" + (folder / "secret") + "\"", ""},
      {"path=\"..\\..\\..\\secret\"", ""},
      {"path=\"attachment/../../Account.cfg\"", ""},
      {"path=\"Account.cfg\"", ""},
      {"path=\"\\data\\other\\attachment\\c.bin\"", ""},
      {"path=\"attachment\\link\"", ""},
      {"path=\"file:///" + account + "/attaches/b.bin\"", ""},
      {"path=\"attachment\\sub\"", ""},
      {"path=attachment\\sub\\a.bin", ""},
  };
  for (const auto& [value, expected] : cases) {
    EXPECT_EQ(test::ReadText(FindAttachmentFile(account, "X-ZMIME-ATTACHMENT: " + value)), expected) << value;
  }
}

}  // namespace
}  // namespace migration
