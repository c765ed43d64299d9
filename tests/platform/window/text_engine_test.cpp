/*
 * Drives a TextEngine through its event calls and checks what it holds and shows. The fixture is
 * the engine's client, so what the engine reports lands in the fixture's own fields: the number of
 * changes, the last caret rectangle and the objects drawn. Tests feed in keys, text, compositions
 * and pointer events, then read back text, selection and geometry. Positions count UTF-16 units,
 * so one letter may take two of them, while an inserted object takes one.
 */
#include "platform/window/text_engine.h"

#include <gtest/gtest.h>

#include "platform/base/time.h"
#include "platform/window/offered_data.h"
#include "tests/platform/window/window_test_support.h"

namespace platform {
namespace {

class TextEngineTest : public test::WindowTest, public TextEngineClient {
 protected:
  TextEngineTest() : engine_(std::make_unique<TextEngine>(this)) {}

  void Press(int key, Modifiers modifiers = {}) { engine_->OnKey({.key = key, .modifiers = modifiers}); }
  void Type(const std::string& text) { engine_->OnText({text}); }
  std::string Text() const { return engine_->GetText(); }
  std::pair<int, int> Selection() const {
    std::pair<int, int> range;
    engine_->GetSelection(&range.first, &range.second);
    return range;
  }
  std::shared_ptr<Image> Paint() {
    const std::shared_ptr<Image> image = Image::Make(200, 60);
    Canvas canvas(image);
    // The white ground gives each painting the same start, so that two images can be compared
    // pixel by pixel.
    canvas.FillRect({0, 0, 200, 60}, 0xFFFFFFFF);
    engine_->Paint(&canvas, {0, 0, 200, 60}, {});
    return image;
  }

  void OnTextChanged() override {
    ++text_changes_;
    // The engine dies here while its own call is still running; the fixture and its counter live
    // on.
    if (destroy_on_change_) engine_.reset();
  }
  void OnCaretMoved(const Rect& caret) override { caret_ = caret; }
  // Entries add up over several paintings, as nothing clears the list.
  void DrawObject(int id, Canvas*, const Rect& rect, bool selected) override { drawn_.push_back({id, rect, selected}); }

  struct Drawn {
    int id;
    Rect rect;
    bool selected;
  };
  std::unique_ptr<TextEngine> engine_;
  int text_changes_ = 0;
  bool destroy_on_change_ = false;
  Rect caret_;
  std::vector<Drawn> drawn_;
};

constexpr Modifiers kCtrl = {.ctrl = true}, kShift = {.shift = true};

TEST_F(TextEngineTest, TypesMovesAndDeletes) {
  Type("Hello");
  Type(" 邮件 😀");
  // Five units for the first word, then a space, two letters, a space and two units for the emoji:
  // 5 + 6 = 11.
  EXPECT_EQ(engine_->length(), 11);
  Press(kKeyBackspace);
  EXPECT_EQ(Text(), "Hello 邮件 ") << "a letter of two units goes whole";
  Press(kKeyHome);
  Press(kKeyRight, kShift);
  Type("J");
  EXPECT_EQ(Text(), "Jello 邮件 ");
  // The caret stands behind the J, so this takes the rest of the word and the space after it,
  // "ello ".
  Press(kKeyDelete, kCtrl);
  EXPECT_EQ(Text(), "J邮件 ");
  EXPECT_FALSE(engine_->OnKey({.key = kKeyReturn})) << "one line";
  EXPECT_FALSE(engine_->OnKey({.key = 'B'})) << "letters come as text";
  engine_->SetReadOnly(true);
  EXPECT_FALSE(engine_->OnText({"x"}));
  Press(kKeyBackspace);
  EXPECT_EQ(Text(), "J邮件 ");
}

// The marks of Western words get another font than the letters (narrow_marks.h), which is no change of the text.
TEST_F(TextEngineTest, ShowsMarksAsLabelsDo) {
  const FontPtr font = GetFont({.pixels = 14});
  const std::string text = "It’s “fine”, 他说“好”";
  engine_->SetFont(font);
  // Typed in four pieces, the text must measure as if it had come at once. The pieces also join
  // into one step, so that a single Undo empties the engine.
  for (const char* letter : {"It", "’", "s “fine”, ", "他说“好”"}) Type(letter);
  EXPECT_EQ(engine_->GetNaturalSize(0).width, MeasureText(text, font, kTextSingleLine).width);
  engine_->Undo();
  EXPECT_EQ(Text(), "");
  engine_->Redo();
  EXPECT_EQ(Text(), text);
  Press(kKeyHome);
  Type("邮件");
  EXPECT_EQ(engine_->GetNaturalSize(0).width, MeasureText("邮件" + text, font, kTextSingleLine).width);
}

TEST_F(TextEngineTest, AnEndlessWordStaysWholeAndTakesAMoment) {
  const std::string word(400'000, 'W');
  // The limit has to be raised before the text is set, since a text longer than the limit is cut.
  engine_->SetMaxLength(static_cast<int>(word.size()));
  engine_->SetMultiLine(true);
  engine_->SetWrap(true);
  engine_->SetWidth(300);
  const int64_t begin = TicksMs();
  engine_->SetText(word);
  // The lines are counted before the clock is read again, so that the time covers the layout even
  // if it is put off until somebody asks. More than 1000 lines means fewer than 400 letters in a
  // line on average.
  EXPECT_GT(engine_->line_count(), 1000);
  EXPECT_LT(TicksMs() - begin, 5000);
  EXPECT_EQ(Text(), word);
}

TEST_F(TextEngineTest, UndoesStepByStepAndRedoes) {
  engine_->SetText("Dear ");
  Type("Ada");
  // Units 5 to 8 are "Ada". The colour makes no step of its own: the first undo brings "Dear"
  // back, the second takes "Ada" away.
  engine_->SetRangeColor(5, 8, 0xFFFF0000);
  engine_->SetSelection(0, 4);
  Press(kKeyDelete);
  EXPECT_EQ(Text(), " Ada");
  Press('Z', kCtrl);
  EXPECT_EQ(Text(), "Dear Ada");
  EXPECT_EQ(Selection(), std::pair(4, 4));
  Press('Z', kCtrl);
  EXPECT_EQ(Text(), "Dear ") << "the colour goes with its text";
  Press('Z', kCtrl);
  EXPECT_EQ(Text(), "Dear ") << "SetText cannot be undone";
  Press('Y', kCtrl);
  Press('Y', kCtrl);
  EXPECT_EQ(Text(), " Ada");
  // With false the change is no step to undo. The caret is at 0 after the redo, the x goes in
  // there, and the Undo that follows leaves it.
  engine_->Replace("x", false);
  engine_->Undo();
  EXPECT_EQ(Text(), "x Ada");
}

TEST_F(TextEngineTest, WhatIsPastedIsAStepOfItsOwn) {
  platform::SetClipboard({.text = "Lovelace"});
  for (const char* typed : {"A", "d", "a"}) Type(typed);
  Press('V', kCtrl);
  // Letters typed in a row make one step, but the paste ends it and this letter starts a third.
  // Undoing takes away "!", then "Lovelace", then "Ada".
  Type("!");
  EXPECT_EQ(Text(), "AdaLovelace!");
  for (const char* left : {"AdaLovelace", "Ada", ""}) {
    Press('Z', kCtrl);
    EXPECT_EQ(Text(), left);
  }
}

TEST_F(TextEngineTest, ShowsACompositionWithoutTakingItOver) {
  engine_->SetText("ab");
  engine_->SetSelection(1, 1);
  const int caret = caret_.left;
  // The composition is shown at the caret but is no part of the text, so the length stays 2 while
  // the b behind it moves to the right.
  engine_->OnComposition({"ni hao", 6});
  EXPECT_EQ(Text(), "ab");
  EXPECT_EQ(engine_->length(), 2);
  EXPECT_GT(caret_.left, caret + 20);
  EXPECT_GT(engine_->GetCharacterRect(1).left, caret + 20) << "the text behind makes room";
  // A point within the composition counts as the place where the composition stands.
  EXPECT_EQ(engine_->GetPositionAt({caret + 10, 5}), 1);
  engine_->OnComposition({"", 0});
  EXPECT_EQ(caret_.left, caret);
  engine_->OnComposition({"ni", 2});
  Type("你");
  EXPECT_EQ(Text(), "a你b");
  // An end of -1 stands for the end of the text, so everything is selected.
  engine_->SetSelection(0, -1);
  engine_->OnComposition({"x", 1});
  EXPECT_EQ(Text(), "") << "it replaces the selection";
}

TEST_F(TextEngineTest, HoldsItsLimit) {
  engine_->SetMaxLength(5);
  engine_->SetText("1234567");
  EXPECT_EQ(Text(), "12345");
  Type("8");
  EXPECT_EQ(Text(), "12345");
  engine_->SetSelection(3, 5);
  // The three units left leave room for two more. The a takes one, and the emoji would need two,
  // so it is dropped whole.
  Type("a😀");
  EXPECT_EQ(Text(), "123a") << "no half letter";
  Press('Z', kCtrl);
  EXPECT_EQ(Text(), "12345");
  // A limit of 0 does not mean endless: 40,000 letters are cut to 32,767.
  engine_->SetMaxLength(0);
  engine_->SetText(std::string(40'000, 'x'));
  EXPECT_EQ(engine_->length(), 32'767);
}

TEST_F(TextEngineTest, ChipsAreCharactersOfTheirOwn) {
  engine_->SetText("to ");
  // The chips take positions 3 and 4 behind the three units of "to ", and "rest" begins at 5.
  // GetText leaves them out, though positions go on counting them.
  engine_->InsertObject(7, {50, 24});
  engine_->InsertObject(8, {40, 24});
  Type("rest");
  EXPECT_EQ(Text(), "to rest");
  EXPECT_EQ(engine_->GetObjects(), (std::vector<std::pair<int, int>>{{3, 7}, {4, 8}}));
  EXPECT_EQ(engine_->GetObject(4), 8);
  EXPECT_EQ(engine_->GetObject(5), 0);
  EXPECT_EQ(engine_->GetCharacterRect(3).width(), 50);
  EXPECT_EQ(engine_->GetNaturalSize(0).height, 24);

  // This covers chip 8 and the r. Copying gives just the letter, deleting removes both, and
  // undoing brings the chip back to its place.
  engine_->SetSelection(4, 6);
  Paint();
  ASSERT_EQ(drawn_.size(), 2u);
  EXPECT_EQ(drawn_[0].id, 7);
  EXPECT_FALSE(drawn_[0].selected);
  EXPECT_TRUE(drawn_[1].selected);
  EXPECT_EQ(drawn_[1].rect.left, drawn_[0].rect.right);
  EXPECT_EQ(drawn_[0].rect.top, 0);
  EXPECT_EQ(drawn_[0].rect.height(), 24);

  engine_->Copy();
  EXPECT_EQ(GetClipboard().GetText(), "r");
  Press(kKeyDelete);
  EXPECT_EQ(engine_->GetObjects().size(), 1u);
  engine_->Undo();
  EXPECT_EQ(engine_->GetObject(4), 8);
}

TEST_F(TextEngineTest, PasswordsAreNeitherShownNorCopied) {
  SetClipboard({.text = "before"});
  engine_->SetPasswordCharacter("●");
  engine_->SetText("iiii WWWW");
  // Position 0 is an i and position 8 a W; under the password character both must be about as
  // wide.
  const int narrow = engine_->GetCharacterRect(0).width(), wide = engine_->GetCharacterRect(8).width();
  EXPECT_NEAR(narrow, wide, 1);
  EXPECT_EQ(Text(), "iiii WWWW");
  engine_->SetSelection(0, -1);
  Press('C', kCtrl);
  Press('X', kCtrl);
  EXPECT_EQ(GetClipboard().GetText(), "before");
  EXPECT_EQ(engine_->length(), 9);
  Press(kKeyEnd);
  // With a visible text this would stop at 5, behind the space. Here it goes to 0, so that the
  // caret does not betray where a word begins.
  Press(kKeyLeft, kCtrl);
  EXPECT_EQ(Selection(), std::pair(0, 0)) << "its words are not told";
  const std::shared_ptr<Image> dots = Paint();
  engine_->SetText("123456789");
  // Another text of nine characters must give the same picture. The second image is a temporary,
  // which lives until the comparison in this statement is over.
  EXPECT_TRUE(std::equal(dots->pixels(), dots->pixels() + 200 * 60, Paint()->pixels()));
}

TEST_F(TextEngineTest, PastesAndKeepsLineEnds) {
  SetClipboard({.text = "one\r\ntwo\n"});
  // On one line the break between the words becomes a space and the one at the end goes. With
  // several lines "\r\n" becomes "\n" and the last break stays, so Return makes four lines, two of
  // them empty.
  engine_->Paste();
  EXPECT_EQ(Text(), "one two");
  engine_->SetMultiLine(true);
  engine_->SetText("");
  engine_->Paste();
  Press(kKeyReturn);
  EXPECT_EQ(Text(), "one\ntwo\n\n");
  EXPECT_EQ(engine_->line_count(), 4);
  EXPECT_EQ(engine_->GetLine(1), "two");
}

TEST_F(TextEngineTest, WrapsAndFindsPlacesInAllLines) {
  engine_->SetMultiLine(true);
  engine_->SetWrap(true);
  engine_->SetText("some words that need three lines");
  const Size one_line = engine_->GetNaturalSize(0);
  engine_->SetWidth(one_line.width / 2 - 10);
  EXPECT_EQ(engine_->line_count(), 3);
  // A width given here is just for measuring; the layout made by SetWidth stays at three lines.
  EXPECT_EQ(engine_->GetNaturalSize(one_line.width + 1).height, one_line.height);
  EXPECT_EQ(engine_->line_count(), 3) << "asking changes nothing";
  // The left edge of a letter must lead back to the same position, also for the first letter of a
  // wrapped line, which must not be taken for the end of the line before.
  for (int i = 0; i < engine_->length(); ++i) {
    const Rect letter = engine_->GetCharacterRect(i);
    EXPECT_EQ(engine_->GetPositionAt({letter.left, letter.top + 5}), i);
  }
  engine_->SetSelection(0, 0);
  Press(kKeyDown);
  Press(kKeyDown);
  EXPECT_EQ(caret_.top, 2 * one_line.height);
  // With Shift the caret rectangle follows the moving end of the selection, back from the third
  // line to the second.
  Press(kKeyUp, kShift);
  EXPECT_EQ(caret_.top, one_line.height);
}

TEST_F(TextEngineTest, SelectsWithThePointer) {
  engine_->SetText("first second");
  const auto at = [&](int position) { return Point{engine_->GetCharacterRect(position).left, 5}; };
  engine_->OnPointer({.type = PointerEvent::kDown, .button = Button::kLeft, .position = at(1)});
  engine_->OnPointer({.type = PointerEvent::kMove, .left_held = true, .position = at(4)});
  engine_->OnPointer({.type = PointerEvent::kUp, .button = Button::kLeft, .position = at(4)});
  EXPECT_EQ(Selection(), std::pair(1, 4));
  // Without the button held a move is not taken and leaves the selection alone.
  EXPECT_FALSE(engine_->OnPointer({.type = PointerEvent::kMove, .position = at(9)}));
  engine_->OnPointer({.type = PointerEvent::kDown, .button = Button::kRight, .position = at(2)});
  EXPECT_EQ(Selection(), std::pair(1, 4)) << "a menu is for the selection";
  // Position 8 lies in "second", which runs from 6 to 12.
  engine_->OnPointer({.type = PointerEvent::kDoubleClick, .button = Button::kLeft, .position = at(8)});
  EXPECT_EQ(Selection(), std::pair(6, 12));
}

TEST_F(TextEngineTest, MayBeDestroyedByItsClient) {
  destroy_on_change_ = true;
  // OnText calls OnTextChanged, which destroys the engine. OnText must then return without
  // touching its members, and must not report a second time.
  Type("x");
  EXPECT_EQ(engine_, nullptr);
  EXPECT_EQ(text_changes_, 1);
}

}  // namespace
}  // namespace platform
