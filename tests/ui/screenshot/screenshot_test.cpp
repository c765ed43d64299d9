/*
 * Runs the screenshot tool with simulated mouse and key input on a made-up desktop picture and
 * checks the picture, selection and outcome it hands back. Open starts the tool and keeps its
 * window and handle, OpenAndSelect also drags a selection, and outcomes collect in outcomes_ until
 * WaitForOutcome takes them. Points in the window count from its corner, points in the finished
 * picture from the corner of the selection. The last two tests call the stroke and placement code
 * directly, without a window.
 */
#include "platform/files/files.h"
#include "platform/window/dialogs.h"
#include "platform/window/offered_data.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/screenshot/canvas_container.h"
#include "ui/screenshot/placement.h"
#include "ui/screenshot/text_rich_edit.h"
#include "ui/screenshot/tracker_window.h"

namespace {

namespace act = test::act;
using platform::Point;
using platform::Rect;
using ui::ScreenshotOutcome;

uint32_t PixelAt(const platform::ImagePtr& image, Point point) {
  return image->pixels()[point.y * image->width() + point.x];
}

int CountPixels(const platform::ImagePtr& image, const Rect& rect, const std::function<bool(uint32_t)>& counts) {
  int count = 0;
  for (int y = rect.top; y < rect.bottom; ++y) {
    for (int x = rect.left; x < rect.right; ++x) count += counts(PixelAt(image, {x, y}));
  }
  return count;
}

class ScreenshotTest : public test::WindowTest {
 protected:
  // White, with a blue square at 120, 120.
  void Open() {
    const Rect place = platform::GetMonitors().front().rect;
    const auto desktop = platform::Image::Make(place.width(), place.height());
    {
      platform::Canvas canvas(desktop);
      canvas.FillRect({0, 0, place.width(), place.height()}, kWhite);
      canvas.FillRect({120, 120, 130, 130}, kBlue);
    }
    ui::TrackerWindow::Start(desktop, place, [this](const ScreenshotOutcome& told) { outcomes_.push_back(told); });
    act::Settle();
    // Stays null when the tool did not open, as under a lock; the handle is then 0 and must not be
    // used.
    tool_ = ui::TrackerWindow::Find();
    handle_ = tool_ ? tool_->GetHandle() : 0;
  }
  void OpenAndSelect() {
    Open();
    // Drawn from the lower right to the upper left, which gives {100, 100, 500, 400}: 400 wide and
    // 300 high.
    act::Drag(handle_, {500, 400}, {100, 100});
  }
  size_t CountDrawings() const {
    return tool_->FindControl<ui::CanvasContainer>("desktopcanvascontainer")->GetOperationManager().GetRecords().size();
  }
  ScreenshotOutcome WaitForOutcome() {
    EXPECT_TRUE(test::RunUntil([&] { return !outcomes_.empty(); }));
    // Settling after the first outcome gives a second one the chance to arrive, which the count
    // then shows. Emptying the list lets a later wait start anew.
    act::Settle();
    EXPECT_EQ(outcomes_.size(), 1u);
    return outcomes_.empty() ? ScreenshotOutcome() : std::exchange(outcomes_, {}).front();
  }

  static constexpr uint32_t kWhite = 0xFFFFFFFF, kBlue = 0xFF0000FF;
  ui::TrackerWindow* tool_ = nullptr;
  platform::WindowId handle_ = 0;
  std::vector<ScreenshotOutcome> outcomes_;
};

TEST_F(ScreenshotTest, IsAnnotatedAndHandedOverAsItWasSeen) {
  OpenAndSelect();
  // Each Rect is a way and not an area: it starts at left, top and ends at right, bottom. The
  // arrow goes upwards, from 150, 300 to 240, 220.
  const std::pair<const char*, Rect> strokes[] = {{"btn_rectangle", {150, 150, 250, 200}},
                                                  {"btn_ellipse", {300, 150, 400, 200}},
                                                  {"btn_arrow", {150, 300, 240, 220}},
                                                  {"btn_freepen", {300, 230, 700, 260}}};
  for (const auto& [button, way] : strokes) {
    test::Click(tool_, button);
    act::Drag(handle_, {way.left, way.top}, {way.right, way.bottom});
  }
  test::Click(tool_, "btn_text");
  act::Click(handle_, {300, 300});
  act::Type("看这里");
  act::Press(platform::kKeyReturn);
  act::Type("Look");
  test::Click(tool_, "fontsize");
  test::SavePicture(handle_, "screenshot_text");
  test::Click(tool_, "16px");
  EXPECT_EQ(test::TextOf(tool_, "size"), "16px");
  test::Click(tool_, "btn_rectangle");
  // Inside the selection the right button opens a menu; outside it takes a step back, as the undo
  // test shows.
  act::Click(handle_, {480, 120}, platform::Button::kRight);
  test::SavePicture(handle_, "screenshot_menu");
  test::Click(tool_, "rectangle");
  act::Move(handle_, {110, 110});
  // The screen just before the end is the measure for the finished picture. The frame and handles
  // that it also shows are why the comparison below leaves out four pixels along each side.
  const platform::ImagePtr seen = act::Grab(handle_);
  EXPECT_NE(PixelAt(seen, {20, 20}), kWhite) << "what is not selected is dark";
  act::DoubleClick(handle_, {110, 110});

  const ScreenshotOutcome outcome = WaitForOutcome();
  EXPECT_EQ(outcome.kind, ScreenshotOutcome::kFinished);
  EXPECT_EQ(outcome.code, ScreenshotOutcome::kOnClipboard);
  const platform::ImagePtr picture = platform::GetClipboard().GetImage();
  ASSERT_TRUE(picture && outcome.picture);
  ASSERT_EQ(picture->width(), 400);
  ASSERT_EQ(picture->height(), 300);
  // The picture begins at 100, 100 of the desktop: 25, 25 is desktop point 125, 125, in the blue
  // square, and 51, 75 is 151, 175, on the left side of the drawn rectangle.
  EXPECT_EQ(PixelAt(picture, {25, 25}), kBlue);
  EXPECT_EQ(PixelAt(picture, {51, 75}), ui::GetColorByName("color_toolbar_0"));
  EXPECT_EQ(PixelAt(picture, {0, 0}), kWhite) << "no frame, no handle";
  EXPECT_GT(CountPixels(picture, {200, 200, 290, 260}, [](uint32_t color) { return color != kWhite; }), 100);
  int different = 0;
  for (int y = 4; y < 296; ++y) {
    for (int x = 4; x < 396; ++x) different += PixelAt(picture, {x, y}) != PixelAt(seen, {x + 100, y + 100});
  }
  EXPECT_EQ(different, 0);
}

TEST_F(ScreenshotTest, TheSelectionIsMovedAndSizedWithinTheScreen) {
  OpenAndSelect();
  // Each step starts from the rectangle the last one left. The second would put the left side at
  // 120 - 290 = -170 and stops at 0, while the top still moves to 130. In the third the side goes
  // to the pointer, 450, not by the distance of 48. In the fourth the corner is pulled past the
  // opposite one at 450, 430, which stays and becomes the upper left.
  const struct {
    Point from, to;
    Rect expected;
  } steps[] = {{{300, 250}, {320, 260}, {120, 110, 520, 410}},  // moved
               {{300, 250}, {10, 270}, {0, 130, 400, 430}},     // one axis stops at the edge
               {{402, 280}, {450, 100}, {0, 130, 450, 430}},    // by the outer half of a handle
               {{1, 131}, {600, 500}, {450, 430, 600, 500}}};   // turned over
  for (const auto& step : steps) {
    act::Drag(handle_, step.from, step.to);
    EXPECT_EQ(tool_->GetSelectionRect(), step.expected);
  }
}

TEST_F(ScreenshotTest, UndoAndTheRightButtonTakeBackStepByStep) {
  OpenAndSelect();
  EXPECT_FALSE(tool_->FindControl("btn_undo")->IsEnabled());
  test::Click(tool_, "btn_ellipse");
  for (const int x : {150, 200, 250}) act::Drag(handle_, {x, 150}, {x + 30, 190});
  act::Drag(handle_, {20, 20}, {200, 200});  // begins outside
  act::Click(handle_, {400, 300});           // draws nothing
  EXPECT_EQ(CountDrawings(), 3u);
  test::Click(tool_, "btn_text");
  act::Click(handle_, {400, 200});
  act::Press('Z', {.ctrl = true});  // the empty box alone
  EXPECT_EQ(CountDrawings(), 3u);
  test::Click(tool_, "btn_undo");
  EXPECT_EQ(CountDrawings(), 2u);

  // The first right click takes back the selection with all its drawings; the second, with nothing
  // left, ends the tool.
  act::Click(handle_, {20, 20}, platform::Button::kRight);
  EXPECT_EQ(CountDrawings(), 0u);
  EXPECT_FALSE(test::IsShown(tool_, "toolbar"));
  act::Press(platform::kKeyReturn);  // nothing is selected
  act::Click(handle_, {20, 20}, platform::Button::kRight);
  EXPECT_EQ(WaitForOutcome().kind, ScreenshotOutcome::kCancelled);
  EXPECT_FALSE(platform::GetClipboard().GetImage());
}

TEST_F(ScreenshotTest, ATextInTheCornerStaysInsideAndKeepsEveryLine) {
  OpenAndSelect();
  test::Click(tool_, "btn_text");
  act::Click(handle_, {495, 395});
  auto* const box = tool_->FindControl<ui::TextRichEdit>("text");
  // The box counts from the selection's corner. At 395, 295 there is no room for its 80 by 40, so
  // it is pushed back to end at 400, 300.
  EXPECT_EQ(box->GetBox(), (Rect{320, 260, 400, 300}));
  for (const char* line : {"a", "", "", "b"}) {
    // Return goes before every line but the first, so four lines come out, the middle two empty.
    if (*line != 'a') act::Press(platform::kKeyReturn);
    if (*line) act::Type(line);
  }
  const Rect text = box->GetTextBox();
  EXPECT_LE(box->GetBox().bottom, 300);
  test::Click(tool_, "btn_complete");
  const platform::ImagePtr picture = WaitForOutcome().picture;
  ASSERT_TRUE(picture);
  const int height = text.height() / 4;
  for (int line = 0; line < 4; ++line) {
    const Rect row = {text.left, text.top + line * height, text.right, text.top + (line + 1) * height};
    // Only rows 0 and 3 hold a letter, and line % 3 is 0 for just these.
    EXPECT_EQ(CountPixels(picture, row, [](uint32_t color) { return color != kWhite; }) > 0, line % 3 == 0) << line;
  }
}

TEST_F(ScreenshotTest, SavingThatIsCalledOffLeavesTheToolAsItWas) {
  OpenAndSelect();
  test::Click(tool_, "btn_save");
  platform::CloseDialogs(0);
  ASSERT_TRUE(test::RunUntil([&] { return platform::IsVisible(handle_); }));
  EXPECT_EQ(tool_->GetSelectionRect(), (Rect{100, 100, 500, 400}));
  act::Press(platform::kKeyEscape);
  EXPECT_EQ(WaitForOutcome().kind, ScreenshotOutcome::kCancelled);
}

TEST_F(ScreenshotTest, IsSavedAsTheTypeThatWasChosen) {
  const test::TemporaryFolder folder;
  OpenAndSelect();
  test::Click(tool_, "btn_save");
  act::Type(folder / "shot");
  // Tab leaves the name for the list of types, and two steps down reach JPEG, which also adds the
  // ending to the name typed without one.
  for (const int key : {platform::kKeyTab, platform::kKeyDown, platform::kKeyDown}) act::Press(key);
  act::Press(platform::kKeyReturn);
  EXPECT_EQ(WaitForOutcome().code, ScreenshotOutcome::kSaved);
  EXPECT_TRUE(platform::ReadFile(folder / "shot.jpg", 1 << 20).value_or("").starts_with("\xFF\xD8"));
}

TEST_F(ScreenshotTest, KeepsTheKeysWhenAWindowOpensBelow) {
  OpenAndSelect();
  test::Click(tool_, "btn_text");
  act::Click(handle_, {300, 300});
  for (const char* word : {"one", "two", "three"}) {
    test::HostWindow::Open();
    // Keys go to the focused window, so letters typed before the focus has come back would be
    // lost.
    ASSERT_TRUE(test::RunUntil([&] { return platform::GetFocusedWindow() == handle_; }));
    act::Type(word);
  }
  EXPECT_EQ(test::TextOf(tool_, "text"), "onetwothree");
}

TEST_F(ScreenshotTest, WaitsOutALockAlsoDuringSaving) {
  OpenAndSelect();
  // The second round locks while the save dialog is open. The lock hides that, too, and the tool
  // has the focus again afterwards.
  for (const bool saving : {false, true}) {
    if (saving) test::Click(tool_, "btn_save");
    Lock();
    EXPECT_TRUE(test::GetVisibleWindows().empty());
    Unlock();
    ASSERT_TRUE(test::RunUntil([&] { return platform::GetFocusedWindow() == handle_; }));
  }
  act::Press(platform::kKeyReturn);
  const platform::ImagePtr picture = WaitForOutcome().picture;
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->width(), 400);
}

TEST_F(ScreenshotTest, DoesNotOpenWhileTheClientIsLocked) {
  Lock();
  Open();
  EXPECT_FALSE(tool_);
  EXPECT_EQ(WaitForOutcome().kind, ScreenshotOutcome::kCancelled);
}

TEST(ScreenshotStroke, ShiftMakesSquaresAndStraightLines) {
  ui::DrawInfo box = {.type = ui::DrawInfo::kRectangle};
  // The pointer is 30 to the left and 10 up. The longer way counts for both sides and the
  // directions are kept, so the square reaches 70, 70.
  ui::Stroke(&box, {100, 100}).MoveTo(&box, {70, 90}, true);
  EXPECT_EQ(box.box, (Rect{70, 70, 100, 100}));

  // The line snaps to level, upright or diagonal, whichever is nearest: 30, 10 becomes level, -5,
  // -40 upright, and 30, 20 diagonal with the longer way on both axes.
  const std::pair<Point, Point> pens[] = {
      {{130, 110}, {130, 100}}, {{95, 60}, {100, 60}}, {{130, 120}, {130, 130}}, {{130, 80}, {130, 70}}};
  for (const auto& [pointer, expected] : pens) {
    ui::DrawInfo pen = {.type = ui::DrawInfo::kFreePen};
    ui::Stroke stroke(&pen, {100, 100});
    stroke.MoveTo(&pen, {100, 100}, true);  // chooses no direction
    stroke.MoveTo(&pen, pointer, true);
    EXPECT_EQ(pen.points.back(), expected);
  }
}

TEST(ScreenshotPlacement, BarsAreOnTheMonitorWhereverTheSelectionIs) {
  // Both bars are 300 by 40. Below, the toolbar ends at the selection's right side, 1500 - 300 =
  // 1200. In the second case it would reach 790 + 6 + 40 = 836, past the monitor's 800, so it goes
  // above. In the last, 1050 - 300 = 750 lies left of the monitor and becomes 1000.
  const Rect monitor = {1000, 200, 1800, 800};
  const std::pair<Rect, Point> cases[] = {{{1100, 300, 1500, 500}, {1200, 506}},   // below
                                          {{1100, 300, 1500, 790}, {1200, 255}},   // above
                                          {monitor, {1500, 710}},                  // inside
                                          {{1010, 300, 1050, 340}, {1000, 346}}};  // at the left edge
  for (const auto& [selection, toolbar] : cases) {
    EXPECT_EQ(ui::screenshot::PlaceBars(monitor, selection, {300, 40}, {300, 40}, 1).toolbar, toolbar);
  }
}

}  // namespace
