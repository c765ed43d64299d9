/*
 * Asks for portraits made from a text, a size kind and a dpi, and checks the files that come back.
 * New pictures are answered later through a callback, while one that exists already is answered at
 * once. Requests that cannot be drawn get an empty path.
 */
#include <span>

#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/utils/photo_creator.h"

namespace ui {
namespace {

platform::ImagePtr ReadPicture(const std::string& path) {
  const platform::Animation file = platform::DecodeImage(test::ReadText(path));
  return file.frames.empty() ? nullptr : file.frames[0];
}

using PhotoCreatorTest = test::WindowTest;

TEST_F(PhotoCreatorTest, EachTextAndSizeIsDrawnOnce) {
  std::map<int, std::string> paths;
  const auto ask = [&](int number, const std::string& text, int kind, int dpi) {
    // The number is copied, because the callback can run after ask has returned.
    return PhotoCreator::GetInstance()->Create(text, kind, dpi,
                                               [&, number](const std::string& path) { paths[number] = path; });
  };
  // A true result would end the chain early, so all six requests are made only if each returns
  // false.
  EXPECT_FALSE(ask(0, "A", 5, 96) || ask(1, "A", 1, 144) || ask(2, "A", 5, 96) || ask(3, "../许", 6, 96) ||
               ask(4, "", 5, 96) || ask(5, "A", 99, 96));
  ASSERT_TRUE(test::Becomes([&] { return paths.size(); }, 6));
  EXPECT_EQ(paths[0], paths[2]);
  EXPECT_TRUE(paths[1].ends_with("_96x96.png"));
  EXPECT_EQ(ReadPicture(paths[1])->width(), 96);
  // The text must not lead the path out of the profile folder.
  EXPECT_TRUE(paths[3].starts_with(profile_.path()) && !paths[3].contains("..")) << paths[3];
  EXPECT_EQ(paths[4] + paths[5], "");

  const platform::ImagePtr portrait = ReadPicture(paths[0]);
  ASSERT_EQ(portrait->width(), 32);
  const std::span pixels(portrait->pixels(), 32 * 32);
  EXPECT_EQ(pixels[0], 0u);
  // Row 16, column 3, index 515: inside the disc but near its left edge, clear of the letter.
  EXPECT_EQ(pixels[16 * 32 + 3], 0xFFFAF2D0) << "the third disc";
  // Counts opaque pixels with a blue byte below 0x80. The disc has 0xD0 there, so it is not
  // counted.
  EXPECT_GT(std::ranges::count_if(pixels, [](uint32_t pixel) { return pixel >> 24 == 0xFF && (pixel & 0xFF) < 0x80; }),
            8)
      << "the letter";
  EXPECT_TRUE(ask(6, "A", 5, 96));
  EXPECT_EQ(paths[6], paths[0]);
}

}  // namespace
}  // namespace ui
