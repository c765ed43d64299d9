/*
 * Opens small windows built from skin markup and checks what their controls do with events,
 * pointer and keys, option groups, language texts, painting, moving or late pictures, fades and
 * broken markup. A test usually finds controls by name, attaches handlers, drives the window
 * through its handle and points taken from the layout, and then compares a log, a state or grabbed
 * pixels. A handler's result matters: true lets the event go on and false stops it, which is why
 * many lambdas log and return true in one expression. Resource files, language tables and image
 * loaders have to be in place before the window or build that uses them.
 */
#include <functional>
#include <memory>
#include <vector>

#include "tests/support/becomes.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/label.h"

namespace {

using test::PixelAt;
using test::SkinWindow;
namespace act = test::act;

class ControlTest : public test::ToolkitTest {};

// Lays the two buttons side by side in a row 40 high, with "rest" below it, so the centres of
// "one", "two" and "rest" are distinct targets for pointer moves. Tests that use this skin rely on
// the names and on the nesting of root, row and button.
constexpr char kSkin[] = R"(<VBox name="root"><HBox name="row" height="40"><Button name="one" width="50" text="1"/>
    <Button name="two" width="50"/><Label name="deaf" width="50" mouse="false"/></HBox><VBox name="rest"/></VBox>)";

// Handlers of the control itself run first, in the order they were attached, then the bubbled
// handlers of each box on the way up. A handler of one level that returns false keeps the event
// from the levels above.
TEST_F(ControlTest, AnEventGoesFromTheControlUpToTheRoot) {
  SkinWindow window(kSkin);
  std::string heard;
  // Makes a handler that logs its word. The word is copied into the inner lambda because the
  // argument is gone once hear returns, while the log is shared by reference and so has to outlive
  // the window's use of the handlers.
  const auto hear = [&heard](const std::string& word, bool go_on = true) {
    return [&heard, word, go_on](const ui::EventArgs&) {
      heard += word + " ";
      return go_on;
    };
  };
  ui::Control* const button = window.FindControl("one");
  ui::Box *const row = window.FindControl<ui::Box>("row"), *const root = window.FindControl<ui::Box>("root");
  button->AttachClick(hear("first"));
  button->AttachClick(hear("second"));
  row->AttachClick(hear("own"));  // hears nothing of its children
  row->AttachBubbledEvent(ui::kEventClick, hear("row"));
  root->AttachBubbledEvent(ui::kEventClick, [&heard, button](const ui::EventArgs& args) {
    // The sender stays the control that was clicked, even when a box two levels up hears the
    // event. A "? " in the log would show that it had been replaced on the way.
    heard += args.sender == button ? "root " : "? ";
    return true;
  });
  act::Click(window.GetHandle(), window.CenterOf("one"));
  EXPECT_EQ(heard, "first second row root ");
  heard.clear();
  // Joins the row's earlier bubbled handler instead of replacing it: "row" is still logged, then
  // "stop" returns false and root stays silent.
  row->AttachBubbledEvent(ui::kEventClick, hear("stop", false));
  act::Click(window.GetHandle(), window.CenterOf("one"));
  EXPECT_EQ(heard, "first second row stop ");
  heard.clear();
  // Returning false on the button itself ends the event before it bubbles, so neither "row" nor
  // "stop" appears.
  button->AttachClick(hear("last", false));
  act::Click(window.GetHandle(), window.CenterOf("one"));
  EXPECT_EQ(heard, "first second last ");
}

// Who is destroyed in which event. The address sanitizer sees whoever touches it afterwards.
TEST_F(ControlTest, CallbacksDestroyWhatCallsThem) {
  // Each entry destroys the sender at a different level or moment. They take the unique_ptr by
  // reference because the last one has to empty the test's own pointer, not a copy.
  const std::vector<std::pair<const char*, std::function<void(std::unique_ptr<SkinWindow>&)>>> acts = {
      {"the control",
       [](auto& window) { window->template FindControl<ui::Box>("row")->Remove(window->FindControl("one")); }},
      {"its box", [](auto& window) { window->template FindControl<ui::Box>("root")->RemoveAll(); }},
      {"at once",
       [](auto& window) {
         ui::Box* row = window->template FindControl<ui::Box>("row");
         // Without this the box may put off the destruction. Switched off, the button goes away
         // inside Remove(), while its own handler is still running.
         row->SetDelayedDestroy(false);
         row->Remove(window->FindControl("one"));
       }},
      {"the window", [](auto& window) { window.reset(); }},
  };
  // Seven events times four ways to destroy give 28 rounds, each with a fresh window, since a
  // round may leave nothing of the old one.
  for (const ui::EventType type : {ui::kEventMouseEnter, ui::kEventButtonDown, ui::kEventSetFocus, ui::kEventClick,
                                   ui::kEventMouseLeave, ui::kEventKillFocus, ui::kEventResize}) {
    for (const auto& [name, destroy] : acts) {
      SCOPED_TRACE(name + std::string(" in event ") + std::to_string(type));
      auto window = std::make_unique<SkinWindow>(kSkin);
      bool called = false;
      std::string captured = "still there";
      // The string is captured by value so that it lives inside the handler. Reading it after
      // destroy() shows whether the handler itself survives until it returns, although its owner
      // is already gone.
      window->FindControl("one")->AttachEvent(type, [&, captured](const ui::EventArgs&) {
        // Destroys once per round. The same event may come again, and by then the window pointer
        // may be empty or "one" no longer found.
        if (std::exchange(called, true)) return true;
        destroy(window);
        return captured == "still there";
      });
      // Taken before anything is sent, since the handler may destroy the window or the button,
      // after which neither the handle nor the centres could be asked for.
      const platform::WindowId id = window->GetHandle();
      const platform::Point one = window->CenterOf("one"), two = window->CenterOf("two");
      act::Move(id, two);  // a pointer that stays where it was sends nothing
      act::Move(id, one);
      // The steps bring the awaited events in turn: moving onto "one" enters it, the click
      // presses, focuses and clicks it, moving to "two" leaves it, and the click there takes the
      // focus away.
      act::Click(id, one);
      act::Move(id, two);
      act::Click(id, two);
      // Pointer steps do not resize anything, so a round that has heard nothing yet arranges the
      // row. The window is checked first because an earlier event may have emptied the pointer.
      if (window && !called) window->FindControl("row")->Arrange();
      act::Settle();
      // Guards the test itself: a round in which the event never came would have destroyed nothing
      // and proved nothing.
      EXPECT_TRUE(called);
    }
  }
}

// Hot comes and goes with the pointer, a click needs press and release on the same control, and a
// disabled button ignores both and reports its own state.
TEST_F(ControlTest, StatesFollowPointerAndKeys) {
  SkinWindow window(kSkin);
  ui::Control* const button = window.FindControl("one");
  int clicks = 0;
  button->AttachClick([&clicks](const ui::EventArgs&) { return ++clicks > 0; });
  act::Move(window.GetHandle(), window.CenterOf("one"));
  EXPECT_EQ(button->GetState(), ui::kStateHot);
  act::Move(window.GetHandle(), window.CenterOf("rest"));
  EXPECT_EQ(button->GetState(), ui::kStateNormal);
  // Pressed on the button but released over "rest", so no click is counted and the button is back
  // to normal.
  act::Drag(window.GetHandle(), window.CenterOf("one"), window.CenterOf("rest"));
  EXPECT_EQ(button->GetState(), ui::kStateNormal);
  EXPECT_EQ(clicks, 0);
  act::Click(window.GetHandle(), window.CenterOf("one"));
  act::Press(platform::kKeySpace);
  act::Press(platform::kKeyReturn);
  // One click by pointer and one each by space and return. The keys reach the button because the
  // click before them gave it the focus.
  EXPECT_EQ(clicks, 3);
  button->SetEnabled(false);
  act::Click(window.GetHandle(), window.CenterOf("one"));
  EXPECT_EQ(clicks, 3);
  EXPECT_EQ(button->GetState(), ui::kStateDisabled);
}

// "a" and "c" both ask to be selected in group "g"; the later one wins while the skin is built.
// Handlers are attached afterwards, so the log holds only what the clicks cause.
TEST_F(ControlTest, OneOptionOfAGroupIsSelected) {
  SkinWindow window(R"(<HBox><Option name="a" group="g" selected="true" width="50"/>
      <OptionBox name="b" group="g" width="50"/><Option name="c" selected="true" group="g" width="50"/>
      <CheckBox name="check" width="50" height="20"/></HBox>)");
  std::string heard;
  for (const char* name : {"a", "b", "c", "check"}) {
    window.FindControl(name)->AttachSelect([&heard, name](const ui::EventArgs&) { return !(heard += name).empty(); });
    window.FindControl(name)->AttachUnSelect(
        [&heard, name](const ui::EventArgs&) { return !(heard += std::string("-") + name).empty(); });
  }
  const auto is_selected = [&window](const char* name) { return window.FindControl<ui::Option>(name)->IsSelected(); };
  EXPECT_FALSE(is_selected("a"));
  EXPECT_TRUE(is_selected("c"));
  act::Click(window.GetHandle(), window.CenterOf("b"));
  act::Click(window.GetHandle(), window.CenterOf("b"));
  act::Click(window.GetHandle(), window.CenterOf("check"));
  act::Click(window.GetHandle(), window.CenterOf("check"));
  // Selecting "b" first unselects "c", which gives "-c" and then "b". The second click on "b"
  // changes nothing, whereas the check box, being in no group, toggles on and off.
  EXPECT_EQ(heard, "-cbcheck-check");
}

TEST_F(ControlTest, TextsComeFromTheTable) {
  // In this literal \\n is a backslash and an n inside a value, while \n ends an entry. The first
  // STRID_A has to win over the second, blanks around key and value are dropped, and the line
  // without a key must not keep STRID_C from being read.
  ui::LoadLanguageFromMemory("STRID_A = Hello\\nworld \n;STRID_B=no\nSTRID_A=second\n=x\nSTRID_C=Found");
  SkinWindow window(
      R"(<VBox><Label name="a" textid="STRID_A" tooltip="x&lt;n&gt;y"/><Label name="b" text="b"/></VBox>)");
  auto* const label = window.FindControl<ui::Label>("a");
  EXPECT_EQ(label->GetText(), "Hello\nworld");
  // The skin's escaped x<n>y arrives as a line break: tooltips know <n> as a mark for one.
  EXPECT_EQ(label->GetToolTipText(), "x\ny");
  label->SetText("");
  EXPECT_EQ(label->GetText(), "");
  label->SetTextId("STRID_C");
  EXPECT_EQ(label->GetText(), "Found");
  label->SetMatchSegments({{"a\n", false}, {"b", true}});
  // A line break inside a segment becomes a space, so "a\n" and "b" read as "a b".
  EXPECT_EQ(label->GetText(), "a b");
}

// Places each control at known coordinates and checks single pixels, written as alpha, red, green,
// blue. The float controls are placed by left and top margin, so "e" with margin 40,60 covers 40
// to 60 across and 60 to 80 down.
TEST_F(ControlTest, PaintsWhatTheSkinSays) {
  WriteResource("dot.svg",
                R"(<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10"><rect width="10" height="10"
      fill="#0000FF"/></svg>)");
  SkinWindow window(R"(<Box bkcolor="green"><Control class="square" name="a"/>
      <Control name="b" float="true" width="20" height="20" margin="40,0,0,0" bkcolor="red" alpha="0"/>
      <VBox name="c" width="40" height="40" margin="80,0,0,0" bkcolor="red" alpha="128"><Control bkcolor="blue"/></VBox>
      <Control name="d" width="20" height="20" margin="0,60,0,0" bkimage="file='dot.svg' dest='10,0,20,10'"/>
      <Control name="e" width="20" height="20" margin="40,60,0,0" bkcolor="blue" borderround="20,20"/>
      <Control name="f" width="20" height="20" margin="80,60,0,0" bordercolor="blue" bordersize="3,0,0,0"/>
      <Control name="g" width="20" height="20" margin="120,60,0,0" bkimage="missing.svg" hotcolor="glass" state="hot"/>
      </Box>)");
  const platform::ImagePtr picture = act::Grab(window.GetHandle());
  // The point 100,20 shows that a box fades as a whole: blue covers the red first, then alpha 128
  // mixes it with green to 007F80, without any red. At 5,65 and 15,65 the dest rectangle puts the
  // picture in the right half of "d". 41,61 lies outside the rounded corner of "e", and 81 and 84
  // lie on either side of the 3 pixel border of "f". At 130,70 the hot colour is painted although
  // the picture is missing.
  const std::vector<std::pair<platform::Point, uint32_t>> points = {
      {{10, 10}, 0xFFFF0000}, {{50, 10}, 0xFF00FF00}, {{100, 20}, 0xFF007F80}, {{5, 65}, 0xFF00FF00},
      {{15, 65}, 0xFF0000FF}, {{15, 75}, 0xFF00FF00}, {{41, 61}, 0xFF00FF00},  {{50, 70}, 0xFF0000FF},
      {{81, 70}, 0xFF0000FF}, {{84, 70}, 0xFF00FF00}, {{130, 70}, 0xFF807F00},
  };
  for (const auto& [point, color] : points) {
    const uint32_t pixel = PixelAt(picture, point);
    for (int shift = 0; shift < 32; shift += 8) {
      // Compares one byte at a time with a tolerance of 2, since blending and edges may round
      // differently.
      EXPECT_NEAR(pixel >> shift & 0xFF, color >> shift & 0xFF, 2)
          << point.x << "," << point.y << " " << std::hex << pixel;
    }
  }
}

TEST_F(ControlTest, PicturesMoveWhileTheyShow) {
  WriteResource("moving.gif", test::ReadText(test::DataFile("moving.gif")));  // red for 50 ms, blue for 200
  SkinWindow window(R"(<Box><Control name="a" bkimage="moving.gif" /></Box>)");
  ui::Control* const control = window.FindControl("a");
  int rounds = 0;
  control->SetGifLoopCallback([&rounds] { ++rounds; });
  // Looks at the lowest byte, which is blue. The red frame leaves it low, so the limit of 200
  // tells the two frames apart.
  const auto is_blue = [&window] { return (PixelAt(act::Grab(window.GetHandle()), {9, 9}) & 0xFF) > 200; };
  EXPECT_TRUE(test::Becomes([&] { return rounds; }, 2));
  // Waits for the second frame before stopping; otherwise the red first frame could be showing
  // already and the next check would pass without the stop doing anything.
  EXPECT_TRUE(test::RunUntil(is_blue));
  control->StopGifAnimation(ui::Control::kGifFirst);
  EXPECT_FALSE(is_blue());
  const int before = rounds;
  // A loop takes 50 + 200 = 250 ms, so a wait of 400 would see at least one more round if the
  // animation were still running.
  EXPECT_FALSE(test::RunUntil([&] { return rounds > before; }, 400));
}

// Answers when it is told to.
class SlowLoader : public ui::ImageLoader {
 public:
  explicit SlowLoader(std::vector<std::function<void()>>* answers) : answers_(answers) {}
  // Keeps the request instead of serving it. Key and callback are copied because the answer runs
  // after this call has returned. The qualified name reaches the free function, not this method.
  void LoadImage(const ui::ImageKey& key, std::function<void(ui::ImageInfoPtr)> done) override {
    answers_->push_back([key, done] { done(ui::LoadImage(key)); });
  }

 private:
  std::vector<std::function<void()>>* const answers_;
};

// Covers answers that arrive after the control that asked for them was destroyed, and the life of
// a picture in the cache. The box is hidden and loading is started by hand.
TEST_F(ControlTest, PicturesMayComeLate) {
  WriteResource("moving.gif", test::ReadText(test::DataFile("moving.gif")));
  std::vector<std::function<void()>> answers;
  ui::SetImageLoader(std::make_unique<SlowLoader>(&answers));
  SkinWindow window(R"(<VBox name="box" visible="false"><Control bkimage="moving.gif" /><Control bkimage="moving.gif" />
      <Control /></VBox>)");
  ui::Box* const box = window.FindControl<ui::Box>("box");
  box->AsyncLoadImage();
  box->AsyncLoadImage();  // asks once
  // Two controls have a picture and the third has none. The repeated call adds no requests while
  // the first are still open.
  ASSERT_EQ(answers.size(), 2u);
  box->SetDelayedDestroy(false);
  // Destroys the first control at once, so the first answer below finds its asker gone and must do
  // no harm. The second control still takes its picture.
  box->RemoveAt(0);
  for (const auto& answer : answers) answer();
  EXPECT_TRUE(ui::FindCachedImage({.path = folder_ / "default/moving.gif"}));
  box->RemoveAll();
  // The cache does not keep a picture alive by itself: with the last control that shows it gone,
  // it can no longer be found.
  EXPECT_FALSE(ui::FindCachedImage({.path = folder_ / "default/moving.gif"}));
  // The loader points to the local answers, so it has to be taken out of the global place before
  // the test returns.
  ui::SetImageLoader(nullptr);
}

// Showing raises alpha from 0 to 255. When hiding, the box counts as visible until the fade is
// over, and a child reports itself hidden as soon as its box is.
TEST_F(ControlTest, AControlShowsAndHidesWithItsFade) {
  SkinWindow window(R"(<Box name="box" fadealpha="true"><Control name="a"/></Box>)");
  ui::Control* const box = window.FindControl("box");
  EXPECT_EQ(box->GetAlpha(), 0);
  box->SetFadeVisible(true);
  EXPECT_TRUE(test::Becomes([box] { return box->GetAlpha(); }, 255));
  box->SetFadeVisible(false);
  EXPECT_TRUE(box->IsVisible());
  EXPECT_TRUE(test::RunUntil([box] { return !box->IsVisible(); }));
  EXPECT_FALSE(window.FindControl("a")->IsVisible());
}

// Whatever a skin says, a window opens.
TEST_F(ControlTest, BrokenSkins) {
  // Includes itself twice, so without a stop the number of nested builds would double at each
  // level.
  WriteResource(
      "self.xml",
      R"(<Window><VBox name="self"><Include source="self.xml"/><Include source="self.xml"/></VBox></Window>)");
  WriteResource("part.xml", R"(<Window><Control name="part"/></Window>)");
  // Takes either a file name or the markup itself and returns how many children root ends up with.
  // The outer VBox of the skin stands for root, so only what is inside it counts. The layout runs
  // because odd attribute values might do harm only there.
  const auto build = [](const std::string& skin) {
    SkinWindow window("<VBox name=\"root\"/>");
    ui::Box* const root = window.FindControl<ui::Box>("root");
    ui::BuildBoxFromXml(root, skin);
    window.Layout();
    return root->GetCount();
  };
  const std::string begin = "<Window><VBox>", end = "</VBox></Window>";
  EXPECT_EQ(build("self.xml"), 0);
  // The include repeated three times gives 3 children, and the one whose file does not exist adds
  // none without spoiling the others.
  EXPECT_EQ(build(begin + R"(<Include source="part.xml" count="3"/><Include source="none.xml"/>)" + end), 3);
  // An unknown tag is dropped together with its child, while a control with useless attribute
  // values is still made, which leaves 1.
  EXPECT_EQ(build(begin + R"(<Nobody><Control /></Nobody><Control font="x" width="" bkimage="file='"/>)" + end), 1);
  // A plain control is no box: the one nested in it is not passed up to root, so 2 are counted.
  EXPECT_EQ(build(begin + R"(<Control><Control /></Control><Control />)" + end), 2);
  // A tag closed by the wrong name spoils the whole skin, not just that element.
  EXPECT_EQ(build(begin + "<Control></Wrong>" + end), 0);
  EXPECT_EQ(build("missing.xml"), 0);
  EXPECT_EQ(build(""), 0);
}

// The receiver list names two controls: "./inner" is looked up from the row, "a" by its name in
// the window. The bubbled event names a receiver that does not exist, which must not keep the skin
// from working.
TEST_F(ControlTest, SkinsChangeControlsOnEvents) {
  SkinWindow window(R"(<VBox name="root"><BubbledEvent type="click" receiver="none"/>
      <HBox name="row" height="30"><Event type="mouseenter" receiver="./inner a" applyattribute="bkcolor=&quot;red&quot; alpha=&quot;9&quot;"/>
      <Control name="inner"/></HBox><Control name="a"/></VBox>)");
  act::Move(window.GetHandle(), window.CenterOf("a"));
  // Entering "a" is no event of the row, so the attributes are not applied yet.
  EXPECT_EQ(window.FindControl("inner")->GetAlpha(), 255);
  window.FindControl("row")->SendEvent(ui::kEventMouseEnter);
  EXPECT_EQ(window.FindControl("inner")->GetAlpha(), 9);
  EXPECT_EQ(window.FindControl("a")->GetAlpha(), 9);
}

}  // namespace
