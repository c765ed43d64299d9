/*
 * Works a text edit as a user would, by typing, clicking, dragging and composing, and compares its
 * text, selection, measured size, scroll position and painted pixels with worked-out values. Many
 * tests open a small window through the fixture, which keeps the window and the edit for helpers
 * that find a character, read the selection or count pixels of a colour. Opening again replaces
 * both. Other tests build a window of their own, which those helpers do not see.
 */
#include "ui/framework/rich_edit.h"

#include <memory>
#include <vector>

#include "platform/window/canvas.h"
#include "platform/window/offered_data.h"
#include "tests/support/becomes.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"

namespace {

using test::PixelAt;
using test::SkinWindow;
using ui::Rect;
using ui::RichEdit;
namespace act = test::act;

constexpr platform::Modifiers kCtrl{.ctrl = true}, kShift{.shift = true};

// window_ owns the edit and edit_ only points into it, so an earlier pointer is dead once window_
// is reset or replaced. The helpers need Open or OpenFocused to have run.
class RichEditTest : public test::ToolkitTest {
 protected:
  // One edit at the top, 120 x 40, and a button below.
  RichEdit* Open(const std::string& attributes) {
    window_ = std::make_unique<SkinWindow>("<VBox name=\"root\"><RichEdit name=\"edit\" width=\"120\" " +
                                           std::string("height=\"40\" ") + attributes +
                                           " /><Button name=\"button\" width=\"50\" height=\"30\" /></VBox>");
    window_->GetRoot()->SetBkColorValue(0xFFFFFFFF);
    return edit_ = window_->FindControl<RichEdit>("edit");
  }
  RichEdit* OpenFocused(const std::string& attributes) {
    Open(attributes)->SetFocus();
    return edit_;
  }
  void Click(platform::Point point) { act::Click(window_->GetHandle(), point); }
  // Just inside the left edge of the character and eight pixels down, so that a click puts the
  // caret before it. The place moves along when the text is scrolled.
  platform::Point PlaceOf(int character) const {
    const platform::Point corner = edit_->PosFromChar(character);
    return {corner.x + 1, corner.y + 8};
  }
  std::pair<int, int> Selection() const {
    std::pair<int, int> selection;
    edit_->GetSel(&selection.first, &selection.second);
    return selection;
  }
  // How many pixels of the edit have this colour.
  int Count(uint32_t color) const {
    const platform::ImagePtr picture = act::Grab(window_->GetHandle());
    int count = 0;
    // Scans just the 120 x 40 of the edit, not the button below. The match is exact, so softened
    // edges of letters do not count.
    for (int y = 0; y < 40; ++y) {
      for (int x = 0; x < 120; ++x) count += PixelAt(picture, {x, y}) == color;
    }
    return count;
  }

  std::unique_ptr<SkinWindow> window_;
  RichEdit* edit_ = nullptr;
};

TEST_F(RichEditTest, IsEditedWithPointerAndKeys) {
  Open("text=\"one two\"");
  act::Type("x");
  EXPECT_EQ(edit_->GetText(), "one two") << "without the focus";
  Click(PlaceOf(3));
  act::Type("!");
  EXPECT_EQ(edit_->GetText(), "one! two");
  act::Drag(window_->GetHandle(), PlaceOf(0), PlaceOf(4));
  EXPECT_EQ(edit_->GetSelText(), "one!");
  // Cutting leaves the space and the second word, End goes behind them and the paste adds the rest
  // there. The two undos take back the paste, then the cut.
  act::Press('X', kCtrl);
  act::Press(platform::kKeyEnd);
  act::Press('V', kCtrl);
  EXPECT_EQ(edit_->GetText(), " twoone!");
  act::Press('Z', kCtrl);
  act::Press('Z', kCtrl);
  EXPECT_EQ(edit_->GetText(), "one! two");
  act::DoubleClick(window_->GetHandle(), PlaceOf(6));
  EXPECT_EQ(edit_->GetSelText(), "two");
  Click({25, 55});
  EXPECT_EQ(edit_->GetSelText(), "") << "the focus is elsewhere";
  act::Type("x");
  EXPECT_EQ(edit_->GetText(), "one! two");
}

TEST_F(RichEditTest, ChineseIsComposedInPlace) {
  OpenFocused("text=\"ab\" prompttext=\"prompt\"");
  edit_->SetSel(1, 1);
  act::Compose("nihao", "你好");
  EXPECT_EQ(edit_->GetText(), "a你好b");
  edit_->SetText("");
  const int width = edit_->GetNaturalSize(0).width;
  window_->OnComposition({"ni", 2});
  EXPECT_GT(edit_->GetNaturalSize(0).width, width + 5);
  // Losing the focus drops the unfinished composition, so the width falls back to that of the
  // empty edit, and a later composition is refused.
  window_->FindControl("button")->SetFocus();
  EXPECT_EQ(edit_->GetNaturalSize(0).width, width) << "it does not stay behind";
  EXPECT_FALSE(window_->OnComposition({"ha", 2}));
}

// Keys, and what comes of them: the text, or an event.
TEST_F(RichEditTest, AnInputMethodCorrectsWhatWasTyped) {
  SkinWindow window(R"(<VBox><RichEdit name="edit" multiline="false" /></VBox>)");
  auto* const edit = window.FindControl<ui::RichEdit>("edit");
  edit->SetFocus();
  act::Type("a teh ");
  // The caret is at 6, behind the trailing space. Four back is 2, where the three letters of the
  // wrong word begin; the caret must stay at the end for the next letter.
  act::Correct(-4, 3, "the");
  EXPECT_EQ(edit->GetText(), "a the ");
  act::Type("b");
  EXPECT_EQ(edit->GetText(), "a the b");
  act::Correct(-1, 1, "");
  EXPECT_EQ(edit->GetText(), "a the ");
  const platform::TextAround around = window.GetTextAround();
  EXPECT_EQ(around.before, "a the ");
  edit->SetPassword(true);
  EXPECT_EQ(window.GetTextAround().before, "");
}

TEST_F(RichEditTest, ALineBeginsWhereItsLanguageDoes) {
  SkinWindow window(R"(<VBox><RichEdit name="edit" multiline="false" /></VBox>)");
  auto* const edit = window.FindControl<ui::RichEdit>("edit");
  const auto get_x = [edit](int position) { return edit->PosFromChar(position).x; };
  // The four Hebrew letters are characters 0 to 3 and the mark is 4. The mark has no direction of
  // its own and follows the line, so x falls as the index grows.
  edit->SetText("שלום!");
  EXPECT_LT(get_x(4), get_x(3)) << "the sign at the end is the leftmost";
  EXPECT_LT(get_x(3), get_x(0));
  edit->SetText("Hi!");
  EXPECT_GT(get_x(2), get_x(0));
}

TEST_F(RichEditTest, RulesSayWhatIsTyped) {
  // Each case types a, presses the key, then types 1 and a space. The result is the text with the
  // names of the events heard put behind it, so "a1 return" is the text "a1 " and a return event.
  struct Case {
    const char* attributes;
    int key;
    platform::Modifiers modifiers;
    const char* result;
  };
  constexpr int kTab = platform::kKeyTab, kReturn = platform::kKeyReturn;
  // With wantreturnmsg the plain key is an event and Shift makes it a line break;
  // returnmsgwantctrl leaves the event to Ctrl. A number edit drops the letter and the space but
  // keeps the tab. A read-only edit still tells of the tab, a disabled one does not.
  const Case kCases[] = {
      {"", kReturn, {}, "a\n1 "},
      {"multiline=\"false\"", kReturn, {}, "a1 "},
      {"wantreturnmsg=\"true\"", kReturn, {}, "a1 return"},
      {"wantreturnmsg=\"true\"", kReturn, kShift, "a\n1 "},
      {"wantreturnmsg=\"true\" returnmsgwantctrl=\"true\"", kReturn, {}, "a\n1 "},
      {"wantreturnmsg=\"true\" returnmsgwantctrl=\"true\"", kReturn, kCtrl, "a1 return"},
      {"", kTab, {}, "a\t1 "},
      {"wanttab=\"false\"", kTab, {}, "a1 tab"},
      {"number=\"true\"", kTab, {}, "\t1"},
      {"readonly=\"true\"", kTab, {}, "tab"},
      {"enabled=\"false\"", kTab, {}, ""},
  };
  for (const Case& one : kCases) {
    SCOPED_TRACE(one.attributes);
    OpenFocused(one.attributes);
    std::string heard;
    for (const auto& [type, word] : {std::pair(ui::kEventReturn, "return"), std::pair(ui::kEventTab, "tab")}) {
      edit_->AttachEvent(type, [&heard, word = word](const ui::EventArgs&) {
        heard += word;
        return false;  // or a tab would lead to the button
      });
    }
    act::Type("a");
    act::Press(one.key, one.modifiers);
    act::Type("1 ");
    EXPECT_EQ(edit_->GetText() + heard, one.result);
  }
  OpenFocused("");
  edit_->SetNumberOnly();
  edit_->SetLimitText(4);
  platform::SetClipboard({.text = "ab"});
  // Composed text is sifted like typed text, so just the 1 stays. The paste is not sifted and
  // makes it 1ab, and then the limit of four has room for the 2 alone.
  act::Compose("yi", "一1");
  edit_->Paste();
  act::Type("234");
  EXPECT_EQ(edit_->GetText(), "1ab2") << "only what is typed is sifted";
}

TEST_F(RichEditTest, APasswordGivesNothingAway) {
  platform::SetClipboard({.text = "before"});
  OpenFocused("password=\"true\" text=\"iWi\"");
  // The two texts would differ in width in a proportional font. That both measure the same shows
  // that the width comes from the mask and tells nothing about the letters.
  const int width = edit_->GetNaturalSize(0).width;
  edit_->SetPasswordChar("");
  act::Press('A', kCtrl);
  act::Press('C', kCtrl);
  act::Press('X', kCtrl);
  edit_->Copy();
  EXPECT_EQ(platform::GetClipboard().GetText(), "before");
  EXPECT_EQ(ui::GetPasswordEditText(*edit_), "iWi");
  edit_->SetText("WWW");
  EXPECT_EQ(edit_->GetNaturalSize(0).width, width);
  window_->OnComposition({"ni", 2});  // a method that goes on after it was switched off
  EXPECT_EQ(edit_->GetNaturalSize(0).width, width);
}

TEST_F(RichEditTest, LinksAmongTextAreClicked) {
  Open("rich=\"true\" readonly=\"true\" text=\"see \"");
  edit_->AppendLinkText("here", "red", "first");
  edit_->AppendText(" or ", false);
  edit_->AppendLinkText("there", "blue", "second");
  edit_->AppendText(".", false);
  std::string clicked;
  edit_->AttachEvent(ui::kEventLinkClick, [&](const ui::EventArgs& args) {
    std::string data;
    EXPECT_TRUE(edit_->GetLinkAtPoint(args.mouse_point, &data));
    clicked += data + " ";
    return true;
  });
  edit_->SetSel(2, 2);
  window_->Layout();
  // The first link covers characters 4 to 7, the second 12 to 16. So 4, 7 and 12 are clicks on
  // links, while 3, 8 and 17 hit the plain text beside them, and the last of these leaves the
  // caret at 17.
  for (const int character : {4, 3, 7, 8, 12, 17}) Click(PlaceOf(character));
  EXPECT_EQ(clicked, "first first second ");
  EXPECT_EQ(Selection(), std::pair(17, 17));
  Click(PlaceOf(5));
  EXPECT_EQ(Selection(), std::pair(17, 17)) << "the caret stays";
  EXPECT_GT(Count(0xFFFF0000) + Count(0xFF0000FF), 0);
  Click({110, 30});
  // The same letters stand at 4 to 7 again, so a link remembered by its position would still
  // answer the click.
  edit_->SetText("see here");
  window_->Layout();
  Click(PlaceOf(5));
  EXPECT_EQ(clicked, "first first second first ") << "forgotten with the text";
}

TEST_F(RichEditTest, ChipsStandAmongText) {
  OpenFocused("");
  std::string drawn;
  edit_->SetDrawObjectCallback([&drawn](int id, platform::Canvas* canvas, const Rect& rect, bool selected) {
    drawn += std::to_string(id) + (selected ? "* " : " ");
    canvas->FillRect(rect, id == 1 ? 0xFFFF0000 : 0xFF0000FF);
  });
  act::Type("to");
  // An object is one character of the length but adds nothing to GetText: two letters, two objects
  // and the mark make 5. The first object paints 30 x 20, which is 600 pixels.
  edit_->GetTextServices()->InsertObject(1, {30, 20});
  edit_->GetTextServices()->InsertObject(2, {20, 20});
  act::Type("!");
  EXPECT_EQ(edit_->GetText(), "to!");
  EXPECT_EQ(edit_->GetTextLength(), 5);
  EXPECT_EQ(Count(0xFFFF0000), 600);
  // Character 3 is the second object, so the caret lands between the two and Backspace takes the
  // first.
  Click(PlaceOf(3));
  act::Press(platform::kKeyBackspace);
  EXPECT_EQ(Count(0xFFFF0000), 0);
  act::Press('Z', kCtrl);
  edit_->SetSel(3, 4);
  drawn.clear();
  act::Grab(window_->GetHandle());
  EXPECT_TRUE(drawn.ends_with("1 2* ")) << drawn;
  edit_->SetDeselectOnKillFocus(false);
  window_->FindControl("button")->SetFocus();
  drawn.clear();
  act::Grab(window_->GetHandle());
  EXPECT_TRUE(drawn.ends_with("1 2 ")) << "selected still, but that is hidden: " << drawn;
  EXPECT_EQ(Selection(), std::pair(3, 4));
}

TEST_F(RichEditTest, ABarIsThereWhenTheTextNeedsIt) {
  Open("vscrollbar=\"true\"");
  ui::ScrollBar* const bar = edit_->GetVerticalScrollBar();
  EXPECT_FALSE(bar->IsUsable());
  edit_->SetText("1\n2\n3\n4\n5\n6");
  const int line = edit_->GetNaturalSize(0).height / 6;
  EXPECT_EQ(bar->GetScrollRange(), 6 * line - 40);
  EXPECT_EQ(bar->GetScrollPos(), 0) << "without the focus it begins at the top";
  edit_->SetFocus();
  EXPECT_EQ(bar->GetScrollPos(), 6 * line - 40) << "the caret is seen";
  // The caret stays at the end, out of sight. Return is entered there, adds a seventh line and
  // scrolls back to it.
  edit_->SetScrollPosY(0);
  EXPECT_EQ(PlaceOf(0).y, 8);
  act::Press(platform::kKeyReturn);
  EXPECT_EQ(bar->GetScrollPos(), 7 * line - 40);
  // Lines that fit the whole width, but not beside a bar, and there are just as many as fit.
  std::string words = "w";
  while (edit_->GetNaturalSize(0).width < 114) edit_->SetText(words += "w");
  edit_->SetText(words + "\n" + words);
  EXPECT_FALSE(bar->IsUsable());
  // The third line is too much for the height. The bar that appears narrows the room, so both long
  // lines wrap into two, and the empty one makes 5.
  edit_->AppendText("\n", true);
  EXPECT_TRUE(bar->IsUsable());
  EXPECT_EQ(edit_->GetLineCount(), 5);
  // The bar has to go again. Beside it the two lines would still wrap to four and seem to need it,
  // so the need must be judged at the full width.
  act::Press(platform::kKeyBackspace);
  EXPECT_FALSE(bar->IsUsable());
  EXPECT_EQ(edit_->GetLineCount(), 2);
}

TEST_F(RichEditTest, OneLineMovesSidewaysAndStandsWhereItIsAligned) {
  const std::vector<std::pair<const char*, int>> aligned = {{"top", 0}, {"vcenter", 1}, {"bottom", 2}};
  for (const auto& [word, halves] : aligned) {
    Open(std::string("multiline=\"false\" autohscroll=\"true\" text=\"x\" align=\"") + word + "\"");
    // With 24 pixels to spare, for example, the text would begin at 0, 12 or 24.
    const int spare = 40 - edit_->GetNaturalSize(0).height;
    EXPECT_EQ(edit_->PosFromChar(0).y, spare * halves / 2) << word;
  }
  edit_->SetFocus();
  act::Type("many words that do not fit into the room");
  EXPECT_LT(edit_->PosFromChar(0).x, -50);
  EXPECT_EQ(edit_->PosFromChar(edit_->GetTextLength()).x, 119);
  act::Press(platform::kKeyHome);
  EXPECT_EQ(edit_->PosFromChar(0).x, 0);
  // The text goes on while the pointer rests beside it.
  window_->OnPointer({.type = platform::PointerEvent::kDown, .button = platform::Button::kLeft, .position = {5, 20}});
  // This is 20 pixels to the right of the edit. No more pointer events follow, so the selection
  // reaches the end only if the edit goes on by itself.
  window_->OnPointer({.left_held = true, .position = {140, 20}});
  EXPECT_TRUE(test::RunUntil([this] { return Selection().second == edit_->GetTextLength(); }));
  window_->OnPointer({.type = platform::PointerEvent::kUp, .button = platform::Button::kLeft, .position = {140, 20}});
}

// As wide or as high as the text, at every scale; the size that it names is one in which nothing wraps.
TEST_F(RichEditTest, TakesTheSizeOfItsText) {
  for (const int dpi : {96, 120, 144, 192}) {
    SCOPED_TRACE(dpi);
    act::SetDpi(dpi);
    SkinWindow window(R"(<VBox><RichEdit name="high" width="60" height="auto" padding="5,3,5,3" />
        <RichEdit name="wide" width="auto" height="auto" text="wide" /><RichEdit name="set" /></VBox>)",
                      {600, 600});
    auto* const high = window.FindControl<RichEdit>("high");
    auto* const set = window.FindControl<RichEdit>("set");
    const auto line = window.ScaleInt(60) > 0 ? platform::GetLineHeight(high->GetFont()) : 0;
    const int padding = 2 * window.ScaleInt(3);
    EXPECT_EQ(high->GetHeight(), line + padding);
    high->SetFocus();
    act::Type("words in lines");
    const int lines = high->GetLineCount();
    EXPECT_GT(lines, 1);
    EXPECT_EQ(high->GetHeight(), lines * line + padding);
    EXPECT_EQ(high->PosFromChar(0).y, window.ScaleInt(3));
    act::Press('A', kCtrl);
    act::Press(platform::kKeyDelete);
    EXPECT_EQ(high->GetHeight(), line + padding);
    EXPECT_EQ(window.FindControl<RichEdit>("wide")->GetLineCount(), 1);
    // Each round adds letters and another place to break. The edit gets exactly the width it asks
    // for when room is ample; too small an answer would wrap the last word.
    for (int letters = 1; letters < 20; ++letters) {
      set->AppendText("a b", false);
      set->SetFixedWidthInPixels(set->GetNaturalSize(9999).width);
      window.Layout();
      ASSERT_EQ(set->GetLineCount(), 1) << set->GetText();
    }
  }
}

TEST_F(RichEditTest, LooksSayWhatItIs) {
  const std::string prompt = "prompttext=\"██\" promptcolor=\"red\" ";
  Open(prompt);
  EXPECT_GT(Count(0xFFFF0000), 50);
  edit_->SetFocus();
  act::Type("x");
  EXPECT_EQ(Count(0xFFFF0000), 0);
  Open(prompt + "readonly=\"true\"");
  EXPECT_EQ(Count(0xFFFF0000), 0);
  Open("text=\"██\" normaltextcolor=\"green\" disabledtextcolor=\"blue\" caretcolor=\"red\"");
  EXPECT_GT(Count(0xFF00FF00), 50);
  EXPECT_EQ(Count(0xFFFF0000), 0);
  edit_->SetFocus();
  EXPECT_GT(Count(0xFFFF0000), 10);
  EXPECT_TRUE(test::Becomes([this] { return Count(0xFFFF0000); }, 0)) << "it blinks";
  // The wait above ended with the caret dark, so it can be seen here only if moving it starts the
  // blinking afresh.
  act::Press(platform::kKeyHome);
  EXPECT_GT(Count(0xFFFF0000), 10) << "seen at once where it goes";
  edit_->SetSelAll();
  EXPECT_EQ(Count(0xFFFF0000), 0) << "a selection has none";
  edit_->SetEnabled(false);
  EXPECT_GT(Count(0xFF0000FF), 50);
}

// Who is destroyed in which event. The address sanitizer sees whoever touches it afterwards.
TEST_F(RichEditTest, CallbacksDestroyWhatCallsThem) {
  // Each act must raise an event attached below or change the selection, or called stays false.
  // Home does so by collapsing the full selection.
  const std::vector<std::pair<const char*, std::function<void()>>> acts = {
      {"typing", [] { act::Type("x"); }},
      {"composing", [] { act::Compose("ni", "你"); }},
      {"deleting", [] { act::Press(platform::kKeyBackspace); }},
      {"return", [] { act::Press(platform::kKeyReturn); }},
      {"tab", [] { act::Press(platform::kKeyTab); }},
      {"a link", [this] { Click(PlaceOf(1)); }},
      {"selecting", [] { act::Press(platform::kKeyHome); }},
      {"leaving", [this] { window_->FindControl("button")->SetFocus(); }},
      {"appending", [this] { edit_->AppendText("x\n\n\n\n", true); }},
      {"appending a link", [this] { edit_->AppendLinkText("x", "red", ""); }},
      {"scrolling", [this] { edit_->SetScrollPosY(1); }},
  };
  for (const bool window_too : {false, true}) {
    for (const auto& [name, action] : acts) {
      SCOPED_TRACE(name);
      OpenFocused("rich=\"true\" wanttab=\"false\" wantreturnmsg=\"true\" vscrollbar=\"true\"");
      edit_->AppendLinkText("link", "red", "");
      edit_->AppendText("\n\n\n", false);
      window_->Layout();
      // Typing, Backspace and Home need a selection to change. At the top the link can be clicked,
      // and scrolling to 1 is a real move.
      edit_->SetSelAll();
      edit_->SetScrollPosY(0);
      bool called = false;
      const auto destroy = [this, &called, window_too] {
        // One act can raise several events. After the first, window_ is empty or edit_ points to a
        // dead control, so later calls must do nothing.
        if (std::exchange(called, true)) return;
        if (window_too) {
          window_.reset();
        } else {
          window_->FindControl<ui::Box>("root")->SetDelayedDestroy(false);
          window_->FindControl<ui::Box>("root")->Remove(edit_);
        }
      };
      // Attached after the text, selection and scroll position are prepared, as these steps could
      // set off the destruction too early.
      for (const ui::EventType type : {ui::kEventTextChange, ui::kEventReturn, ui::kEventTab, ui::kEventLinkClick,
                                       ui::kEventScrollChange, ui::kEventScrollAppear}) {
        edit_->AttachEvent(type, [&destroy](const ui::EventArgs&) {
          destroy();
          return true;
        });
      }
      edit_->SetSelChangeCallback([&destroy](platform::TextEngine*) { destroy(); });
      action();
      EXPECT_TRUE(called);
      act::Settle();
    }
  }
}

TEST(DisplayWidthTest, CountsChineseTwice) {
  // Two letters count 1 each and the Chinese sign 2. The three characters of the next string also
  // make 4, so not every ASCII character counts 1.
  EXPECT_EQ(ui::CountDisplayWidth("ab邮"), 4);
  EXPECT_EQ(ui::CountDisplayWidth("~ \t"), 4);
  EXPECT_EQ(ui::CountDisplayWidth(""), 0);
}

}  // namespace
