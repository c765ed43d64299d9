#include "ui/base/clipboard_util.h"

#include <chrono>
#include <filesystem>

#include "platform/files/files.h"
#include "platform/files/known_folders.h"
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

  platform::SetClipboard({.html = "<img src='https://example.org/a.png'>", .image = picture});
  EXPECT_TRUE(ClipboardPrefersBitmap()) << "as browsers copy a picture";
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

// Any website can put a text onto the clipboard that names files of the user.
TEST_F(ClipboardTest, OfPicturesInFilesOnlyThoseWrittenForTheClipboardAreGiven) {
  const std::string temporary = platform::GetKnownFolder(platform::KnownFolder::kTemp);
  const auto save = [](const std::string& path) {
    platform::SetClipboard({.html = "<img src=\"file://" + path + "\">"});
    return SaveClipboardPicture("file://" + path);
  };
  const test::TemporaryFolder office;
  test::WriteText(office / "now.png", "moon");
  EXPECT_EQ(test::ReadText(save(office / "now.png")), "moon");
  test::WriteText(office / "then.png", "moon");
  std::filesystem::last_write_time(std::string(office / "then.png"),
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  EXPECT_EQ(save(office / "then.png"), "");
  const std::string beside = platform::CreateTemporaryFile(temporary, "scan", ".png");
  EXPECT_EQ(save(beside), "");
  platform::DeletePath(beside, false);
  platform::SetClipboard({.html = "another text"});
  EXPECT_EQ(SaveClipboardPicture("file://" + (office / "now.png")), "");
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
