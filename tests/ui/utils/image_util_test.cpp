#include "ui/utils/image_util.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "platform/window/canvas.h"
#include "tests/support/test_support.h"

namespace shared::win {
namespace {

using enum ImageFileType;
using enum ScaleMode;

constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF;

class ImageUtilTest : public testing::Test {
 protected:
  // Green, with red margins at the left and the right.
  void WriteSource(platform::Size size, int margin) {
    const auto image = platform::Image::Make(size.width, size.height);
    {
      platform::Canvas canvas(image);
      canvas.FillRect({0, 0, size.width, size.height}, kRed);
      canvas.FillRect({margin, 0, size.width - margin, size.height}, kGreen);
    }
    ASSERT_TRUE(SaveBitmap(image, source_, kPng));
  }
  // Its size, and the colours of 4 x 4 places, row by row; "." for the blue ground.
  std::string DescribeTarget() {
    const platform::ImagePtr image = LoadBitmapFromFile(target_);
    if (!image) return "none";
    std::string text = std::to_string(image->width()) + "x" + std::to_string(image->height());
    for (int row = 1; row < 8; row += 2) {
      text += ' ';
      for (int column = 1; column < 8; column += 2) {
        const uint32_t color =
            image->pixels()[image->height() * row / 8 * image->width() + image->width() * column / 8];
        text += color == kRed ? 'r' : color == kGreen ? 'g' : color == kBlue ? '.' : '?';
      }
    }
    return text;
  }

  const test::TemporaryFolder folder_;
  const std::string source_ = folder_ / "source.png", target_ = folder_ / "new/target.png";
};

TEST_F(ImageUtilTest, ScalesIntoAFrame) {
  const struct {
    platform::Size source;
    ScaleMode mode;
    const char* places;
  } cases[] = {{{1000, 500}, kStretch, "rggr rggr rggr rggr"}, {{1000, 500}, kFit, "rggr rggr .... ...."},
               {{1000, 500}, kCover, "rrgg rrgg rrgg rrgg"},   {{1000, 500}, kCoverCentered, "gggg gggg gggg gggg"},
               {{400, 100}, kFit, "rggr .... .... ...."},  // only its width is too much
               {{100, 400}, kFit, "g... g... g... g..."},      {{100, 80}, kCoverCentered, ".... .gr. .gr. ...."}};
  for (const auto& each : cases) {
    WriteSource(each.source, each.source.width / 4);
    ASSERT_TRUE(ScaleImageToFile(source_, target_, {200, 200}, kPng, each.mode, kBlue));
    EXPECT_EQ(DescribeTarget(), std::string("200x200 ") + each.places);
  }
}

TEST_F(ImageUtilTest, CutsTheMiddleAndNeverEnlarges) {
  WriteSource({640, 480}, 80);
  ASSERT_TRUE(ScaleImageToSquare(source_, target_, 320, kBmp));
  EXPECT_EQ(DescribeTarget(), "320x320 gggg gggg gggg gggg");
  ASSERT_TRUE(ScaleImageToSquare(source_, target_, 600, kPng));
  EXPECT_EQ(DescribeTarget(), "480x480 gggg gggg gggg gggg");
  const platform::ImagePtr square = LoadBitmapFromFile(target_);
  EXPECT_EQ(std::count(square->pixels(), square->pixels() + 480 * 480, kGreen), 480 * 480);
  ASSERT_TRUE(ScaleImageToSquare(source_, target_, 64, GetImageTypeFromPath("photo.JPG")));
  EXPECT_TRUE(test::ReadText(target_).starts_with("\xFF\xD8"));
}

TEST_F(ImageUtilTest, WhatIsTransparentShowsTheGround) {
  ASSERT_TRUE(SaveBitmap(platform::Image::Make(2, 2), source_, kPng));
  EXPECT_EQ(LoadBitmapFromFile(source_)->pixels()[0], 0u);
  EXPECT_EQ(LoadHBitmapFromFile(source_)->pixels()[0], 0xFFFFFFFF);
}

TEST_F(ImageUtilTest, AFailureWritesNothing) {
  test::WriteText(source_, "no picture");
  EXPECT_FALSE(ScaleImageToSquare(source_, target_, 64, kPng));
  WriteSource({8, 8}, 0);
  EXPECT_FALSE(ScaleImageToSquare(source_, target_, 64, kUnknown));
  EXPECT_FALSE(ScaleImageToSquare(source_, target_, 64, GetImageTypeFromPath("photo")));
  EXPECT_FALSE(ScaleImageToFile(source_, target_, {0, 10}, kPng, kFit));
  EXPECT_FALSE(platform::PathExists(target_));
}

}  // namespace
}  // namespace shared::win
