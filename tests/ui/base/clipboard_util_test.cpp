#include "ui/base/clipboard_util.h"
#include "tests/ui/support/window_test.h"

namespace ui {
namespace {

using ClipboardTest = test::WindowTest;

TEST_F(ClipboardTest, TextComesBeforeHtmlAndAPictureComesLast) {
  std::string text;
  const platform::ImagePtr picture = platform::Image::Make(2, 2);
  platform::SetClipboard({.text = "plain", .html = "<html><b>bold</b></html>", .image = picture});
  EXPECT_TRUE(GetClipboardPlainText(&text));
  EXPECT_EQ(text, "plain");
  EXPECT_FALSE(ClipboardPrefersBitmap());

  platform::SetClipboard({.html = "<meta charset='utf-8'><b>a &lt; b</b>"});
  EXPECT_TRUE(GetClipboardPlainText(&text));
  EXPECT_EQ(text, "a < b");
  EXPECT_EQ(SaveClipboardBitmapToTempFile(), "");

  platform::SetClipboard({.image = picture});
  EXPECT_TRUE(ClipboardPrefersBitmap());
  EXPECT_FALSE(GetClipboardPlainText(&text));
}

TEST_F(ClipboardTest, APictureComesAsAFile) {
  const auto picture = platform::Image::Make(2, 1);
  picture->pixels()[0] = 0xFF102030;
  platform::SetClipboard({.image = picture});
  const std::string path = SaveClipboardBitmapToTempFile();
  EXPECT_TRUE(path.ends_with(".png"));
  const platform::ImagePtr back = platform::DecodeImage(test::ReadText(path)).frames.at(0);
  EXPECT_EQ(std::vector(back->pixels(), back->pixels() + 2), std::vector({0xFF102030, 0u}));
}

TEST_F(ClipboardTest, MailFilesAreThoseThatExistAndEndInEml) {
  for (const char* name : {"A.EML", "b.txt"}) test::WriteText(profile_ / name, "x");
  platform::SetClipboard({.files = {profile_ / "b.txt", profile_ / "gone.eml"}});
  EXPECT_TRUE(ClipboardPrefersFiles());
  EXPECT_FALSE(GetEmlFilesFromDataObject(platform::GetClipboard(), nullptr));
  platform::SetClipboard({.files = {profile_ / "b.txt", profile_ / "A.EML"}});
  std::vector<std::string> paths;
  EXPECT_TRUE(GetEmlFilesFromDataObject(platform::GetClipboard(), &paths));
  EXPECT_EQ(paths, std::vector{profile_ / "A.EML"});
}

}  // namespace
}  // namespace ui
