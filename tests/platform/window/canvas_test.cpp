/*
 * Draws with Canvas into pictures in memory and looks at the pixels: which ones a shape touches,
 * how layers blend, where a text stands and whether it is as large as MeasureText says. MakeGround
 * gives an even picture, FindInk the box around what was drawn on it, and GetDifference how far
 * two pictures are apart. Drawn texts are kept and copied the next time, so some tests draw the
 * same text twice, on another thread or after thousands of others. A Canvas is a temporary or ends
 * with a block before its pixels are read.
 */
#include "platform/window/canvas.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "platform/base/time.h"
#include "tests/platform/window/window_test_support.h"

namespace platform {
namespace {

// Colours are 0xAARRGGBB, with the alpha byte on top.
constexpr uint32_t kWhite = 0xFFFFFFFF, kBlack = 0xFF000000, kSingle = kTextSingleLine | kTextVCenter;

class CanvasTest : public test::WindowTest {
 protected:
  std::shared_ptr<Image> MakeGround(int width, int height, uint32_t color = kWhite) {
    std::shared_ptr<Image> image = Image::Make(width, height);
    Canvas(image).FillRect({0, 0, width, height}, color);
    return image;
  }

  // The smallest rectangle with all pixels that are not of the ground.
  static Rect FindInk(const Image& image, uint32_t ground = kWhite) {
    // Starts empty and grows by one pixel at a time; right and bottom lie one past the last pixel.
    // Ink at (10, 10) and (29, 19) gives {10, 10, 30, 20}. The comparison is exact, so even the
    // faintest smoothed edge counts.
    Rect ink;
    for (int y = 0; y < image.height(); ++y) {
      for (int x = 0; x < image.width(); ++x) {
        if (image.pixels()[y * image.width() + x] != ground) ink = Unite(ink, {x, y, x + 1, y + 1});
      }
    }
    return ink;
  }

  // The largest distance in one colour channel of one pixel; alpha is left out. 0x102030 against
  // 0x122530 differs by 2, 5 and 0, which gives 5. Both pictures must have the same size, as only
  // that of the first is looked at.
  static int GetDifference(const Image& a, const Image& b) {
    int most = 0;
    for (int i = 0; i < a.width() * a.height(); ++i) {
      for (int shift = 0; shift < 24; shift += 8) {
        most = std::max(most, std::abs(int(a.pixels()[i] >> shift & 0xFF) - int(b.pixels()[i] >> shift & 0xFF)));
      }
    }
    return most;
  }
};

// An array is printed with its numbers when a comparison fails.
std::array<int, 4> GetSides(const Rect& rect) {
  return {rect.left, rect.top, rect.right, rect.bottom};
}

TEST_F(CanvasTest, ShapesFillTheirPixelsAndNoOthers) {
  const struct {
    const char* name;
    std::function<void(Canvas&)> draw;
    Rect ink;
  } cases[] = {
      {"rect",
       [](Canvas& c) {
         c.DrawRect({10, 10, 30, 20}, {});
       },
       {10, 10, 30, 20}},
      {"thick rect",
       [](Canvas& c) {
         c.DrawRect({10, 10, 30, 20}, {kBlack, 3});
       },
       {10, 10, 30, 20}},
      {"round rect",
       [](Canvas& c) {
         c.DrawRoundRect({10, 10, 30, 20}, {8, 8}, {kBlack, 2});
       },
       {10, 10, 30, 20}},
      {"line across",
       [](Canvas& c) {
         // The end point is not part of the line: columns 10 to 29 of row 10.
         c.DrawLine({10, 10}, {30, 10}, {});
       },
       {10, 10, 30, 11}},
      {"line down",
       [](Canvas& c) {
         // A pen of 3 lies evenly around its column: 9, 10 and 11.
         c.DrawLine({10, 10}, {10, 30}, {kBlack, 3});
       },
       {9, 10, 12, 30}},
      {"ellipse",
       [](Canvas& c) {
         c.DrawEllipse({10, 10, 30, 20}, {});
       },
       {10, 10, 30, 20}},
      {"round rect",
       [](Canvas& c) {
         c.FillRoundRect({10, 10, 30, 20}, {8, 8}, kBlack);
       },
       {10, 10, 30, 20}},
      {"arc",
       [](Canvas& c) {
         // Angles run clockwise from the right, as y grows downwards. So 0 to 90 is the lower
         // right quarter of the circle, whose middle is (20, 20).
         c.DrawArc({10, 10, 30, 30}, 0, 90, {kBlack, 2});
       },
       {20, 20, 30, 30}},
      {"polygon",
       [](Canvas& c) {
         c.FillPolygon({{10, 10}, {30, 10}, {30, 20}, {10, 20}}, kBlack);
       },
       {10, 10, 30, 20}},
  };
  for (const auto& each : cases) {
    const std::shared_ptr<Image> image = MakeGround(40, 40);
    {
      // The canvas has to end before the pixels are read.
      Canvas canvas(image);
      each.draw(canvas);
    }
    EXPECT_EQ(GetSides(FindInk(*image)), GetSides(each.ink)) << each.name;
  }
}

TEST_F(CanvasTest, LayersClipsAndTransformsNest) {
  const std::shared_ptr<Image> image = MakeGround(40, 40);
  {
    Canvas canvas(image);
    // The clip counts from the moved origin, so it covers 10 to 20 of the picture in both
    // directions. The layer reaches beyond it on all sides, and the clip still has to hold.
    canvas.PushTransform(10, 10);
    canvas.PushClip({0, 0, 10, 10});
    canvas.PushLayer({-5, -5, 40, 40});
    canvas.FillRect({0, 0, 30, 30}, kBlack);
    canvas.FillRect({0, 0, 5, 30}, 0xFFFF0000);
    // The layer is blended as a whole, at 128 of 255. Red has replaced black inside it before
    // that, so over white its blue channel becomes 255 - 128 = 127 while its red one stays 255.
    // Blended one by one, the black would darken the red.
    canvas.PopLayer(128);
    canvas.PopClip();
    canvas.PopTransform();
    // Lands on the picture's own (0, 0) only if clip and transform are both undone.
    canvas.FillRect({0, 0, 1, 1}, kBlack);
  }
  const auto at = [&](int x, int y) { return image->pixels()[y * 40 + x]; };
  EXPECT_EQ(at(0, 0), kBlack);
  EXPECT_EQ(at(9, 9), kWhite);
  EXPECT_EQ(at(20, 15), kWhite) << "clipped";
  EXPECT_NEAR(at(18, 15) & 0xFF, 127, 1);
  EXPECT_NEAR(at(12, 15) & 0xFF, 127, 1);  // half red over white, nothing of the black below
  EXPECT_EQ(at(12, 15) >> 16 & 0xFF, 255u);
}

// A text is drawn once and copied afterwards. On another thread it is always drawn directly.
TEST_F(CanvasTest, KeptTextLooksLikeDrawnText) {
  // How far the kept text may be from the directly drawn one, in steps of a colour channel. Light
  // letters on a dark ground are allowed more.
  const struct {
    uint32_t text, ground;
    int difference;
  } cases[] = {{0xFF1B2626, kWhite, 4}, {0xFF0B7069, kWhite, 4}, {kWhite, 0xFF2463B8, 13}};
  const FontPtr font = GetFont({.pixels = 14});
  for (const auto& each : cases) {
    const auto draw = [&](const std::shared_ptr<Image>& image) {
      Canvas(image).DrawText({5, 5, 200, 30}, "Letter 邮件 gÄ", font, each.text, kSingle);
    };
    const std::shared_ptr<Image> first = MakeGround(220, 40, each.ground), second = MakeGround(220, 40, each.ground),
                                 direct = MakeGround(220, 40, each.ground);
    // The first drawing fills the store, the second is copied from it, and the third goes past it
    // on a thread of its own.
    draw(first);
    draw(second);
    std::thread(draw, direct).join();
    // Makes sure that there is text at all; empty pictures would be equal, too.
    EXPECT_GT(FindInk(*direct, each.ground).width(), 80);
    EXPECT_EQ(GetDifference(*first, *second), 0);
    EXPECT_LE(GetDifference(*first, *direct), each.difference) << std::hex << each.text;
  }
}

TEST_F(CanvasTest, KeptTextsAreToldApart) {
  const FontPtr font = GetFont({}), bold = GetFont({.bold = true});
  // The comparisons below change one argument at a time against "plain": the text, font, colour,
  // alpha, alignment or width. If the store overlooked one of them, it would hand out the wrong
  // picture and the difference would be 0.
  const auto draw = [&](std::string_view text, const FontPtr& with, uint32_t color, uint32_t flags, int width) {
    std::shared_ptr<Image> image = MakeGround(120, 20);
    Canvas(image).DrawText({0, 0, width, 20}, text, with, color, flags);
    return image;
  };
  const auto plain = draw("Inbox", font, kBlack, kSingle, 120);
  EXPECT_NE(GetDifference(*plain, *draw("Index", font, kBlack, kSingle, 120)), 0);
  EXPECT_NE(GetDifference(*plain, *draw("Inbox", bold, kBlack, kSingle, 120)), 0);
  EXPECT_NE(GetDifference(*plain, *draw("Inbox", font, 0xFF0000FF, kSingle, 120)), 0);
  EXPECT_NE(GetDifference(*plain, *draw("Inbox", font, 0x80000000, kSingle, 120)), 0);
  EXPECT_NE(GetDifference(*plain, *draw("Inbox", font, kBlack, kSingle | kTextRight, 120)), 0);
  EXPECT_NE(GetDifference(*plain, *draw("Inbox", font, kBlack, kSingle, 10)), 0);
  // More than the store holds, then the first one again.
  for (int i = 0; i < 5000; ++i) draw(std::to_string(i) + " WWWWWWWWWW", font, kBlack, kSingle, 120);
  // Whether it was still kept or has to be drawn anew, the text looks as it did at first.
  EXPECT_EQ(GetDifference(*plain, *draw("Inbox", font, kBlack, kSingle, 120)), 0);
}

TEST_F(CanvasTest, TextStandsWhereItsFlagsSay) {
  const FontPtr font = GetFont({});
  const Rect rect = {10, 10, 110, 70};
  const std::string sentence = "Several words that need a lot of lines, more than there is room for in this place";
  // The picture is much larger than the rectangle, so text that runs over its edge can be seen.
  const auto find = [&](const std::string& text, uint32_t flags) {
    const std::shared_ptr<Image> image = MakeGround(300, 200);
    Canvas(image).DrawText(rect, text, font, kBlack, flags);
    return FindInk(*image);
  };
  const Rect left = find("Mail", kTextSingleLine), right = find("Mail", kTextSingleLine | kTextRight | kTextBottom),
             middle = find("Mail", kSingle | kTextCenter);
  EXPECT_LE(left.left, 13);
  EXPECT_LE(left.top, 16);
  EXPECT_GE(right.right, 107);
  EXPECT_GE(right.bottom, 64);
  // The sum of two edges is twice the middle: 2 * 60 across and 2 * 40 down. The room for error is
  // larger downwards, since the letters do not fill their line evenly.
  EXPECT_NEAR(middle.left + middle.right, 120, 2);
  EXPECT_NEAR(middle.top + middle.bottom, 80, 4);

  EXPECT_EQ(find(sentence, kTextSingleLine).right, rect.right) << "cut at the edge";
  // Without the clip the line runs on to nearly the edge of the picture, at 300.
  EXPECT_GT(find(sentence, kTextSingleLine | kTextNoClip).right, 290);
  EXPECT_LE(find(sentence, kTextSingleLine | kTextEllipsis | kTextNoClip).right, rect.right);
  EXPECT_GT(find(sentence, 0).bottom, 64) << "the fourth line, cut";
  // Lines of 18 pixels from 10 on end at 28, 46 and 64. The fourth would need 82 but the rectangle
  // ends at 70, so with this flag it is left out.
  EXPECT_LE(find(sentence, kTextWholeLines).bottom, 64);
  EXPECT_LE(find(sentence, kTextEllipsis | kTextNoClip).bottom, 64);
  // On a single line the line break does not begin a new one.
  EXPECT_LT(find("one\ntwo", kTextSingleLine).bottom, find("one\ntwo", 0).bottom);
}

TEST_F(CanvasTest, MeasuresWhatItDraws) {
  const FontPtr font = GetFont({});
  EXPECT_EQ(GetLineHeight(font), 18) << "Chinese letters of 12 pixels need it";
  const Size line = MeasureText("Two words", font, kTextSingleLine);
  EXPECT_EQ(line.height, 18);
  EXPECT_EQ(MeasureText("Two\nwords", font, 0).height, 36);
  // One pixel less than the line needs moves the second word down; exactly its width does not.
  EXPECT_EQ(MeasureText("Two words", font, 0, line.width - 1).height, 36);
  EXPECT_EQ(MeasureText("Two words", font, 0, line.width).height, 18);
  EXPECT_GT(MeasureText("\tx", font, kTextSingleLine).width, MeasureText("   x", font, kTextSingleLine).width);
  // The same pointer, so a font that does not exist is looked up and kept like others.
  EXPECT_EQ(GetFont({.face = "No such font"}), GetFont({.face = "No such font"}));
  EXPECT_EQ(MeasureText("邮件", GetFont({.face = "No such font"}), 0).width, MeasureText("邮件", font, 0).width);
}

// They come from strangers, and windows wait for their size.
TEST_F(CanvasTest, EndlessTextsTakeAMoment) {
  // An emoji takes four bytes in UTF-8. Behind the one byte of "W" they begin at 1, 5, 9 and so
  // on, so a cut at a multiple of four falls into the middle of one.
  std::string text = "W";  // so that none of the others begins where the text is cut
  for (int i = 0; i < 100'000; ++i) text += "\U0001F600";
  const int64_t begin = TicksMs();
  // The second text is a single word without a place to break, the other hard case for measuring.
  for (const std::string& each : {text, std::string(400'000, 'W')}) {
    // The height has to be that of many lines, so shortening the text for speed may not go too
    // far.
    EXPECT_GT(MeasureText(each, GetFont({}), 0, 300).height, 1000);
    Canvas(MakeGround(300, 100)).DrawText({0, 0, 300, 100}, each, GetFont({}), kBlack, kTextEllipsis);
  }
  EXPECT_LT(TicksMs() - begin, 5000);
}

// Chinese fonts have them as wide as a Chinese letter, which tears "It’s" apart.
TEST_F(CanvasTest, MarksAreAsWideAsTheLettersThatTheyBelongTo) {
  // The width of the marks is that of the text less that of the same text without them, divided by
  // their number. For two marks that are as wide as a Chinese letter of 20 pixels, the difference
  // is about 40.
  constexpr int kPixels = 20;
  const FontPtr font = GetFont({.pixels = kPixels});
  const struct {
    std::string text, marks;
    bool wide;
  } cases[] = {
      {"It’s", "’", false},
      {"He said “Hello”.", "“”", false},
      {"§ 3, 2 × 3 °", "§×", false},
      {"«Привет» “Привет”", "“”", false},
      {"“Hello” 和 World", "“”", false},
      {"“你好”", "“”", true},
      {"他说“你好”，", "“”", true},
      {"点击“Login”按钮", "“”", true},
      {"Outlook “规则”", "“”", true},
      {"3×5 厘米", "×", true},
  };
  for (const auto& [text, marks, wide] : cases) {
    std::string rest = text;
    int count = 0;
    for (size_t at = 0, size; at < marks.size(); at += size, ++count) {
      // The marks are walked through by their bytes in UTF-8. Those that begin with C2 or C3, here
      // § and ×, have two, the quotation marks three.
      size = marks[at] == '\xC2' || marks[at] == '\xC3' ? 2 : 3;
      rest.erase(rest.find(marks.substr(at, size)), size);
    }
    const int width = MeasureText(text, font, kSingle).width - MeasureText(rest, font, kSingle).width;
    // Wide means 16 to 24 pixels and narrow 4 to 12, so no width passes for both.
    EXPECT_NEAR(width / count, wide ? kPixels : kPixels * 0.4, kPixels * 0.2) << text;
  }
  // What does not fit is cut where the drawn letters end.
  std::string text;
  for (int i = 0; i < 100; ++i) text += "I’m ";
  const std::shared_ptr<Image> image = MakeGround(300, 40);
  Canvas(image).DrawText({0, 0, 300, 40}, text, font, kBlack, kSingle | kTextEllipsis);
  // The end of the cut text has to come within 40 pixels of the edge. Counting the marks wider
  // than they are drawn would cut it much earlier.
  EXPECT_GT(FindInk(*image).right, 300 - 2 * kPixels);
}

}  // namespace
}  // namespace platform
