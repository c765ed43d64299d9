/*
 * Checks the path functions on text alone, without touching a disk: tables of paths are taken
 * apart, cleaned, joined and tested for lying inside a folder.
 */
#include "platform/files/path.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(PathTest, TakesApart) {
  // FolderOf and NameOf only cut the text and keep its dots, while CleanPath resolves them. Going
  // above the root stays at the root, so /../a/./b/../../c becomes /c; a relative path keeps what
  // it cannot resolve, so ../a/../../b becomes ../../b.
  const struct {
    const char *path, *folder, *name, *extension, *clean;
  } cases[] = {
      {"/a/b.eml", "/a", "b.eml", ".eml", "/a/b.eml"},
      {"/a//b.tar.GZ/", "/a", "b.tar.GZ", ".GZ", "/a/b.tar.GZ"},
      {"a.b/name", "a.b", "name", "", "a.b/name"},
      {".name", "", ".name", "", ".name"},
      {"name.", "", "name.", "", "name."},
      {"/", "/", "", "", "/"},
      {"/a", "/", "a", "", "/a"},
      {"", "", "", "", ""},
      {"/../a/./b/../../c", "/../a/./b/../..", "c", "", "/c"},
      {"../a/../../b", "../a/../..", "b", "", "../../b"},
      {"a/..", "a", "..", "", "."},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.path);
    EXPECT_EQ(FolderOf(c.path), c.folder);
    EXPECT_EQ(NameOf(c.path), c.name);
    EXPECT_EQ(ExtensionOf(c.path), c.extension);
    EXPECT_EQ(CleanPath(c.path), c.clean);
  }
  EXPECT_EQ(JoinPath("/a/", "/b"), "/a/b");
  EXPECT_EQ(JoinPath("/", "b"), "/b");
  EXPECT_EQ(JoinPath("", "b"), "b");
}

TEST(PathTest, InsideCountsWholeComponents) {
  // Both sides are cleaned before comparing: /a/../b is /b and so not in /a. A folder lies inside
  // itself, and an empty folder name holds nothing.
  const struct {
    const char *path, *folder;
    bool inside;
  } cases[] = {
      {"/a/b", "/a", true},        {"/a", "/a/", true},    {"/ab", "/a", false}, {"/a/../b", "/a", false},
      {"/a/b/../c", "/a/c", true}, {"/a", "/", true},      {"a", "/", false},    {"a/b", ".", true},
      {"../a", ".", false},        {"../..", "..", false}, {"../a", "..", true}, {"/a", "", false},
  };
  for (const auto& c : cases) EXPECT_EQ(IsInside(c.path, c.folder), c.inside) << c.path << " in " << c.folder;
}

}  // namespace
}  // namespace platform
