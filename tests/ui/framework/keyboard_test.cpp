/*
 * Checks where keys and the pointer lead the focus, and how drags begin, move and end.
 * KeyboardTest holds the window and reports the focused control after each key; DragTest adds raw
 * pointer events with the left button held. A test fills window_ first, then sends input either
 * through act:: or straight into OnPointer() and OnKey(), which allows events with exact modifiers
 * or without a release. Layout is run by hand where positions are read after a change.
 */
#include <memory>

#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/splitter.h"
#include "ui/framework/virtual_list_box.h"

namespace {

using test::SkinWindow;
namespace act = test::act;

class KeyboardTest : public test::ToolkitTest {
 protected:
  // Returns the name of the control that has the focus after the key, or an empty string if none
  // has it. window_ must be set before, because it is dereferenced without a check.
  std::string Press(int key, platform::Modifiers modifiers = {}) {
    act::Press(key, modifiers);
    return window_->GetFocusControl() ? window_->GetFocusControl()->GetName() : "";
  }
  // A member of the derived fixture, so it is destroyed before the parts of ToolkitTest.
  std::unique_ptr<SkinWindow> window_;
};

// Rows that are options themselves, each with a star.
class Stars : public ui::VListBox2 {
 public:
  Stars() {
    SetName("list");
    EnableScrollBar(true, false);
    SetElementHeight(20);
  }
  // The star has to be the first child, since FillElement() finds it by position.
  ui::Control* CreateElement() override {
    auto* const row = new ui::OptionBox;
    auto* const star = new ui::CheckBox;
    star->SetName("star");
    row->Add(star);
    return row;
  }
  // An element serves different rows as the list scrolls, so both values are set each time,
  // including unselecting. Only row 1 is selected, and the star's data id tells which row it
  // stands for at the moment.
  void FillElement(ui::Control* element, int index) override {
    static_cast<ui::OptionBox*>(element)->Selected(index == 1);
    static_cast<ui::OptionBox*>(element)->GetItemAt(0)->SetDataID(std::to_string(index));
  }
  int GetDataCount() const override { return 1000; }
};

// With 1000 rows the list still counts as a single stop for Tab, which goes round from "behind" to
// "before". The right arrow enters the selected row.
TEST_F(KeyboardTest, TabPassesALongListAndArrowsReachItsButtons) {
  window_ = std::make_unique<SkinWindow>(R"(<VBox><Button name="before" height="20" /><VBox name="place" />
      <Button name="behind" height="20" /></VBox>)");
  auto* const list = new Stars;
  window_->FindControl<ui::Box>("place")->Add(list);
  window_->Layout();
  for (const char* name : {"before", "list", "behind", "before", "list"}) EXPECT_EQ(Press(platform::kKeyTab), name);
  EXPECT_EQ(Press(platform::kKeyRight), "star");
  EXPECT_EQ(window_->GetFocusControl()->GetDataID(), "1");
  // Refills the elements while the star has the focus, which must stay where it is.
  list->Refresh();
  EXPECT_EQ(Press(platform::kKeySpace), "star");
  // Rows are 20 high, so row 1000 / 20 = 50 is now at the top and row 1 is far out of view. The
  // focus falls back to the list instead of staying on a star that belongs to another row.
  list->SetScrollPosY(1000);  // its element shows another row now
  EXPECT_EQ(window_->GetFocusControl(), list);
  EXPECT_EQ(Press(platform::kKeyRight), "list") << "the selected row is out of view";
  list->SetScrollPosY(0);
  EXPECT_EQ(Press(platform::kKeyRight), "star");
  // Tab from inside a row leaves the list altogether rather than going to the next star.
  EXPECT_EQ(Press(platform::kKeyTab), "behind");
}

TEST_F(KeyboardTest, ArrowsLeadThroughTheButtonsOfARow) {
  window_ = std::make_unique<SkinWindow>(R"(<VBox><VListBox name="list"><ListContainerElement name="a" height="20">
      <HBox><Button name="edit" /><Button enabled="false" /><Button name="delete" /></HBox></ListContainerElement>
      <ListContainerElement name="b" height="20" /></VListBox></VBox>)");
  int deleted = 0;
  window_->FindControl("delete")->AttachClick([&](const ui::EventArgs&) { return ++deleted > 0; });
  window_->FindControl<ui::ListBox>("list")->SelectItem(0, true);
  // The disabled button between the two is skipped, and at the last button a further press stays
  // there.
  for (const char* name : {"edit", "delete", "delete"}) EXPECT_EQ(Press(platform::kKeyRight), name);
  Press(platform::kKeyReturn);
  EXPECT_EQ(deleted, 1);
  // Going left past the first button leads to the row itself, where it stops.
  for (const char* name : {"edit", "a", "a"}) EXPECT_EQ(Press(platform::kKeyLeft), name);
  Press(platform::kKeyRight);
  // Down works from a button too: the focus moves to the next row, not to another button of this
  // one.
  EXPECT_EQ(Press(platform::kKeyDown), "b");
}

// Twelve rows of 30 make 360 pixels, meant to be more than the form shows, so the focus has to
// take the scroll position along.
TEST_F(KeyboardTest, WhatTabLeadsToComesIntoView) {
  std::string fields;
  for (int i = 0; i < 12; ++i) {
    fields += R"(<HBox height="30"><RichEdit wanttab="false" multiline="false" /></HBox>)";
  }
  window_ = std::make_unique<SkinWindow>(R"(<VBox padding="0,9,0,0"><ScrollableBox name="form" vscrollbar="true">)" +
                                         fields + "</ScrollableBox></VBox>");
  auto* const form = window_->FindControl<ui::ScrollableBox>("form");
  for (int i = 0; i < 24; ++i) {
    // The first 12 presses go forward and the next 12 go back with shift, so scrolling is checked
    // in both directions.
    Press(platform::kKeyTab, {.shift = i >= 12});
    const ui::Rect field = window_->GetFocusControl()->GetPosWithScrollOffset();
    // Uniting the form with a rectangle inside it changes nothing, so equality means that the
    // field is wholly in view.
    EXPECT_EQ(platform::Unite(field, form->GetPos()), form->GetPos()) << i;
  }
  static_cast<ui::Box*>(form->GetItemAt(11))->GetItemAt(0)->SetFocus();
  // Scrolls the focused last field out of view by hand. Typing has to bring it back, which for the
  // last row means the end of the scroll range.
  form->SetScrollPosY(0);
  act::Type("a");
  EXPECT_EQ(form->GetScrollPos().height, form->GetScrollRange().height) << "nobody types where nothing is seen";
}

// This text takes Tab as a character, so the modifiers are the way out: ctrl leads forward, shift
// back, and both together back.
TEST_F(KeyboardTest, ShiftAndCtrlLeadOutOfATextWithTabs) {
  window_ = std::make_unique<SkinWindow>(R"(<VBox><Button name="before" height="20" /><RichEdit name="text" />
      <Button name="behind" height="20" /></VBox>)");
  for (const auto& [modifiers, name] : {std::pair<platform::Modifiers, const char*>{{}, "text"},
                                        {{.shift = true}, "before"},
                                        {{.ctrl = true}, "behind"},
                                        {{.ctrl = true, .shift = true}, "before"}}) {
    window_->FindControl("text")->SetFocus();
    EXPECT_EQ(Press(platform::kKeyTab, modifiers), name);
  }
  // Of the four presses only the plain one typed anything; the others left no tab behind.
  EXPECT_EQ(window_->FindControl<ui::RichEdit>("text")->GetText(), "\t");
}

// The click does not move the focus to the button, yet Tab still can.
TEST_F(KeyboardTest, AClickMayLeaveTheFocusToTheKeys) {
  window_ = std::make_unique<SkinWindow>(R"(<VBox><RichEdit name="text" wanttab="false" height="20" />
      <Button name="tab" width="50" height="20" nofocus="click" /></VBox>)");
  window_->FindControl("text")->SetFocus();
  act::Click(window_->GetHandle(), window_->CenterOf("tab"));
  EXPECT_EQ(window_->GetFocusControl()->GetName(), "text");
  EXPECT_EQ(Press(platform::kKeyTab), "tab");
}

// Nobody holds a key any more when a busy client comes to handle the event.
TEST_F(KeyboardTest, AnEventBringsTheKeysThatWereHeld) {
  window_ =
      std::make_unique<SkinWindow>(R"(<VBox><Button name="a" width="50" height="50" /><Button name="b" /></VBox>)");
  uint32_t held = 0;
  const auto listen = [&](const ui::EventArgs& args) {
    held = args.key_state;
    return true;
  };
  window_->FindControl("a")->AttachClick(listen);
  // Sends press and release directly with ctrl only in the event record. No key is really held, so
  // the handler can learn of ctrl only from the event.
  for (const auto type : {platform::PointerEvent::kDown, platform::PointerEvent::kUp}) {
    window_->OnPointer(
        {.type = type, .button = platform::Button::kLeft, .position = {9, 9}, .modifiers = {.ctrl = true}});
  }
  EXPECT_EQ(held, ui::kHeldCtrl);
  window_->FindControl("a")->AttachEvent(ui::kEventKeyDown, listen);
  window_->OnKey({.key = platform::kKeyDelete, .modifiers = {.shift = true}});
  EXPECT_EQ(held, ui::kHeldShift);
  window_->OnKey({.key = platform::kKeyTab, .modifiers = {.shift = true}});
  EXPECT_EQ(window_->GetFocusControl()->GetName(), "b");
}

class DragTest : public KeyboardTest {
 protected:
  void Send(platform::PointerEvent::Type type, int x) {
    window_->OnPointer({.type = type, .button = platform::Button::kLeft, .left_held = true, .position = {x, 9}});
  }
};

// The distance between pointer and splitter edge, set by the press, has to hold through the whole
// drag. The splitter starts at 50 and is pressed at 52, so its edge belongs 2 pixels left of the
// pointer.
TEST_F(DragTest, ASplitterStaysUnderThePointer) {
  window_ = std::make_unique<SkinWindow>(R"(<HBox><Control name="left" width="50" />
      <Splitter name="splitter" width="6" /><Control /></HBox>)");
  auto* const splitter = window_->FindControl<ui::Splitter>("splitter");
  std::string heard;
  splitter->SetDragCallback([&](bool dragged) { heard += dragged ? "begins " : "ends "; });
  // The width has a floor of 30, so a move may be carried out in part or not at all. The splitter
  // has to cope with that, since the callback reports nothing back.
  splitter->SetMoveCallback([&](int way) {
    ui::Control* const left = window_->FindControl("left");
    left->SetFixedWidthInPixels(std::max(left->GetWidth() + way, 30));
  });
  Send(platform::PointerEvent::kDown, 52);
  // Three moves come without a layout between them; the last, 82, must still give 82 - 2 = 80.
  for (const int x : {60, 75, 82}) Send(platform::PointerEvent::kMove, x);  // faster than it is painted
  window_->Layout();
  EXPECT_EQ(splitter->GetPos().left, 80);
  // At 5 and 20 the width stays at 30. Coming back to 62 must give 60; merely adding up the
  // pointer's steps would give 30 + 15 + 42 = 87.
  for (const int x : {5, 20, 62}) Send(platform::PointerEvent::kMove, x);  // beyond its end and back
  Send(platform::PointerEvent::kUp, 62);
  window_->Layout();
  EXPECT_EQ(splitter->GetPos().left, 60);
  Send(platform::PointerEvent::kDown, 62);
  // Losing the window's focus ends the drag without a release, so the move to 90 has no effect and
  // the second "ends " is heard.
  window_->OnFocus(false);
  Send(platform::PointerEvent::kMove, 90);
  window_->Layout();
  EXPECT_EQ(splitter->GetPos().left, 60);
  EXPECT_EQ(heard, "begins ends begins ends ");
}

// A control that was pressed hears its button up when the window loses the focus, at a point
// outside it so that it does not pass for a click. The real release later adds nothing to the log.
TEST_F(DragTest, EndsWithTheFocus) {
  window_ = std::make_unique<SkinWindow>(R"(<HBox><Control name="a" /></HBox>)");
  std::string heard;
  ui::Control* const control = window_->FindControl("a");
  control->AttachButtonDown([&](const ui::EventArgs&) { return !(heard += "down ").empty(); });
  control->AttachButtonUp([&](const ui::EventArgs& args) {
    return !(heard += control->IsPointInWithScrollOffset(args.mouse_point) ? "up " : "up outside ").empty();
  });
  Send(platform::PointerEvent::kDown, 9);
  window_->OnFocus(false);
  Send(platform::PointerEvent::kUp, 9);
  EXPECT_EQ(heard, "down up outside ");
}

}  // namespace
