/*
 * Checks scroll bars and the list box that they move: where the thumb stands, what pointer, wheel
 * and keys do, how layout changes range and position, and what survives when a handler destroys
 * the list or its window. The window is 200 x 100 and a bar is 12 wide, so clicks at x 194 hit the
 * bar's middle. Some scrolling slides to its goal over time, so those tests wait for the value,
 * while others compare it at once.
 */
#include <functional>
#include <memory>
#include <vector>

#include "tests/support/becomes.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/list_box.h"

namespace {

using test::SkinWindow;
using ui::Rect;
using ui::Size;
namespace act = test::act;

class ScrollingTest : public test::ToolkitTest {
 protected:
  // 20 rows of 30 pixels in 100: 500 to scroll.
  static std::string MakeList(const std::string& attributes, int rows = 20) {
    // The result has to begin with the bare VBox tag, because a test below cuts off these six
    // characters to put another control first.
    std::string skin = R"(<VBox><VListBox name="list" vscrollbar="true" )" + attributes + ">";
    for (int i = 0; i < rows; ++i) {
      skin += R"(<ListContainerElement name="row)" + std::to_string(i) + R"(" height="30" />)";
    }
    return skin + "</VListBox></VBox>";
  }
};

TEST_F(ScrollingTest, TheThumbShowsPlaceAndPart) {
  struct Case {
    const char* attributes;
    Rect thumb;
  };
  // Two buttons of 12 leave 76 of 100 pixels. With range 100 the thumb takes 76 * 100 / 200 = 38,
  // and at value 50 half of the other 38 lies above it: 12 + 19 = 31. Without a smaller
  // thumbminlength it is at least 50 long, so 26 are left to move in, and half of the huge range
  // gives 12 + 13 = 25.
  constexpr Case kCases[] = {
      // 100 * 76 / 1000 is less than the least length.
      {R"(width="12" height="100" range="900" value="900")", {0, 38, 12, 88}},
      {R"(width="12" height="100" range="100" value="50" thumbminlength="10")", {0, 31, 12, 69}},
      {R"(width="12" height="100" range="100" value="50" thumbminlength="10" showbutton1="false" showbutton2="false")",
       {0, 25, 12, 75}},
      {R"(hor="true" width="100" height="12" range="100" value="100" thumbminlength="10")", {50, 0, 88, 12}},
      {R"(width="12" height="30")", {}},               // no room between the buttons
      {R"(width="12" height="40")", {0, 12, 12, 28}},  // little room
      // As far as numbers go.
      {R"(width="12" height="100" range="2000000000" value="1000000000")", {0, 25, 12, 75}},
      {R"(width="12" height="100" value="150" range="1000")", {0, 14, 12, 64}},  // the value is within 100 first
  };
  for (const Case& one : kCases) {
    SCOPED_TRACE(one.attributes);
    // Attributes take effect in the order written, which is why the last case ends with value 100
    // and not 150.
    SkinWindow window(std::string("<Box><ScrollBar name=\"bar\" ") + one.attributes + " /></Box>");
    EXPECT_EQ(window.FindControl<ui::ScrollBar>("bar")->GetThumbRect(), one.thumb);
  }
}

TEST_F(ScrollingTest, PartsOfTheBarScrollTheBox) {
  SkinWindow window(MakeList(R"(vscrollbarstyle="showbutton1=&quot;true&quot; showbutton2=&quot;true&quot;")"));
  auto* const list = window.FindControl<ui::ListBox>("list");
  const auto y = [list] { return list->GetScrollPos().height; };
  const auto click = [&window](int place) { act::Click(window.GetHandle(), {194, place}); };
  ASSERT_EQ(list->GetScrollRange(), (Size{0, 500}));
  click(95);  // the lower button
  EXPECT_TRUE(test::Becomes([&] { return y(); }, 30));
  // At 30 the thumb covers about 13 to 63, so 80 is on the track below it and scrolls by one page
  // of 100. The buttons scroll by 30 and slide there, so their result is awaited.
  click(80);  // the track
  EXPECT_EQ(y(), 130);
  click(5);
  EXPECT_TRUE(test::Becomes([&] { return y(); }, 100));
  // The thumb takes 50 of 76 pixels; 26 are left for 500.
  act::Drag(window.GetHandle(), {194, 40}, {194, 53});
  EXPECT_EQ(y(), 350);
  // The pointer leaves the bar sideways and goes far below it, yet the thumb stays held and the
  // position stops at the end of the range.
  act::Drag(window.GetHandle(), {194, 40}, {0, 300});
  EXPECT_EQ(y(), 500);
}

TEST_F(ScrollingTest, AHeldButtonGoesOnUntilItIsReleased) {
  SkinWindow window(MakeList(R"(vscrollbarstyle="showbutton2=&quot;true&quot;")"));
  auto* const list = window.FindControl<ui::ListBox>("list");
  const auto send = [&window](platform::PointerEvent::Type type) {
    window.OnPointer({.type = type, .button = platform::Button::kLeft, .position = {194, 95}});
  };
  send(platform::PointerEvent::kDown);
  EXPECT_TRUE(test::Becomes([list] { return list->GetScrollPos().height; }, testing::Gt(60)));
  // Losing the capture must end the repeating just as a release would. The first wait lets a slide
  // that has begun run out, the second shows that nothing moves any more.
  window.OnCaptureLost();
  test::RunUntil([] { return false; }, 400);
  const int rest = list->GetScrollPos().height;
  test::RunUntil([] { return false; }, 150);
  EXPECT_EQ(list->GetScrollPos().height, rest);
}

TEST_F(ScrollingTest, WheelAndKeysScroll) {
  SkinWindow window(MakeList(""));
  auto* const list = window.FindControl<ui::ListBox>("list");
  const auto arrives = [list](int y) { return test::Becomes([list] { return list->GetScrollPos().height; }, y); };
  for (int i = 0; i < 3; ++i) window.OnWheel({.delta = -120, .position = {50, 50}});
  EXPECT_TRUE(arrives(90));
  // A full step of 120 scrolls 30 pixels, but this small delta scrolls 7, pixel for pixel.
  window.OnWheel({.delta = -7, .position = {50, 50}});  // a touch pad
  EXPECT_TRUE(arrives(97));
  window.OnWheel({.delta = 120, .position = {50, 50}});
  EXPECT_TRUE(arrives(67));
  window.OnWheel({.delta = -120, .position = {50, 50}});
  // The wheel's slide from 67 to 97 is still under way when the page of 100 is added, so at least
  // 167 is reached. What remained of the slide must not go on afterwards.
  list->SendEvent(ui::kEventKeyDown, 0, 0, platform::kKeyPageDown);  // what is scrolled by hand stays there
  const int y = list->GetScrollPos().height;
  EXPECT_GE(y, 167);
  test::RunUntil([] { return false; }, 300);
  EXPECT_EQ(list->GetScrollPos().height, y);
  act::Pan(window.GetHandle(), {50, 20}, {50, 80});
  EXPECT_EQ(list->GetScrollPos().height, y - 60);
}

TEST_F(ScrollingTest, ContentIsPaintedAndHitWhereItIsScrolledTo) {
  SkinWindow window(R"(<VBox bkcolor="green"><Control height="10" /><VListBox name="list" vscrollbar="true">
      <Control name="a" height="80" bkcolor="red" /><Control name="b" height="80" bkcolor="blue" />
      <Control name="float" float="true" width="10" height="10" bkcolor="blue" /></VListBox></VBox>)");
  // The list begins at y 10, so the first control now covers -50 to 30 and the second 30 to 110.
  // The floating one does not scroll and stays at 10 to 20.
  window.FindControl<ui::ListBox>("list")->SetScrollPosY(60);
  const platform::ImagePtr picture = act::Grab(window.GetHandle());
  EXPECT_EQ(test::PixelAt(picture, {50, 9}), 0xFF00FF00);  // clipped
  EXPECT_EQ(test::PixelAt(picture, {50, 29}), 0xFFFF0000);
  EXPECT_EQ(test::PixelAt(picture, {50, 30}), 0xFF0000FF);
  EXPECT_EQ(test::PixelAt(picture, {5, 15}), 0xFF0000FF);
  EXPECT_EQ(window.FindControlAtPoint({50, 29})->GetName(), "a");
  EXPECT_EQ(window.FindControlAtPoint({50, 30})->GetName(), "b");
  EXPECT_EQ(window.FindControlAtPoint({5, 15})->GetName(), "float");
  EXPECT_EQ(window.FindControl("b")->GetPosWithScrollOffset(), (Rect{0, 30, 200, 110}));
}

TEST_F(ScrollingTest, TheRowUnderThePointerIsHot) {
  SkinWindow window(MakeList(""));
  act::Move(window.GetHandle(), {50, 10});
  EXPECT_EQ(window.FindControl("row0")->GetState(), ui::kStateHot);
  // Two rows of 30 pass under a pointer that does not move, so the hot state must be worked out
  // anew by the scrolling itself.
  window.FindControl<ui::ListBox>("list")->SetScrollPosY(60);
  EXPECT_EQ(window.FindControl("row0")->GetState(), ui::kStateNormal);
  EXPECT_EQ(window.FindControl("row2")->GetState(), ui::kStateHot);
}

TEST_F(ScrollingTest, BarsComeAndGoWithTheContent) {
  SkinWindow window(MakeList(R"(scrollbarfloat="false")", 3));
  auto* const list = window.FindControl<ui::ListBox>("list");
  std::string heard;
  for (const auto& [type, word] : {std::pair(ui::kEventScrollAppear, "+"), std::pair(ui::kEventScrollDisappear, "-")}) {
    list->AttachEvent(type, [&heard, word](const ui::EventArgs&) { return !(heard += word).empty(); });
  }
  EXPECT_EQ(window.PosOf("row0").width(), 200);
  window.FindControl("row0")->SetFixedHeight(90);
  window.Layout();
  EXPECT_EQ(list->GetScrollRange().height, 50);
  EXPECT_EQ(window.PosOf("row0").width(), 188);
  list->SetScrollPosY(50);
  // The content shrinks from 150 to 120, so the range is 20 and the position 50 has to be pulled
  // back to it.
  window.FindControl("row0")->SetFixedHeight(60);
  window.Layout();
  EXPECT_EQ(list->GetScrollPos().height, 20);
  window.FindControl("row0")->SetFixedHeight(30);
  window.Layout();
  EXPECT_EQ(list->GetScrollPos(), Size());
  EXPECT_EQ(window.PosOf("row0").width(), 200);
  // The appear event comes twice before the bar goes once, so a listener must not count on the two
  // taking turns.
  EXPECT_EQ(heard, "++-");
}

TEST_F(ScrollingTest, AtTheEndItStaysThere) {
  SkinWindow window(MakeList(R"(holdend="true")"));
  auto* const list = window.FindControl<ui::ListBox>("list");
  const auto add = [&] {
    auto* const row = new ui::ListContainerElement;
    row->SetFixedHeight(40);
    list->Add(row);
    window.Layout();
  };
  add();
  EXPECT_EQ(list->GetScrollPos().height, 0);
  // Adding a row above left the position at 0, as the list was not at its end. From here the
  // position is 540 at once while the rows slide after it, and the next row of 40 takes it along
  // to 580.
  list->EndDown();
  EXPECT_EQ(list->GetScrollPos().height, 540);
  EXPECT_LT(window.FindControl("row19")->GetScrollOffset().y, 540);  // slides there
  EXPECT_TRUE(test::Becomes([&] { return window.FindControl("row19")->GetScrollOffset().y; }, 540));
  add();
  EXPECT_EQ(list->GetScrollPos().height, 580);
}

TEST_F(ScrollingTest, AHiddenBarShowsUnderThePointer) {
  SkinWindow window("<VBox><Control name=\"above\" height=\"20\" />" +
                    MakeList(R"(defaultdisplayscrollbar="false")").substr(6));
  const ui::ScrollBar* const bar = window.FindControl<ui::ListBox>("list")->GetVerticalScrollBar();
  act::Move(window.GetHandle(), window.CenterOf("above"));
  EXPECT_FALSE(bar->IsVisible());
  act::Move(window.GetHandle(), {50, 60});
  EXPECT_TRUE(bar->IsVisible());
  act::Move(window.GetHandle(), {194, 60});
  EXPECT_TRUE(bar->IsVisible());
  // The drag begins on the bar and ends over the control above the list, so the bar must hide on
  // release although it was held.
  act::Drag(window.GetHandle(), {194, 40}, {194, 5});  // released outside
  EXPECT_FALSE(bar->IsVisible());
}

// Who is destroyed in which event. The address sanitizer sees whoever touches it afterwards.
TEST_F(ScrollingTest, CallbacksDestroyWhatCallsThem) {
  using Window = std::unique_ptr<SkinWindow>;
  const struct {
    const char* name;
    std::function<void(SkinWindow*)> scroll;
    std::vector<ui::EventType> events;  // that come of it, some of them later
  } ways[] = {
      {"wheel",
       [](SkinWindow* window) {
         window->OnWheel({.delta = -120, .position = {50, 50}});
       },
       {ui::kEventScrollChange}},
      {"thumb",
       [](SkinWindow* window) {
         act::Drag(window->GetHandle(), {194, 20}, {194, 99});
       },
       {ui::kEventScrollChange, ui::kEventScrollDownOver}},
      {"track",
       [](SkinWindow* window) {
         act::Click(window->GetHandle(), {194, 90});
       },
       {ui::kEventScrollChange}},
      {"layout",
       [](SkinWindow* window) {
         // The bar is there already with 20 rows, but the larger range raises the appear event
         // again.
         window->FindControl("row0")->SetFixedHeight(900);
         window->Layout();
       },
       {ui::kEventScrollAppear}},
      {"end",
       [](SkinWindow* window) { window->FindControl<ui::ListBox>("list")->EndDown(); },
       {ui::kEventScrollChange, ui::kEventScrollDownOver}},
  };
  const std::vector<std::pair<const char*, std::function<void(Window&)>>> acts = {
      {"the list",
       [](Window& window) {
         ui::Control* const list = window->FindControl("list");
         list->GetParent()->SetDelayedDestroy(false);
         list->GetParent()->Remove(list);
       }},
      {"the window", [](Window& window) { window.reset(); }},
  };
  for (const auto& [way, scroll, events] : ways) {
    for (const ui::EventType type : events) {
      for (const auto& [name, destroy] : acts) {
        SCOPED_TRACE(name + std::string(" in event ") + std::to_string(type) + " of " + way);
        auto window = std::make_unique<SkinWindow>(MakeList(R"(holdend="true")"));
        bool called = false;
        // A new window for each way, event and act, so only the event under test destroys
        // anything.
        window->FindControl("list")->AttachEvent(type, [&](const ui::EventArgs&) {
          if (!std::exchange(called, true)) destroy(window);
          return true;
        });
        // The window may be gone before this returns, or the event may come later, hence the wait
        // below.
        scroll(window.get());
        EXPECT_TRUE(test::RunUntil([&called] { return called; }));
      }
    }
  }
}

}  // namespace
