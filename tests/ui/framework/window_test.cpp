/*
 * Tests a window as the hub between the platform and its controls: who hears a pointer or key
 * event, where the focus goes, when layout and painting happen, and what becomes of it all when a
 * callback destroys the window halfway. Tests call OnPointer and OnKey directly where the exact
 * sequence of events matters, and otherwise act on the platform window or the keyboard. Work is
 * queued, so a change mostly needs Settle or RunUntil before its effect can be checked. SkinWindow
 * has no shadow, so its points are those of the controls; the tests of fading, modality, growth
 * and shadow use a plain ui::Window.
 */
#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "platform/base/task_runner.h"
#include "tests/support/becomes.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/list_box.h"
#include "ui/framework/rich_edit.h"

namespace {

using test::SkinWindow;
namespace act = test::act;

class WindowTest : public test::ToolkitTest {};

TEST_F(WindowTest, ACallbackThatAlwaysArrangesDoesNotHang) {
  SkinWindow window(R"(<VBox name="box"><Control name="a" height="10" /><Control name="b" /></VBox>)");
  ui::Control* const control = window.FindControl("a");
  int placed = 0;
  control->AttachResize([&placed, control](const ui::EventArgs&) {
    // The height swings between 11 and 10, so each layout asks for another one and it never comes
    // to rest.
    control->SetFixedHeight(10 + ++placed % 2);
    return true;
  });
  control->ArrangeAncestor();
  // The condition is never met, so this runs for the whole time; that it returns at all is the
  // point of the test.
  test::RunUntil([] { return false; }, 100);  // goes on, but leaves time for the rest
  EXPECT_GT(placed, 1);
}

// At the corner, where a release without a place would count as one on the button.
TEST_F(WindowTest, AHeldButtonIsNotClickedWhenTheWindowGoes) {
  for (const bool close : {false, true}) {
    auto window = std::make_unique<SkinWindow>(R"(<HBox><Button name="a" width="50" height="50" /></HBox>)");
    int clicks = 0;
    window->FindControl("a")->AttachClick([&clicks](const ui::EventArgs&) { return ++clicks > 0; });
    // Pressed and never released: what follows has to end the press without a click, first by the
    // loss of the focus, then by closing.
    window->OnPointer({.type = platform::PointerEvent::kDown,
                       .button = platform::Button::kLeft,
                       .left_held = true,
                       .position = {1, 1}});
    EXPECT_EQ(window->FindControl("a")->GetState(), ui::kStatePushed);
    if (close) {
      window->Close();
    } else {
      window->OnFocus(false);
    }
    act::Settle();
    // The handle is 0 only after Close. The object itself lives on in `window`, so it can still be
    // asked.
    EXPECT_EQ(window->GetHandle() == 0, close);
    EXPECT_EQ(clicks, 0);
  }
}

// What is pressed with one button is let go when the other one goes down elsewhere.
TEST_F(WindowTest, OneButtonOfThePointerCounts) {
  SkinWindow window(R"(<HBox><Button name="a" width="50" height="50" menu="true" />
      <Button name="b" width="50" height="50" menu="true" /></HBox>)");
  std::string heard;
  for (const char* name : {"a", "b"}) {
    for (const ui::EventType type : {ui::kEventClick, ui::kEventMenu}) {
      // Both buttons note both events with their name, so an event that goes to the wrong one
      // shows in the text.
      window.FindControl(name)->AttachEvent(type, [&heard, name, type](const ui::EventArgs&) {
        heard += name + std::string(type == ui::kEventClick ? " clicked " : " menu ");
        return true;
      });
    }
  }
  using platform::Button;
  using platform::PointerEvent;
  window.OnPointer({.type = PointerEvent::kDown, .button = Button::kLeft, .position = {9, 9}});
  window.OnPointer({.type = PointerEvent::kDown, .button = Button::kRight, .position = {59, 9}});
  // The right button went down on b, which ends the press on a.
  EXPECT_EQ(window.FindControl("a")->GetState(), ui::kStateNormal);
  window.OnPointer({.type = PointerEvent::kUp, .button = Button::kLeft, .position = {9, 9}});
  // The left button comes up on a, but that press is over, so it is no click.
  EXPECT_EQ(heard, "");
  window.OnPointer({.type = PointerEvent::kUp, .button = Button::kRight, .position = {59, 9}});
  EXPECT_EQ(heard, "b menu ");
}

// A finger, or a click after a drop: what was under the pointer before hears nothing in between.
TEST_F(WindowTest, WhatWasPressedWithoutAMoveGoesDarkAgain) {
  SkinWindow window(R"(<HBox><Button name="a" width="50" height="50" /><Button name="b" width="50" height="50" />
      <Button name="c" width="50" height="50" /></HBox>)");
  using platform::PointerEvent;
  // Makes a the control under the pointer. The press and the release that follow are on b, with no
  // move that would tell a that it was left.
  window.OnPointer({.type = PointerEvent::kMove, .position = {9, 9}});
  for (const auto type : {PointerEvent::kDown, PointerEvent::kUp}) {
    window.OnPointer({.type = type, .button = platform::Button::kLeft, .position = {59, 9}});
  }
  EXPECT_EQ(window.FindControl("a")->GetState(), ui::kStateNormal);
  // The pointer still rests on b after the release, so b is lit rather than normal, until the next
  // move goes to c.
  EXPECT_EQ(window.FindControl("b")->GetState(), ui::kStateHot);
  window.OnPointer({.type = PointerEvent::kMove, .position = {109, 9}});
  EXPECT_EQ(window.FindControl("b")->GetState(), ui::kStateNormal);
}

// The window is destroyed in whatever a control hears.
TEST_F(WindowTest, CallbacksDestroyTheWindow) {
  const ui::Point place{25, 25};
  // Each event with an action that causes it. The place is the middle of the button. Hovering
  // takes time, so that entry waits until the window is gone. The menu can be asked for in three
  // ways: the right button, the menu key and Shift+F10, which is kKeyF1 + 9.
  const std::vector<std::pair<ui::EventType, std::function<void(platform::WindowId)>>> cases = {
      {ui::kEventMouseMove, [&](auto id) { act::Move(id, place); }},
      {ui::kEventSetCursor, [&](auto id) { act::Move(id, place); }},
      {ui::kEventMouseHover,
       [&](auto id) {
         act::Move(id, place);
         test::RunUntil([id] { return !platform::IsWindow(id); });
       }},
      {ui::kEventButtonUp, [&](auto id) { act::Click(id, place); }},
      {ui::kEventRButtonDown, [&](auto id) { act::Click(id, place, platform::Button::kRight); }},
      {ui::kEventMenu, [&](auto id) { act::Click(id, place, platform::Button::kRight); }},
      {ui::kEventScrollWheel, [&](auto id) { act::Wheel(id, place, 120); }},
      {ui::kEventPan,
       [&](auto id) {
         act::Pan(id, place, {25, 90});
       }},
      {ui::kEventDrop, [&](auto id) { act::Drop(id, place, {.text = "x"}); }},
      {ui::kEventKeyDown, [](auto) { act::Press('A'); }},
      {ui::kEventKeyUp, [](auto) { act::Press('A'); }},
      {ui::kEventChar, [](auto) { act::Press('A'); }},
      {ui::kEventSysKey, [](auto) { act::Press('A', {.alt = true}); }},
      {ui::kEventMenu, [](auto) { act::Press(platform::kKeyMenu); }},
      {ui::kEventMenu, [](auto) { act::Press(platform::kKeyF1 + 9, {.shift = true}); }},
      {ui::kEventWindowSize,
       [](auto id) {
         platform::SetRect(id, {0, 0, 90, 90});
       }},
  };
  // The name act is the function of the entry here; in front of "::" it still means the namespace.
  for (const auto& [type, act] : cases) {
    SCOPED_TRACE(type);
    auto window = std::make_unique<SkinWindow>(
        R"(<VBox name="box"><Button name="a" width="50" height="50" menu="true" droptarget="true" /></VBox>)");
    // Kept apart, because the window cannot be asked for it after the event.
    const platform::WindowId id = window->GetHandle();
    window->SetAcceptsDrops(true);
    // Starts away from the button, so that the move onto it is a real one.
    act::Move(id, {100, 90});
    window->FindControl("a")->SetFocus();
    // Uses nothing it has captured after the reset, since the handler may have gone with its
    // control.
    const auto destroy = [&window](const ui::EventArgs&) {
      window.reset();
      return true;
    };
    window->FindControl("a")->AttachEvent(type, destroy);
    // The box listens for a pan that bubbles up to it as well, so the window goes whichever of the
    // two hears it.
    if (type == ui::kEventPan) window->FindControl<ui::Box>("box")->AttachBubbledEvent(type, destroy);
    act(id);
    EXPECT_FALSE(platform::IsWindow(id));
  }
}

// Whoever hides the focus calls those that hear of it, too.
TEST_F(WindowTest, WhatIsHiddenMayTakeTheWindowWithIt) {
  // The first attribute hides the box, which takes the focus from the button in it and so destroys
  // the window. The second one is still waiting in the list then, and must not be applied to a box
  // that is gone.
  for (const char* attributes : {R"(visible="false" alpha="9")", R"(fadevisible="false" bkcolor="red")"}) {
    auto window = std::make_unique<SkinWindow>(R"(<VBox><HBox name="box"><Button name="a" /></HBox></VBox>)");
    window->FindControl("a")->SetFocus();
    window->FindControl("a")->AttachKillFocus([&window](const ui::EventArgs&) {
      window.reset();
      return true;
    });
    window->FindControl("box")->ApplyAttributeList(attributes);
    EXPECT_FALSE(window);
  }
}

// Hands each key that goes down to a function, whose answer true keeps the key from whoever comes
// next. Releases are left out, so one press is heard once.
class Filter : public ui::IUIMessageFilter {
 public:
  explicit Filter(std::function<bool()> heard) : heard_(std::move(heard)) {}
  bool OnKey(const platform::KeyEvent& event) override { return event.down && heard_(); }

 private:
  const std::function<bool()> heard_;
};

TEST_F(WindowTest, FiltersHearFirstAndMayGo) {
  auto window = std::make_unique<SkinWindow>(R"(<VBox><Button name="a" /></VBox>)");
  std::string heard;
  window->FindControl("a")->SetFocus();
  window->FindControl("a")->AttachEvent(ui::kEventKeyDown, [&heard](const ui::EventArgs&) {
    heard += "control ";
    return true;
  });
  std::unique_ptr<Filter> second;
  // Removes and deletes the filter behind it while the window is still going through its filters.
  // The second one must not be called any more, so "second " never appears. From the next key on
  // there is nothing left to remove.
  Filter first([&] {
    heard += "first ";
    if (second) window->RemoveMessageFilter(second.get());
    second.reset();
    return false;
  });
  second = std::make_unique<Filter>([&heard] { return (heard += "second ").empty(); });
  window->AddMessageFilter(&first);
  window->AddMessageFilter(second.get());
  act::Press('A');
  EXPECT_EQ(heard, "first control ");
  Filter last([&heard] { return !(heard += "last ").empty(); });
  window->AddMessageFilter(&last);
  act::Press('A');
  // The first key gave "first control ". On the second one `last` answers true, so the control
  // hears nothing.
  EXPECT_EQ(heard, "first control first last ");
  Filter end([&window] {
    window.reset();
    return false;
  });
  // It would keep the key from `end`, which is added behind it.
  window->RemoveMessageFilter(&last);
  window->AddMessageFilter(&end);
  act::Press('A');
  // The window went while it was passing the key on, and must not touch its filters or controls
  // after that.
  EXPECT_FALSE(window);
}

// Counts how often it is painted and otherwise paints like any control.
class PaintCounter : public ui::Control {
 public:
  void Paint(platform::Canvas* canvas, const ui::Rect& paint) override {
    ++paints;
    Control::Paint(canvas, paint);
  }
  int paints = 0;
};

TEST_F(WindowTest, ManyChangesArePaintedOnce) {
  SkinWindow window(R"(<VBox name="box"><Control name="a" height="10" /></VBox>)");
  auto* const counter = new PaintCounter;
  window.FindControl<ui::Box>("box")->Add(counter);
  act::Settle();
  EXPECT_EQ(counter->paints, 1);
  // Three changes at once: a height that moves the counter, and a color for each of the two
  // controls.
  const auto change = [&window, counter](int height) {
    window.FindControl("a")->SetFixedHeight(height);
    window.FindControl("a")->SetBkColor("red");
    counter->SetBkColor("green");
  };
  change(20);
  act::Settle();
  // One painting for all three changes.
  EXPECT_EQ(counter->paints, 2);
  // Starts below the 20 pixels of the other control and fills the rest of the 200 by 100.
  EXPECT_EQ(counter->GetPos(), (ui::Rect{0, 20, 200, 100}));
  {
    // Holds back painting until the end of the block, even though the queued work is run inside
    // it.
    ui::WindowPaintLock lock(&window);
    change(30);
    act::Settle();
    EXPECT_EQ(counter->paints, 2);
  }
  act::Settle();
  // What was held back is made up for by a single painting.
  EXPECT_EQ(counter->paints, 3);
}

TEST_F(WindowTest, KeysShowWhereTheyGo) {
  SkinWindow window(R"(<VBox bkcolor="green" padding="20,20,20,20"><Button name="a" width="50" height="30" />
      <Control name="b" /></VBox>)");
  // The padding puts the button at 20 to 70 across and 20 to 50 down, so row 35 is its middle and
  // column 17 lies just outside. Whatever is not the green of the background there is the ring.
  const auto has_ring = [&window](int x) {
    return test::PixelAt(act::Grab(window.GetHandle()), {x, 35}) != 0xFF00FF00;  // 3 pixels away from the button
  };
  window.FindControl("a")->SetFocus();
  // Focus that is set by code shows no ring; only the key does.
  EXPECT_FALSE(has_ring(17));
  // Nothing else takes the focus, so Tab comes round to the same button.
  act::Press(platform::kKeyTab);
  EXPECT_TRUE(has_ring(17));
  // Moves the button to 50. The ring has to go along to 47 and leave nothing behind at 17.
  window.FindControl("a")->SetMargin(30, 0, 0, 0);
  EXPECT_FALSE(has_ring(17));
  EXPECT_TRUE(has_ring(47));
  act::Click(window.GetHandle(), window.CenterOf("a"));
  // The pointer takes the ring away, although the button was clicked.
  EXPECT_FALSE(has_ring(47));
}

// In the order of the skin and around, and back with Shift. Nothing leads to what is not seen or takes no keys.
TEST_F(WindowTest, TabMovesTheFocus) {
  SkinWindow window(R"(<VBox><Button name="closebtn" nofocus="true" /><Label text="Name" />
      <RichEdit name="field" wanttab="false" multiline="false" text="old" /><Button enabled="false" />
      <TabBox fadeswitch="true"><VBox><Option name="option" /></VBox><VBox><Button name="hidden" /></VBox></TabBox>
      <VListBox name="list"><ListContainerElement name="row"><CheckBox /></ListContainerElement></VListBox>
      <RichEdit readonly="true" /><RichEdit name="text" /><Combo name="combo" /></VBox>)",
                    {200, 400});
  const auto press = [&window](bool back) {
    act::Press(platform::kKeyTab, {.shift = back});
    return window.GetFocusControl() ? window.GetFocusControl()->GetName() : "";
  };
  // The first press finds no focus and starts at the front. Passed over are the button with
  // nofocus, the label, the disabled button, the page of the TabBox that is not shown, and later
  // the edit field that is read only.
  for (const char* name : {"field", "option", "list", "text"}) EXPECT_EQ(press(false), name);
  EXPECT_EQ(press(false), "text");  // where a tab is a character
  // Tab does not lead out of the field before it, so the focus is set by hand. The combo is the
  // last one, and from there it goes on at the front.
  window.FindControl("combo")->SetFocus();
  for (const char* name : {"field", "option"}) EXPECT_EQ(press(false), name);
  // Starts from "option" and passes the front on its way back to the end.
  for (const char* name : {"field", "combo", "text"}) EXPECT_EQ(press(true), name);
  // With a selected row the keys go to that row: Tab from "option" now leads to "row", where it
  // led to "list" before.
  window.FindControl<ui::ListBox>("list")->SelectItem(0, true);
  EXPECT_EQ(press(true), "option");
  EXPECT_EQ(press(false), "row");
  window.FindControl("field")->SetFocus();
  act::Type("a");
  EXPECT_EQ(press(true), "combo");
  EXPECT_EQ(press(false), "field");
  act::Type("new");  // in place of what was there
  // Coming by Tab selects the whole text, so typing replaces it; otherwise the old letters would
  // still be there.
  EXPECT_EQ(window.FindControl<ui::RichEdit>("field")->GetText(), "new");
}

TEST_F(WindowTest, ACallbackSaysWhereTabLeads) {
  SkinWindow window(R"(<VBox><RichEdit name="a" wanttab="false" /><Button name="b" /><Button name="c" /></VBox>)");
  bool moves = true;
  window.FindControl("a")->AttachEvent(ui::kEventTab, [&](const ui::EventArgs&) {
    if (moves) window.FindControl("c")->SetFocus();
    // The usual step would lead to b. It is not taken with either answer: the focus is on c when
    // the callback puts it there, and stays on a when it does nothing.
    return moves;
  });
  window.FindControl("a")->SetFocus();
  act::Press(platform::kKeyTab);
  EXPECT_EQ(window.GetFocusControl()->GetName(), "c");
  moves = false;
  window.FindControl("a")->SetFocus();
  act::Press(platform::kKeyTab);
  EXPECT_EQ(window.GetFocusControl()->GetName(), "a");
}

TEST_F(WindowTest, AKeyThatIsPressedOnAButtonCountsOnce) {
  SkinWindow window(R"(<VBox><Button name="a" /><RichEdit name="b" /></VBox>)");
  int clicks = 0;
  window.FindControl("a")->AttachClick([&](const ui::EventArgs&) {
    // The second click, by the space key below, moves the focus while that key is still being
    // handled.
    if (++clicks == 2) window.FindControl("b")->SetFocus();
    return true;
  });
  window.FindControl("a")->SetFocus();
  // A return key that is held down clicks with its first event, and the repeats add nothing.
  for (const bool repeated : {false, true, true}) {
    window.OnKey({.key = platform::kKeyReturn, .repeated = repeated});
    EXPECT_EQ(clicks, 1);
  }
  act::Press(platform::kKeySpace);
  EXPECT_EQ(clicks, 2);
  // The space was used up by the button, so it must not turn up as a character in the field that
  // has the focus now.
  EXPECT_EQ(window.FindControl<ui::RichEdit>("b")->GetText(), "");
}

// Also when the pointer leaves the window without touching another control.
TEST_F(WindowTest, AToolTipGoesWithItsControl) {
  SkinWindow window(R"(<VBox name="box"><Control name="a" height="50" tooltip="Explains" /></VBox>)");
  // Relies on window numbers being given out in order, with the tip as the next window that is
  // made.
  const platform::WindowId tip = window.GetHandle() + 1;
  act::Move(window.GetHandle(), window.CenterOf("a"));
  EXPECT_TRUE(test::RunUntil([tip] { return platform::IsVisible(tip); }));
  act::Click(window.GetHandle(), window.CenterOf("a"));
  window.FindControl("a")->SetVisible(false);
  // A new text for a control that is hidden must not bring the tip up, although the pointer has
  // not moved.
  window.FindControl("a")->SetToolTipText("Explains the way back");
  EXPECT_FALSE(platform::IsVisible(tip));
  window.FindControl("a")->SetVisible(true);
  window.FindControl("a")->SetToolTipText("Explains");
  // The control goes for good, and its tip must not outlast it.
  window.FindControl<ui::Box>("box")->RemoveAll();
  EXPECT_FALSE(platform::IsVisible(tip));
}

TEST_F(WindowTest, AToolTipShowsWhileThePointerRests) {
  SkinWindow window(R"(<VBox><Control name="a" height="50" tooltip="Explains" /><Control name="b" /></VBox>)");
  const platform::WindowId tip = window.GetHandle() + 1;  // the next one that is made
  act::Move(window.GetHandle(), window.CenterOf("a"));
  // The tip comes only after a rest, not with the move itself.
  EXPECT_FALSE(platform::IsVisible(tip));
  EXPECT_TRUE(test::RunUntil([tip] { return platform::IsVisible(tip); }));
  // This control has no tip of its own, so the old one has to go at once.
  act::Move(window.GetHandle(), window.CenterOf("b"));
  EXPECT_FALSE(platform::IsVisible(tip));
  act::Move(window.GetHandle(), window.CenterOf("a"));
  EXPECT_TRUE(test::RunUntil([tip] { return platform::IsVisible(tip); }));
  // Hiding the window sends no move, but the tip may not stay alone on the screen.
  platform::ShowWindow(window.GetHandle(), platform::Show::kHide);
  EXPECT_FALSE(platform::IsVisible(tip));
}

TEST_F(WindowTest, FadesInAndOut) {
  ui::Window window;
  window.Create({.rect = {0, 0, 50, 50}});
  window.AttachDialog(new ui::Control);
  std::vector<int> values;
  bool done = false;
  // Collects the values of the steps, and says by `done` when a fade has come to its end.
  const auto note = [&](ui::AlphaType type, int value) {
    if (type == ui::AlphaType::kStep) values.push_back(value);
    done = type == ui::AlphaType::kEnd;
  };
  window.ShowWindowWithFade(60, note);
  EXPECT_TRUE(test::RunUntil([&done] { return done; }));
  // More than start and end, so there were steps in between.
  EXPECT_GT(values.size(), 2u);
  EXPECT_TRUE(std::ranges::is_sorted(values));
  EXPECT_EQ(values.back(), 255);
  window.CloseWithFade(60, note);
  window.CancelCloseFade();
  // Waits far longer than the fade would take: the window that was to close is still there.
  EXPECT_FALSE(test::RunUntil([&] { return window.GetHandle() == 0; }, 200));
  // The canceled fade may have left a value, which would spoil the order checked below.
  values.clear();
  window.CloseWithFade(60, note);
  EXPECT_TRUE(test::Becomes([&] { return window.GetHandle(); }, 0));
  EXPECT_TRUE(std::ranges::is_sorted(values, std::greater()));
  EXPECT_EQ(values.back(), 0);
}

TEST_F(WindowTest, AModalWindowAnswersItsCode) {
  SkinWindow owner("<Control />");
  ui::Window dialog;
  dialog.Create({.owner = owner.GetHandle(), .rect = {0, 0, 50, 50}});
  // Has to be posted before ShowModal, which returns only after the dialog has closed. The task
  // runs in the loop inside that call, the one time when the owner is disabled.
  platform::TaskRunner::Current()->PostDelayed(20, [&] {
    EXPECT_FALSE(platform::IsEnabled(owner.GetHandle()));
    dialog.Close(7);
  });
  // What was given to Close comes back as the answer.
  EXPECT_EQ(dialog.ShowModal(), 7);
  EXPECT_TRUE(platform::IsEnabled(owner.GetHandle()));
}

TEST_F(WindowTest, GrowsWithItsContent) {
  ui::Window window;
  window.SetShadowAttached(false);
  window.Create({.rect = {50, 50, 60, 60}});
  // A height of 0 in the skin leaves the height to the content: the text and 10 pixels of red
  // below it.
  window.AttachDialog(ui::WindowBuilder().Create(
      R"(<Window size="200,0"><VBox height="auto" bkcolor="green"><Label name="text" width="stretch"
         singleline="false" text="One line" /><Control height="10" bkcolor="red" /></VBox></Window>)",
      {}, &window));
  platform::ShowWindow(window.GetHandle(), platform::Show::kNormal);
  act::Settle();
  const ui::Rect one = window.GetPos();
  EXPECT_EQ(one.width(), 200);
  window.FindControl<ui::Label>("text")->SetText("One line\nand another");
  act::Settle();
  const ui::Rect more = window.GetPos();
  // With lines of height t the window was t + 10 high and is now 2t + 10, which is twice the old
  // height less 10. The upper left corner stays.
  EXPECT_EQ(more, (ui::Rect{50, 50, 250, one.bottom + one.height() - 10}));
  const platform::ImagePtr picture = act::Grab(window.GetHandle());
  ASSERT_EQ(picture->height(), more.height());
  // The last ten rows are red, so the eleventh from below is the last one of the green. This shows
  // that the picture has grown with the window.
  EXPECT_EQ(test::PixelAt(picture, {199, more.height() - 11}), 0xFF00FF00);
  EXPECT_EQ(test::PixelAt(picture, {199, more.height() - 1}), 0xFFFF0000);
}

TEST_F(WindowTest, StandsInTheMiddleAndStaysInside) {
  SkinWindow window("<Control />", {100, 50});
  const ui::Rect screen{0, 0, 800, 600};
  // The first is the plain middle: 300,250 less half of 100 by 50 gives 250,225. The second would
  // start at -90,-20 and is pushed to 0,0. The third would start at 750,585 and stops at 700,550,
  // where the window touches the lower right corner of the screen.
  const std::vector<std::pair<ui::Rect, ui::Point>> cases = {
      {{200, 200, 400, 300}, {250, 225}}, {{-90, 0, 10, 10}, {0, 0}}, {{750, 560, 850, 660}, {700, 550}}};
  for (const auto& [around, corner] : cases) {
    window.CenterInRect(around, screen);
    EXPECT_EQ(window.GetPos(), (ui::Rect{corner.x, corner.y, corner.x + 100, corner.y + 50}));
  }
  ui::Window dialog;
  dialog.Create({.owner = window.GetHandle(), .rect = {0, 0, 20, 10}});
  window.SetPos({300, 300, 400, 350});
  dialog.CenterWindow();
  // Without a rectangle the owner is what counts. Its middle is 350,325, and the dialog is 20 by
  // 10.
  EXPECT_EQ(dialog.GetPos(true), (ui::Rect{340, 320, 360, 330}));
}

TEST_F(WindowTest, TheShadowBelongsToTheWindowOnly) {
  ui::Window window;
  window.SetDpi(120);
  window.Create({.rect = {0, 0, 10, 10}});
  window.AttachDialog(window.AttachShadow(ui::WindowBuilder().Create(
      R"(<Window size="200,100" mininfo="300,200"><Box width="400" name="content" /></Window>)", {}, &window)));
  // At 120 the size is 250 by 125, but the content needs 400 * 1.25 = 500 across. The shadow adds
  // 26 to both, unscaled.
  EXPECT_EQ(window.GetInitSize(), (ui::Size{526, 151}));
  // 300 by 200 at this scale, first without the shadow and then with its 26.
  EXPECT_EQ(window.GetMinInfo(false), (ui::Size{375, 250}));
  EXPECT_EQ(window.GetMinInfo(true), (ui::Size{401, 276}));
  window.SetPos({100, 100, 600, 225});
  // SetPos means the window without its shadow, so the outer rectangle is 13 larger at every side.
  EXPECT_EQ(window.GetPos(true), (ui::Rect{87, 87, 613, 238}));
  platform::ShowWindow(window.GetHandle(), platform::Show::kNormal);
  act::Settle();
  // Inside the window the content begins behind the shadow and keeps the 500 by 125 that were set.
  EXPECT_EQ(window.FindControl("content")->GetPos(), (ui::Rect{13, 13, 513, 138}));
}

}  // namespace
