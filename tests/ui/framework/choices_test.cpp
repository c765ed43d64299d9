/*
 * Builds small windows from inline markup and checks tab box, progress bar, slider and combo by
 * their state, their events and their pixels. Tab box and combo report a choice with the old index
 * in lparam and the new one in wparam, which the tests record as "old>new". Several tests destroy
 * a control or its window while it is reporting an event or has its list open. The combo tests
 * share a window that OpenWindow can replace, and tell from the focused window whether the list is
 * open.
 */
#include <memory>
#include <vector>

#include "tests/support/becomes.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/combo.h"
#include "ui/framework/progress.h"
#include "ui/framework/tab_box.h"

namespace {

using test::SkinWindow;
using ui::Rect;
namespace act = test::act;

class TabBoxTest : public test::ToolkitTest {
 protected:
  // Names of the pages, "*": the selected one. What is seen follows it.
  static std::string GetPages(const ui::TabBox& tabs) {
    std::string pages;
    for (int i = 0; i < tabs.GetCount(); ++i) {
      const ui::Control* const page = tabs.GetItemAt(i);
      const bool selected = i == tabs.GetCurSel();
      // Visibility, opacity and mouse input must all agree with the selection. During a slide the
      // leaving page is still partly opaque, so a test has to wait for the end before it calls
      // this.
      EXPECT_EQ(page->IsVisible() && page->GetAlpha() > 0 && page->IsMouseEnabled(), selected) << page->GetName();
      pages += page->GetName() + (selected ? "*" : "");
    }
    return pages;
  }
};

TEST_F(TabBoxTest, OnePageIsShown) {
  SkinWindow window(R"(<TabBox name="tabs" selectedid="2"><VBox name="a" visible="false" /><VBox name="b" />
      <VBox name="c"><Button name="button" width="50" height="50" /></VBox><Control name="d" /></TabBox>)");
  ui::TabBox& tabs = *window.FindControl<ui::TabBox>("tabs");
  // The attribute counts from one and SelectItem from zero: selectedid="2" is b, at index 1.
  EXPECT_EQ(GetPages(tabs), "ab*cd");
  std::string heard;
  tabs.AttachSelect([&heard](const ui::EventArgs& args) {
    heard += std::to_string(args.lparam) + ">" + std::to_string(args.wparam) + " ";
    return true;
  });
  EXPECT_TRUE(tabs.SelectItem(2));
  // Choosing the current page again succeeds but raises no event, while an index out of range
  // fails and changes nothing.
  EXPECT_TRUE(tabs.SelectItem(2));
  EXPECT_FALSE(tabs.SelectItem(4));
  EXPECT_FALSE(tabs.SelectItem(-1));
  EXPECT_EQ(GetPages(tabs), "abc*d");
  // The pages share one area and need positions before a point can be looked up. The button is
  // found because hidden pages do not take the hit.
  window.Layout();
  EXPECT_EQ(window.FindControlAtPoint({1, 1})->GetName(), "button");
  auto* const first = new ui::Control;
  first->SetName("x");
  tabs.AddAt(first, 0);
  // The selection stays with the page, not the index: c moves from 2 to 3 here and back to 2 when
  // a is removed.
  EXPECT_EQ(GetPages(tabs), "xabc*d");
  tabs.RemoveAt(1);
  EXPECT_EQ(GetPages(tabs), "xbc*d");
  tabs.Remove(tabs.GetItemAt(2));
  // Removing the selected page selects the first one, not a neighbour.
  EXPECT_EQ(GetPages(tabs), "x*bd");
  tabs.RemoveAll();
  EXPECT_EQ(tabs.GetCurSel(), -1);
  // Just the one real choice was reported. Adding and removing pages changed the selected index
  // without an event.
  EXPECT_EQ(heard, "1>2 ");
}

TEST_F(TabBoxTest, PagesSlide) {
  SkinWindow window(R"(<TabBox name="tabs" fadeswitch="true"><Control name="a" bkcolor="red" />
      <Control name="b" bkcolor="blue" /><Control name="c" bkcolor="green" /></TabBox>)");
  ui::TabBox& tabs = *window.FindControl<ui::TabBox>("tabs");
  ui::Control *const a = window.FindControl("a"), *const c = window.FindControl("c");
  tabs.SelectItem(2);
  EXPECT_LT(c->GetRenderOffset().x, 0);  // comes from the right
  EXPECT_GE(a->GetRenderOffset().x, 0);
  EXPECT_TRUE(test::Becomes([c] { return c->GetRenderOffset().x; }, 0));
  EXPECT_TRUE(test::Becomes([a] { return a->GetAlpha(); }, 0));
  EXPECT_EQ(GetPages(tabs), "abc*");
  // Each choice interrupts the slide before it, so pages are caught halfway in and out. The last
  // choice has to win.
  tabs.SelectItem(0);
  tabs.SelectItem(1);
  tabs.SelectItem(0);  // before the others have arrived
  // The sum reaches 0 when both pages have faded out.
  EXPECT_TRUE(test::Becomes([&] { return c->GetAlpha() + tabs.GetItemAt(1)->GetAlpha(); }, 0));
  // The condition is never true, so this just runs the message loop for 300 ms, time for a
  // leftover animation to disturb the result.
  test::RunUntil([] { return false; }, 300);
  EXPECT_EQ(GetPages(tabs), "a*bc");
  EXPECT_EQ(test::PixelAt(act::Grab(window.GetHandle()), {100, 50}), 0xFFFF0000);
}

// In the event that tells of the new page.
TEST_F(TabBoxTest, ACallbackMayDestroyIt) {
  // The page changes with and without an animation, and the event has to survive the loss of its
  // sender either way.
  for (const char* fades : {"true", "false"}) {
    auto window = std::make_unique<SkinWindow>(std::string(R"(<TabBox name="tabs" fadeswitch=")") + fades +
                                               R"("><Control /><Control /></TabBox>)");
    auto* const tabs = window->FindControl<ui::TabBox>("tabs");
    tabs->AttachSelect([&window](const ui::EventArgs&) {
      // The running callback belongs to the tab box that goes away with the window, so nothing
      // captured may be used after this line.
      window.reset();
      return true;
    });
    // SelectItem still has to return true after its own object is gone. From here on tabs dangles.
    EXPECT_TRUE(tabs->SelectItem(1));
    EXPECT_FALSE(window);
  }
}

class ProgressTest : public test::ToolkitTest {};

TEST_F(ProgressTest, FillsUpToItsValue) {
  struct Case {
    const char* attributes;
    Rect filled;
    double value;
  };
  // The filled part is (value - min) / (max - min) of the length: 150 in 100 to 300 is a quarter,
  // 50 of 200 pixels. Upright bars fill from the bottom, so 30 of 100 starts at 70. Values are
  // clamped, but not before the whole markup is read: the 150 written ahead of max="300" survives.
  // An empty range acts as 0 to 1, so 3 becomes 1 and fills the bar.
  constexpr Case kCases[] = {
      {R"(width="200" value="25")", {0, 0, 50, 12}, 25},
      {R"(hor="false" width="10" height="100" value="30")", {0, 70, 10, 100}, 30},
      {R"(value="150" max="100")", {0, 0, 200, 12}, 100},
      {R"(value="150" max="300" min="100")", {0, 0, 50, 12}, 150},
      {R"(min="0" max="0" value="-3")", {0, 0, 0, 12}, 0},
      {R"(max="0" value="3")", {0, 0, 200, 12}, 1},
  };
  for (const Case& one : kCases) {
    SCOPED_TRACE(one.attributes);
    SkinWindow window(std::string("<Box><Progress name=\"bar\" ") + one.attributes + " /></Box>");
    EXPECT_EQ(window.FindControl<ui::Progress>("bar")->GetProgressPos(), one.filled);
    EXPECT_EQ(window.FindControl<ui::Progress>("bar")->GetValue(), one.value);
  }
}

TEST_F(ProgressTest, PaintsColorPictureAndArc) {
  WriteResource("halves.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="100" height="10">
      <rect width="50" height="10" fill="#FF0000"/><rect x="50" width="50" height="10" fill="#0000FF"/></svg>)");
  SkinWindow window(R"(<VBox bkcolor="green"><Progress width="100" value="50" progresscolor="red" />
      <Progress width="100" height="10" value="60" progressimage="halves.svg" isstretchfore="false" />
      <Progress width="100" height="10" value="60" progressimage="halves.svg" />
      <Progress width="30" height="30" value="50" roundprogress="true" roundprogresscolor="red" /></VBox>)");
  const platform::ImagePtr picture = act::Grab(window.GetHandle());
  // The bars lie at heights 0 to 12, 12 to 22 and 22 to 32, the circle from 32 to 62. At 60
  // percent the unstretched picture is cut at 60 and still changes colour at 50; the stretched one
  // is squeezed into 60 pixels and changes at 30. Green is the background showing through.
  const std::vector<std::pair<platform::Point, uint32_t>> points = {
      {{49, 6}, 0xFFFF0000},  {{50, 6}, 0xFF00FF00},  {{48, 17}, 0xFFFF0000},
      {{52, 17}, 0xFF0000FF}, {{61, 17}, 0xFF00FF00}, {{28, 27}, 0xFFFF0000},
      {{32, 27}, 0xFF0000FF}, {{61, 27}, 0xFF00FF00}, {{0, 47}, 0xFF00FF00},
  };
  for (const auto& [point, color] : points) {
    EXPECT_EQ(test::PixelAt(picture, point), color) << point.x << "," << point.y;
  }
  // Smoothing may mix the colour at the rim, so only the red channel is tested, and with some
  // room.
  EXPECT_GT(test::PixelAt(picture, {29, 47}) >> 16 & 0xFF, 200u);  // the right half of the circle
}

TEST_F(ProgressTest, ASliderFollowsThePointer) {
  SkinWindow window(R"(<VBox><Slider name="slider" width="110" step="20" bkcolor="red" /><Slider name="upright"
      hor="false" width="10" height="80" /><Control name="rest" /></VBox>)");
  auto* const slider = window.FindControl<ui::Slider>("slider");
  std::vector<double> told;
  slider->AttachEvent(ui::kEventValueChange, [&](const ui::EventArgs&) {
    told.push_back(slider->GetValue());
    return true;
  });
  const platform::WindowId id = window.GetHandle();
  // The thumb is 10 wide, which leaves 100 pixels of travel for 110 of width: a pointer at 55
  // means 50.
  act::Drag(id, {5, 5}, {55, 5});
  // The pointer leaves the slider, which goes on following it and stops at 100.
  act::Drag(id, {55, 5}, {190, 90});
  act::Click(id, {30, 5});  // beside the thumb
  act::Wheel(id, {30, 5}, 120);
  // A notch of the wheel moves by the step of 20: up from 25 to 45, then down to 25 and 5, and the
  // last one stops at 0.
  for (int i = 0; i < 3; ++i) act::Wheel(id, {30, 5}, -120);
  EXPECT_EQ(told, (std::vector<double>{50, 100, 25, 45, 25, 5, 0}));
  auto* const upright = window.FindControl<ui::Slider>("upright");
  // Even at 0 the fill reaches the middle of the thumb, 5 pixels from the end.
  EXPECT_EQ(upright->GetProgressPos(), (Rect{0, 75, 10, 80}));
  // The 12 is the height of the slider above, as the points are relative to the window.
  act::Drag(id, {5, 12 + 75}, {5, 12 + 5});
  EXPECT_EQ(upright->GetValue(), 100);
}

class ComboTest : public test::ToolkitTest {
 protected:
  ComboTest() { OpenWindow(); }
  // May be called again within a test: the new window exists before the assignment destroys the
  // old one, and combo_ is then set anew. heard_ is not cleared.
  void OpenWindow() {
    std::string items;
    for (int i = 0; i < 20; ++i) {
      items += FormatRow(i);
    }
    window_ = std::make_unique<SkinWindow>(
        R"(<VBox name="root"><Combo name="combo" width="120" height="30" dropboxsize="0,90">)" + items +
        "</Combo><Control name=\"rest\" /></VBox>");
    combo_ = window_->FindControl<ui::Combo>("combo");
    combo_->AttachSelect([this](const ui::EventArgs& args) {
      heard_ += std::to_string(args.lparam) + ">" + std::to_string(args.wparam) + " ";
      return true;
    });
  }
  // Name and text both carry the index, so a test can find a row by number and read the choice
  // from the combo's text.
  static std::string FormatRow(int i) {
    const std::string number = std::to_string(i);
    return "<ListContainerElement name=\"row" + number + "\" text=\"" + number + "\" height=\"20\" />";
  }
  // The click toggles: with the list already open it closes it, and the result is 0.
  platform::WindowId OpenList() {
    act::Click(window_->GetHandle(), {10, 10});
    return GetList();
  }
  // The list's window, which lies below the combo. 0: closed.
  platform::WindowId GetList() const {
    // Relies on an open list having the focus and on the main window getting it back when the list
    // closes.
    const platform::WindowId id = platform::GetFocusedWindow();
    return id == window_->GetHandle() ? 0 : id;
  }

  std::unique_ptr<SkinWindow> window_;
  ui::Combo* combo_ = nullptr;
  std::string heard_;
};

TEST_F(ComboTest, AClickInTheListChooses) {
  const platform::WindowId list = OpenList();
  ASSERT_TRUE(list);
  EXPECT_EQ(platform::GetRect(list), (Rect{0, 30, 120, 120}));
  // Rows are 20 high, so 25 lies in the second one, index 1.
  act::Click(list, {10, 25});
  EXPECT_EQ(combo_->GetText(), "1");
  EXPECT_EQ(heard_, "-1>1 ");
  EXPECT_FALSE(platform::IsWindow(list));
  // Once the list is closed, its rows belong to the combo's own window.
  EXPECT_EQ(window_->FindControl("row1")->GetWindow(), window_.get());
  EXPECT_TRUE(OpenList());
  EXPECT_FALSE(OpenList());  // the second click closes
}

TEST_F(ComboTest, KeysChooseAndEscapeTakesBack) {
  combo_->SelectItem(3);
  const platform::WindowId list = OpenList();
  // Drops whatever the choice of row 3 reported, so that just the keys are recorded.
  heard_.clear();
  act::Press(platform::kKeyEnd);
  EXPECT_EQ(combo_->GetCurSel(), 19);
  EXPECT_EQ(GetList(), list);
  // Twenty rows need 400 pixels and the list has 90, so the last row is in view only if the key
  // has also scrolled.
  EXPECT_EQ(window_->FindControl("row19")->GetPosWithScrollOffset().bottom, 88);  // in view
  act::Press(platform::kKeyEscape);
  // The End key chooses at once and leaves the list open. Escape goes back to row 3 as a choice of
  // its own, so listeners hear of both.
  EXPECT_EQ(heard_, "3>19 19>3 ");
  EXPECT_FALSE(platform::IsWindow(list));
  // Unlike the tab box, which refuses an index past the end, the combo takes its last row.
  combo_->SelectItem(99);
  EXPECT_EQ(combo_->GetCurSel(), 19);
  EXPECT_TRUE(combo_->Remove(window_->FindControl("row19")));
  // When the selected last row goes, the one before it is selected.
  EXPECT_EQ(combo_->GetText(), "18");
  combo_->SetFocus();
  act::Press(platform::kKeySpace);
  EXPECT_TRUE(GetList());
}

// While the list is open. The address sanitizer sees whoever touches what is gone.
TEST_F(ComboTest, WhatGoesTakesTheListWithIt) {
  const std::vector<std::pair<const char*, std::function<void()>>> acts = {
      {"the combo", [this] { combo_->GetParent()->Remove(combo_); }},
      {"the combo at once",
       [this] {
         // With delayed destruction off, the combo is destroyed inside Remove, while its list is
         // still open.
         combo_->GetParent()->SetDelayedDestroy(false);
         combo_->GetParent()->Remove(combo_);
       }},
      {"an item", [this] { combo_->Remove(window_->FindControl("row0")); }},
      {"all items", [this] { combo_->RemoveAll(); }},
      {"the window", [this] { window_.reset(); }},
  };
  for (const bool in_event : {false, true}) {
    for (const auto& [name, destroy] : acts) {
      SCOPED_TRACE(name + std::string(in_event ? " in a choice" : ""));
      // Each case ruins its window, so the next one needs a new one.
      OpenWindow();
      const platform::WindowId list = OpenList();
      ASSERT_TRUE(list);
      if (in_event) {
        // The destruction runs inside the row's own click event. The code that raised the event
        // continues afterwards and must not touch the row, the combo or the window if they are
        // gone.
        window_->FindControl("row0")->AttachClick([&destroy](const ui::EventArgs&) {
          destroy();
          return true;
        });
        act::Click(list, {10, 10});
      } else {
        destroy();
      }
      // Gives delayed destruction and closing the time to happen before the list is checked.
      act::Settle();
      // Losing a single row is enough to close the list.
      EXPECT_FALSE(platform::IsWindow(list));
    }
  }
}

}  // namespace
