/*
 * Checks the image code mostly by round trips: a picture is painted in memory, encoded, read back
 * and compared pixel by pixel. Pixels are 32-bit values with alpha in the top byte, then red,
 * green and blue, and lie row by row, so that pixel (x, y) has the index y * width + x. Refusals
 * show as a null image or as an Animation without frames. Animated pictures and one with a camera
 * orientation come from data files.
 */
#include "platform/window/image.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/window/canvas.h"
#include "platform/window/small_image.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

// Left half red, right half transparent.
std::shared_ptr<Image> MakeHalfRed(int width, int height) {
  std::shared_ptr<Image> image = Image::Make(width, height);
  Canvas(image).FillRect({0, 0, width / 2, height}, 0xFFFF0000);
  return image;
}

int GetRed(uint32_t pixel) {
  return pixel >> 16 & 0xFF;
}
int GetBlue(uint32_t pixel) {
  return pixel & 0xFF;
}

TEST(ImageTest, EncodesAndDecodesByContent) {
  const std::shared_ptr<Image> image = MakeHalfRed(16, 8);
  for (const ImageType type : {ImageType::kBmp, ImageType::kPng, ImageType::kJpeg, ImageType::kGif}) {
    // The decoder is not told the type and has to find it in the bytes. The blue passed here is
    // the ground laid under transparent pixels.
    const std::string data = EncodeImage(*image, type, 0xFF0000FF);
    const Animation decoded = DecodeImage(data);
    ASSERT_EQ(decoded.frames.size(), 1u) << static_cast<int>(type);
    const Image& back = *decoded.frames[0];
    EXPECT_EQ(back.width(), 16);
    EXPECT_EQ(back.height(), 8);
    EXPECT_EQ(back.has_alpha(), type == ImageType::kPng);
    // Pixels 2 and 14 of the first row lie on either side of the edge at x = 8, and the tolerance
    // of 3 allows for the loss in JPEG.
    EXPECT_NEAR(GetRed(back.pixels()[2]), 255, 3);
    // The transparent half shows the ground where the format has no alpha.
    EXPECT_NEAR(GetBlue(back.pixels()[14]), type == ImageType::kPng ? 0 : 255, 3);
    EXPECT_EQ(back.pixels()[14] >> 24, type == ImageType::kPng ? 0u : 255u);
  }
}

// Noise fills the table of the compression several times over.
TEST(ImageTest, GifOfFewColoursIsExact) {
  const std::shared_ptr<Image> image = Image::Make(301, 200);
  std::minstd_rand random;
  // At most 40 colours, which fit a GIF palette of 256. The largest factor, 39, gives 39, 117 and
  // 195, so no channel carries into the next.
  for (int i = 0; i < 301 * 200; ++i) image->pixels()[i] = 0xFF000000 | (i < 9000 ? 0 : random() % 40 * 0x010305);
  const Animation decoded = DecodeImage(EncodeImage(*image, ImageType::kGif));
  ASSERT_EQ(decoded.frames.size(), 1u);
  EXPECT_TRUE(std::equal(image->pixels(), image->pixels() + 301 * 200, decoded.frames[0]->pixels()));
  EXPECT_TRUE(EncodeImage(*image, ImageType::kTiff).starts_with("II*"));
}

TEST(ImageTest, RefusesWhatIsNoPictureOrTooLarge) {
  const std::string png = EncodeImage(*MakeHalfRed(100, 100), ImageType::kPng);
  // The limit counts pixels and is inclusive: 100 x 100 passes at 10,000 and fails at 9,999.
  EXPECT_TRUE(DecodeImage(png, 9'999).frames.empty());
  EXPECT_EQ(DecodeImage(png, 10'000).frames.size(), 1u);
  EXPECT_TRUE(DecodeImage("").frames.empty());
  EXPECT_TRUE(DecodeImage("<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>").frames.empty());
  EXPECT_TRUE(DecodeImage(png.substr(0, 30)).frames.empty());
  // A header that promises 60,000 x 60,000 pixels.
  std::string huge = png;
  // In a PNG, width and height are big-endian at bytes 16 to 23, and 0xEA60 is 60,000. The length
  // 8 is needed because the text starts with a zero byte.
  huge.replace(16, 8, std::string("\0\0\xEA\x60\0\0\xEA\x60", 8));
  EXPECT_TRUE(DecodeImage(huge).frames.empty());
  EXPECT_EQ(DecodeSmallImage(huge, 64), nullptr);
  EXPECT_EQ(Image::Make(0, 5), nullptr);
  EXPECT_EQ(Image::Make(30'000, 30'000), nullptr);
}

// moving.gif and moving.webp: 8 x 4, a red and a blue frame, 50 and 200 ms. turned.jpg: 8 x 4 with a left half in red,
// whose camera was held upright (orientation 6).
TEST(ImageTest, ReadsFramesAndTheCamerasDirection) {
  for (const char* name : {"moving.gif", "moving.webp"}) {
    const std::string data = test::ReadText(test::DataFile(name));
    const Animation moving = DecodeImage(data);
    ASSERT_EQ(moving.frames.size(), 2u) << name;
    EXPECT_EQ(moving.delays_ms, (std::vector{50, 200})) << name;
    EXPECT_GT(GetRed(moving.frames[0]->pixels()[0]), 200) << name;
    EXPECT_GT(GetBlue(moving.frames[1]->pixels()[0]), 200) << name;
    // 32 pixels are enough for one frame of 8 x 4. The second would make 64, so it is dropped
    // while the first is kept.
    EXPECT_EQ(DecodeImage(data, 8 * 4).frames.size(), 1u) << name << ": frames above the limit";
  }
  const Animation turned = DecodeImage(test::ReadText(test::DataFile("turned.jpg")));
  ASSERT_EQ(turned.frames.size(), 1u);
  const Image& upright = *turned.frames[0];
  // Orientation 6 asks for a quarter turn clockwise: 8 x 4 becomes 4 x 8 and the red left half
  // ends up on top. Index 7 * 4 starts the last row.
  ASSERT_EQ(upright.width(), 4);
  ASSERT_EQ(upright.height(), 8);
  EXPECT_GT(GetRed(upright.pixels()[0]), GetBlue(upright.pixels()[0]));
  EXPECT_LT(GetRed(upright.pixels()[7 * 4]), GetBlue(upright.pixels()[7 * 4]));
}

TEST(ImageTest, ScalesWithoutSkippingPixels) {
  const std::shared_ptr<Image> stripes = Image::Make(80, 80);
  Canvas canvas(stripes);
  canvas.FillRect({0, 0, 80, 80}, 0xFFFFFFFF);
  for (int x = 0; x < 80; x += 2) canvas.FillRect({x, 0, x + 1, 80}, 0xFF000000);
  const ImagePtr small = ScaleImage(stripes, {0, 0, 80, 80}, {10, 10});
  ASSERT_TRUE(small);
  // Each result pixel covers four black and four white columns, on average 127.5. Picking single
  // source pixels would give 0 or 255.
  for (int i = 0; i < 100; ++i) EXPECT_NEAR(GetRed(small->pixels()[i]), 128, 3);
  EXPECT_EQ(ScaleImage(stripes, {90, 0, 99, 9}, {10, 10}), nullptr);
}

TEST(ImageTest, ReadsLargePicturesSmall) {
  for (const ImageType type : {ImageType::kPng, ImageType::kJpeg, ImageType::kGif, ImageType::kBmp}) {
    const ImagePtr small = DecodeSmallImage(EncodeImage(*MakeHalfRed(900, 300), type), 60);
    ASSERT_TRUE(small) << static_cast<int>(type);
    EXPECT_EQ(small->width(), 60);
    EXPECT_EQ(small->height(), 20);
    // Row 10, column 5, inside the red half, which is now 30 pixels wide.
    EXPECT_GT(GetRed(small->pixels()[10 * 60 + 5]), 240) << static_cast<int>(type);
  }
  const ImagePtr turned = DecodeSmallImage(test::ReadText(test::DataFile("turned.jpg")), 4);
  ASSERT_TRUE(turned);
  // The limit holds for the longer side after turning: 4 x 8 becomes 2 x 4.
  EXPECT_EQ(turned->height(), 4);
  EXPECT_EQ(turned->width(), 2);
}

TEST(ImageTest, DrawsSvgAtAnyScale) {
  const ImagePtr image = DrawSvg(
      "<svg xmlns='http://www.w3.org/2000/svg' width='16' height='8'><rect width='8' height='8' fill='#f00'/></svg>",
      1.5);
  ASSERT_TRUE(image);
  EXPECT_EQ(image->width(), 24);
  EXPECT_EQ(image->height(), 12);
  // At scale 1.5 the rectangle is 12 pixels wide, so column 11 is the last red one and column 12
  // is transparent.
  EXPECT_EQ(image->pixels()[11 * 24 + 11], 0xFFFF0000);
  EXPECT_EQ(image->pixels()[12], 0u);
  EXPECT_EQ(DrawSvg("no drawing", 1), nullptr);
}

}  // namespace
}  // namespace platform
