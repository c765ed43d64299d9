#include "engine/import/old_paths.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "tests/support/test_support.h"

namespace migration {
namespace {

std::string Convert(const std::string& data_folder, const std::string& old_base, std::string_view path) {
  std::string result;
  ConvertPath(data_folder, old_base, path, &result);
  return FindOldPath(data_folder, result);
}

TEST(OldPathsTest, WhatWasStoredLeadsToTheFilesOfToday) {
  const test::TemporaryFolder folder;
  const std::string data = folder / "Zephyrine", account = data + "/Mail/acc";
  ASSERT_TRUE(platform::CreateFolder(account + "/attaches"));
  ASSERT_TRUE(platform::CreateFolder(data + "/attachment"));
  test::WriteText(account + "/in.mbox", "mails");
  test::WriteText(account + "/attaches/Rechnung.PDF", "file");

  const struct {
    std::string base, path, found;
  } cases[] = {
      {"", "\\Mail\\acc", account},
      {"", "mail\\ACC", account},  // without a separator it is no part of the folder's name
      {"", "C:\\Program Files\\Zephyrine\\Mail\\acc", account},
      {"", "D:\\elsewhere\\other", ""},
      {account, "\\attaches\\rechnung.pdf", account + "/attaches/Rechnung.PDF"},
      {account, "Mail/acc/attaches/Rechnung.PDF", account + "/attaches/Rechnung.PDF"},
  };
  for (const auto& [base, path, found] : cases) EXPECT_EQ(Convert(data, base, path), found) << path;
}

TEST(OldPathsTest, NothingOutsideOfTheDataFolderIsEverFound) {
  const test::TemporaryFolder folder;
  const std::string data = folder / "old", secret = folder / "secret";
  ASSERT_TRUE(platform::CreateFolder(data));
  test::WriteText(secret, "private");
  std::filesystem::create_symlink(secret, data + "/link");
  for (const std::string& path : {"..\\secret", "x\\..\\..\\secret", secret.c_str(), "\\\\server\\share\\secret",
                                  "file:///etc/passwd", "link", "", "\\"}) {
    EXPECT_EQ(Convert(data, "", path), "") << path;
    EXPECT_EQ(Convert(data, data, path), "") << path;
    EXPECT_EQ(FindOldPath(data, path), "") << path;
  }
}

TEST(OldPathsTest, SeparatorsFollowTheOldRules) {
  EXPECT_EQ(NormalizePath("C:/a//b"), "C:\\a\\b");
  EXPECT_EQ(NormalizePath("a\\\\\\b"), "a\\\\b");
  EXPECT_EQ(NormalizePath("\\\\server\\share//x"), "\\\\server\\share\\\\x");
  std::string result;
  EXPECT_FALSE(ConvertPath("/data", "/data/acc", "C:/x.eml", &result));
  EXPECT_EQ(result, "C:\\x.eml");
}

TEST(OldPathsTest, MailboxesHaveTheirFiles) {
  EXPECT_EQ(MailboxTypeName(1), "in");
  EXPECT_EQ(MailboxTypeName(6), "deleted");
  EXPECT_EQ(MailboxTypeName(8), "");
  EXPECT_EQ(MailboxTypeName(-1), "");
  EXPECT_EQ(MailboxTypeName(12), "custom_3");
}

}  // namespace
}  // namespace migration
