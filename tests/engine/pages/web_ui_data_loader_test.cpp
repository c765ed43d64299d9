/*
 * Checks that the loader finds pages in a zip archive whatever the letter case, slashes or leading
 * slash of the path.
 */
#include "engine/pages/web_ui_data_loader.h"

#include <gtest/gtest.h>

#include "tests/support/test_support.h"

namespace qx {
namespace {

TEST(WebUIDataLoaderTest, ReadsPagesInAnyLetterCase) {
  WebUIDataLoader loader;
  EXPECT_FALSE(loader.LoadFile("pages/Read.html"));
  EXPECT_FALSE(loader.Load("missing.zip"));
  ASSERT_TRUE(loader.Load(test::DataFile("webui.zip")));
  for (const char* path : {"pages/Read.html", "/pages/read.html", "\\PAGES/READ.HTML"}) {
    ASSERT_TRUE(loader.LoadFile(path)) << path;
    EXPECT_TRUE(loader.LoadFile(path)->starts_with("<p>read</p>"));
  }
  // An empty file is found and gives an empty text, while an empty path or a folder gives nothing.
  EXPECT_EQ(loader.LoadFile("common/empty.css"), "");
  for (const char* path : {"", "/", "pages", "other"}) EXPECT_FALSE(loader.LoadFile(path)) << path;
}

}  // namespace
}  // namespace qx
