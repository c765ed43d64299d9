/*
 * Tests windows that load their skin from a file by themselves: how they open and close, what
 * their frame and caption do, and how they follow the scale of the monitor. TestWindow names the
 * skin, runs a hook while it is being set up and counts its living objects. Nobody deletes such an
 * object: it goes by itself after its window has ended, so the tests hold plain pointers and must
 * not use them after that. Points inside a window and its outer rectangle include the shadow, 13
 * pixels at every side.
 */
#include "ui/framework/window_impl_base.h"

#include <memory>
#include <vector>

#include "platform/base/run_loop.h"
#include "platform/base/task_runner.h"
#include "platform/window/dialogs.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/label.h"

namespace {

namespace act = test::act;
using platform::HitArea;

// The title row has both kinds of control that the hit tests need: the label and the one with
// mouse="false" leave their place to the caption, while the buttons keep theirs. The row below
// mixes text, an image and fixed sizes, which gives the comparison of scales something to differ
// in.
constexpr char kSkin[] = R"(<Window size="300,200" mininfo="120,100" sizebox="4,4,4,4" caption="0,0,0,40">
    <VBox bkcolor="green"><HBox height="40"><Label name="title" text="Title" width="100" /><Control mouse="false" />
    <Button name="minbtn" width="30" height="30" /><Button name="maxbtn" width="30" height="30" /><Button name="closebtn" width="30" height="30" /></HBox>
    <HBox padding="10,10,10,10" childmargin="5"><Button text="OK" class="square" /><Label text="你好" font="1" />
    <Control name="rest" bkimage="dot.svg" /></HBox></VBox></Window>)";

class TestWindow : public ui::WindowImplBase {
 public:
  explicit TestWindow(const std::string& file = "test.xml") : file_(file) { ++living; }
  ~TestWindow() override { --living; }
  std::string GetWindowClassName() const override { return "TestWindow"; }
  std::string GetSkinFolder() const override { return "test"; }
  std::string GetSkinFile() const override { return file_; }
  void InitWindow() override {
    if (init) init(this);
  }

  // Runs inside Create, and may even destroy the window there.
  std::function<void(TestWindow*)> init;
  // Back at 0 only when the windows have deleted themselves.
  static inline int living = 0;

 private:
  const std::string file_;
};

class WindowImplBaseTest : public test::ToolkitTest {
 protected:
  WindowImplBaseTest() {
    WriteResource("test/test.xml", kSkin);
    WriteResource("test/dot.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20">
        <circle cx="10" cy="10" r="10" fill="#0000FF"/></svg>)");
  }
  // Runs before the base class shuts the framework down, so a window that was left open is noticed
  // here.
  ~WindowImplBaseTest() override { EXPECT_EQ(TestWindow::living, 0); }

  // The 10 by 10 pixels do not last: the window takes its size from the skin. Null if it could not
  // be created.
  static TestWindow* Open(platform::WindowOptions options = {.rect = {100, 100, 110, 110}}) {
    auto* const window = new TestWindow;
    if (!window->Create(options)) return nullptr;
    platform::ShowWindow(window->GetHandle(), platform::Show::kNormal);
    act::Settle();
    return window;
  }
  static ui::Point CenterOf(const ui::Window& window, const char* name) {
    const ui::Rect rect = window.FindControl(name)->GetPos();
    return {(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
  }
};

TEST_F(WindowImplBaseTest, OpensFromItsSkinAndClosesByItsButtons) {
  TestWindow* const window = Open();
  ASSERT_TRUE(window);
  const platform::WindowId id = window->GetHandle();
  // 100 and the shadow of 13 make 113; the size is the 300 by 200 of the skin.
  EXPECT_EQ(window->GetPos(), (ui::Rect{113, 113, 413, 313}));
  platform::SetRect(id, {0, 0, 20, 20});
  // The least size of 120 by 100 holds without the shadow, which adds 26 each way.
  EXPECT_EQ(window->GetPos(true), (ui::Rect{0, 0, 146, 126}));
  platform::SetRect(id, {0, 0, 400, 300});
  act::Settle();
  act::Click(id, CenterOf(*window, "maxbtn"));
  EXPECT_EQ(platform::GetState(id), platform::WindowState::kMaximized);
  int code = 0;
  // Reads the code during the event, because the object is gone once the click has been handled.
  window->AttachWindowClose([&code, window](const ui::EventArgs&) { return (code = window->GetCloseCode()) > 0; });
  act::Click(id, CenterOf(*window, "closebtn"));
  EXPECT_EQ(code, 1);
  EXPECT_FALSE(platform::IsWindow(id));
  EXPECT_EQ(TestWindow::living, 0);
}

// The creator still holds the object when Create returns, and finds it gone a moment later.
TEST_F(WindowImplBaseTest, EndsByItselfWhenItCannotBeCreated) {
  WriteResource("test/broken.xml", "<Window><VBox></Window>");
  // A file that is not there, one that cannot be parsed, and a window that is destroyed while it
  // is being set up.
  const std::vector<std::pair<const char*, std::function<void(TestWindow*)>>> cases = {
      {"missing.xml", {}},
      {"broken.xml", {}},
      {"test.xml", [](TestWindow* window) { window->Destroy(); }},
  };
  for (const auto& [file, init] : cases) {
    SCOPED_TRACE(file);
    auto* const window = new TestWindow(file);
    window->init = init;
    int ends = 0;
    window->AttachWindowClose([&ends](const ui::EventArgs&) { return ++ends > 0; });
    EXPECT_EQ(window->Create({.rect = {0, 0, 10, 10}}), 0u);
    // The object can still be asked, because it is deleted only by the loop that runs below.
    EXPECT_EQ(window->GetHandle(), 0u);
    // The close event comes although there never was a window to use, and only once.
    EXPECT_EQ(ends, 1);
    platform::RunLoop loop;
    platform::TaskRunner::Current()->Post([&loop] {  // behind what the window has posted; a timer may overtake that
      platform::CloseDialogs(0);                     // the message
      loop.Quit();
    });
    loop.Run();
    EXPECT_EQ(TestWindow::living, 0);
  }
}

TEST_F(WindowImplBaseTest, FrameAndCaptionMoveTheWindow) {
  TestWindow* const window = Open();
  ASSERT_TRUE(window);
  // The shadow takes 13 pixels at every side.
  const std::vector<std::pair<ui::Point, HitArea>> cases = {
      {{5, 100}, HitArea::kClient},    {{13, 100}, HitArea::kLeft},
      {{16, 100}, HitArea::kLeft},     {{17, 100}, HitArea::kClient},
      {{13, 13}, HitArea::kTopLeft},   {{100, 16}, HitArea::kTop},
      {{312, 14}, HitArea::kTopRight}, {{312, 100}, HitArea::kRight},
      {{320, 100}, HitArea::kClient},  {{14, 212}, HitArea::kBottomLeft},
      {{100, 212}, HitArea::kBottom},  {{312, 212}, HitArea::kBottomRight},
      {{100, 5}, HitArea::kClient},    {{100, 220}, HitArea::kClient},
      {{50, 33}, HitArea::kCaption},   {CenterOf(*window, "minbtn"), HitArea::kClient},
      {{150, 33}, HitArea::kCaption},  {{150, 53}, HitArea::kClient},
  };
  // Without its shadow the window covers 13 to 312 across and 13 to 212 down. The sizebox of 4
  // makes the columns 13 to 16 the left edge, and 17 is inside. The caption of 40 ends before row
  // 53. The shadow itself, as at {5, 100}, is no edge to pull at.
  for (const auto& [point, area] : cases) EXPECT_EQ(window->HitTest(point), area) << point.x << "," << point.y;
  act::Drag(window->GetHandle(), {50, 33}, {80, 53});
  // The pointer went 30 to the right and 20 down, and so did the window, which keeps its 326 by
  // 226 pixels.
  EXPECT_EQ(window->GetPos(true), (ui::Rect{130, 120, 456, 346}));
  platform::ShowWindow(window->GetHandle(), platform::Show::kMaximized);
  act::Settle();
  // A maximized window has no edge to resize it by, but keeps its caption.
  EXPECT_EQ(window->HitTest({13, 100}), HitArea::kClient);
  EXPECT_EQ(window->HitTest({50, 33}), HitArea::kCaption);
  window->Destroy();
}

TEST_F(WindowImplBaseTest, ADoubleClickOnTheTitleEnlargesOnlyWhatHasAFrame) {
  for (const bool has_frame : {false, true}) {
    // Replaces the skin that the fixture wrote, and the next Open reads the new one.
    WriteResource("test/test.xml", std::string(R"(<Window size="300,200" caption="0,0,0,40")") +
                                       (has_frame ? R"( sizebox="4,4,4,4")" : "") + "><VBox /></Window>");
    TestWindow* const window = Open();
    ASSERT_TRUE(window);
    act::DoubleClick(window->GetHandle(), {100, 30});
    EXPECT_EQ(platform::GetState(window->GetHandle()) == platform::WindowState::kMaximized, has_frame);
    window->Destroy();
  }
}

TEST_F(WindowImplBaseTest, NoWindowIsMadeLargerThanTheScreen) {
  WriteResource("test/test.xml", R"(<Window size="300,200" mininfo="5000,100" sizebox="4,4,4,4"><VBox /></Window>)");
  TestWindow* const window = Open();
  ASSERT_TRUE(window);
  // The skin asks for at least 5000 pixels, but the window ends up as wide as the work area,
  // shadow included.
  EXPECT_EQ(window->GetPos(true).width(), platform::GetMonitors().front().work_area.width());
  window->Destroy();
}

// A window that moved to another scale looks like one that was opened there.
TEST_F(WindowImplBaseTest, FollowsTheScaleOfItsMonitor) {
  TestWindow* const moving = Open();
  // Goes up and down and comes to 120, 192 and 96 twice, so that a rounding error carried from one
  // step to the next would show.
  for (const int dpi : {120, 144, 192, 96, 192, 120, 96}) {
    SCOPED_TRACE(dpi);
    act::SetDpi(dpi);
    TestWindow* const opened = Open();
    ASSERT_TRUE(opened);
    // At 120 the 300 by 200 become 375 by 250, while the shadow stays at 13.
    EXPECT_EQ(opened->GetPos(), (ui::Rect{113, 113, 113 + 300 * dpi / 96, 113 + 200 * dpi / 96}));
    EXPECT_EQ(moving->GetPos(), opened->GetPos());
    const platform::ImagePtr expected = act::Grab(opened->GetHandle()), picture = act::Grab(moving->GetHandle());
    // The sizes have to agree first, since memcmp reads both pictures by the size of one.
    ASSERT_EQ(picture->width(), expected->width());
    ASSERT_EQ(picture->height(), expected->height());
    EXPECT_EQ(memcmp(picture->pixels(), expected->pixels(), picture->width() * picture->height() * 4), 0);
    opened->Destroy();
  }
  moving->Destroy();
}

TEST_F(WindowImplBaseTest, StaysOnItsScreenAtEveryScaleAndFindsBack) {
  const ui::Rect screen = platform::GetMonitors().front().work_area;
  TestWindow* const window = Open();
  const platform::WindowId id = window->GetHandle();
  platform::ShowWindow(id, platform::Show::kNormal);
  const ui::Rect chosen = {200, 150, 750, 600};
  platform::SetRect(id, chosen);
  act::Settle();
  for (const int dpi : {192, 120, 288}) {
    act::SetDpi(dpi);
    // A rectangle that equals its intersection with the screen lies inside it.
    EXPECT_EQ(platform::Intersect(platform::GetRect(id), screen), platform::GetRect(id)) << dpi;
  }
  act::SetDpi(96);
  // Exactly the old place, so what was cut down to fit the screen at a large scale has not
  // replaced what was chosen.
  EXPECT_EQ(platform::GetRect(id), chosen);

  platform::ShowWindow(id, platform::Show::kMaximized);
  act::Settle();
  // The scale also changes while the window is maximized, and that must not touch the place it is
  // restored to.
  for (const int dpi : {192, 96, 144}) {
    act::SetDpi(dpi);
    EXPECT_EQ(platform::GetState(id), platform::WindowState::kMaximized);
    EXPECT_EQ(platform::GetRect(id), screen);
  }
  act::SetDpi(96);
  platform::ShowWindow(id, platform::Show::kRestore);
  act::Settle();
  EXPECT_EQ(platform::GetRect(id), chosen);
  window->Destroy();
}

TEST_F(WindowImplBaseTest, TheUsersScaleWins) {
  // 120 is taken and wins over the monitor's 144. 500 is not used and gives 96, which stays as
  // well. 0 means no choice, so the window follows the monitor to 144 and then 192; as the last
  // case it also leaves no choice behind.
  for (const auto& [chosen, dpi] : std::vector<std::pair<int, int>>{{120, 120}, {500, 96}, {0, 144}}) {
    act::SetDpi(144);
    ui::SetDpiOverride(chosen);
    TestWindow* const window = Open();
    EXPECT_EQ(window->GetDpi(), dpi);
    act::SetDpi(192);
    EXPECT_EQ(window->GetDpi(), chosen ? dpi : 192);
    window->Destroy();
  }
}

}  // namespace
