/*
 * Saves and loads small pictures and checks how transparency and failures are treated. source_ is
 * the file that is read, and target_ lies in a folder that the fixture does not create.
 */
#include "ui/utils/image_util.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "tests/support/test_support.h"

namespace shared::win {
namespace {

using enum ImageFileType;

class ImageUtilTest : public testing::Test {
 protected:
  const test::TemporaryFolder folder_;
  const std::string source_ = folder_ / "source.png", target_ = folder_ / "new/target.png";
};

TEST_F(ImageUtilTest, WhatIsTransparentShowsTheGround) {
  ASSERT_TRUE(SaveBitmap(platform::Image::Make(2, 2), source_, kPng));
  // The plain loader keeps the transparent pixel as 0; the other lays it on opaque white.
  EXPECT_EQ(LoadBitmapFromFile(source_)->pixels()[0], 0u);
  EXPECT_EQ(LoadHBitmapFromFile(source_)->pixels()[0], 0xFFFFFFFF);
}

TEST_F(ImageUtilTest, AFailureWritesNothing) {
  test::WriteText(source_, "no picture");
  EXPECT_FALSE(LoadBitmapFromFile(source_));
  // "photo" has no extension to take a type from, so saving is refused.
  EXPECT_FALSE(SaveBitmap(platform::Image::Make(2, 2), target_, GetImageTypeFromPath("photo")));
  EXPECT_FALSE(platform::PathExists(target_));
}

}  // namespace
}  // namespace shared::win
