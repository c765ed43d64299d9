/*
 * Lays out small skins and compares where the controls end up, written as text. One table drives
 * the cases that only need a skin. The other tests set the scale first, or change a size, a text
 * or the children of a standing window. After such a change they call Layout() before they read
 * any position.
 */
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/label.h"

namespace {

using test::SkinWindow;

class LayoutTest : public test::ToolkitTest {};

// Gives the size rather than the right and bottom edges. Its separators must match those in
// Case::places, because the two are compared as strings.
std::string ToText(const ui::Rect& rect) {
  return std::to_string(rect.left) + "," + std::to_string(rect.top) + " " + std::to_string(rect.width()) + "x" +
         std::to_string(rect.height());
}

// Each skin has controls named a, b and c, since the loop in PlacesControls asks for all three.
struct Case {
  const char* skin;
  const char* places;  // of a, b, c: "left,top widthxheight", joined by "; "
};

// In a window of 200 x 100.
constexpr Case kCases[] = {
    // Rows share what is left; the first ones take the pixels that don't divide.
    {R"(<VBox><Control name="a" height="30"/><Control name="b"/><Control name="c"/></VBox>)",
     "0,0 200x30; 0,30 200x35; 0,65 200x35"},
    {R"(<VBox childmargin="1"><Control name="a" height="30"/><Control name="b"/><Control name="c"/></VBox>)",
     "0,0 200x30; 0,31 200x34; 0,66 200x34"},
    {R"(<HBox><Control name="a"/><Control name="b"/><Control name="c"/></HBox>)",
     "0,0 67x100; 67,0 67x100; 134,0 66x100"},
    // Too little room: those that stretch get nothing but their least size.
    {R"(<VBox><Control name="a" height="120"/><Control name="b"/><Control name="c" minheight="10"/></VBox>)",
     "0,0 200x120; 0,120 200x0; 0,120 200x10"},
    // Margins, padding, alignment, greatest size, and one that is placed apart.
    {R"(<VBox padding="10,5,10,5"><Control name="a" height="20" width="50" halign="center" margin="0,3,0,4"/>
        <Control name="b" width="50" height="20" halign="right" margin="0,0,7,0"/>
        <Control name="c" float="true" width="30" height="10" halign="right" valign="bottom"/></VBox>)",
     "75,8 50x20; 133,32 50x20; 160,85 30x10"},
    {R"(<HBox><Control name="a" width="15"/><Control name="b" maxwidth="40" height="11" valign="center"/>
        <Control name="c"/></HBox>)",
     "0,0 15x100; 15,44 40x11; 55,0 92x100"},
    // Hidden ones take no place, nor a gap.
    {R"(<VBox childmargin="8"><Control name="a" height="10"/><Control name="b" height="10" visible="false"/>
        <Control name="c" height="10"/></VBox>)",
     "0,0 200x10; 0,0 0x0; 0,18 200x10"},
    {R"(<VBox childmargin="8"><Control name="a" height="0" /><Control name="b" height="10" /><Control name="c" /></VBox>)",
     "0,0 200x0; 0,8 200x10; 0,26 200x74"},
    // Boxes that follow their content.
    {R"(<Box><HBox name="a" width="auto" height="auto" padding="2,2,2,2" childmargin="5" halign="right">
        <Control name="b" width="20" height="30"/><Control name="c" width="10" height="40"/></HBox></Box>)",
     "161,0 39x44; 163,2 20x30; 188,2 10x40"},
    {R"(<VBox><VBox name="a" height="auto"><Control name="b" height="12"/></VBox><Control name="c"/></VBox>)",
     "0,0 200x12; 0,0 200x12; 0,12 200x88"},
    // Tiles: two of 100 beside one another would leave no gap, so the third begins a row.
    {R"(<TileBox itemsize="90,40" childmargin="10"><Control name="a"/><Control name="b"/><Control name="c"/></TileBox>)",
     "0,0 90x40; 100,0 90x40; 0,50 90x40"},
    // As high as its rows, with what is around them.
    {R"(<VBox><TileBox name="a" width="190" height="auto" padding="10,5,10,5" itemsize="95,20"><Control name="b"/>
        <Control /></TileBox><Control name="c"/></VBox>)",
     "0,0 190x50; 10,5 95x20; 0,50 200x50"},
};

// Two of the cases in numbers. With padding, 180 of the 200 are left inside, so the centered a
// begins at 10 + (180 - 50) / 2 = 75. In the HBox with maxwidth, b and c share 185 as 93 and 92. b
// is cut to 40, and c keeps its 92: what b gives up isn't shared out again.
TEST_F(LayoutTest, PlacesControls) {
  for (const Case& one : kCases) {
    // A new window for each skin, so no case sees the sizes of the one before.
    const SkinWindow window(one.skin);
    EXPECT_EQ(ToText(window.PosOf("a")) + "; " + ToText(window.PosOf("b")) + "; " + ToText(window.PosOf("c")),
              one.places)
        << one.skin;
  }
}

TEST_F(LayoutTest, SizesFollowTheScale) {
  // Set before the window is made, so the skin is read at 1.5 times its numbers. The padding
  // becomes 15, the margin of 1 becomes 2 and the height of 15 becomes 23, which puts a at 15 + 2
  // = 17 and b at 17 + 23 = 40.
  test::act::SetDpi(144);
  const SkinWindow window(R"(<VBox padding="10,10,10,10"><Control name="a" height="15" margin="0,1,0,0"/>
                             <Control name="b" noscale="true" width="15" height="15"/></VBox>)");
  EXPECT_EQ(ToText(window.PosOf("a")), "15,17 170x23");
  // With noscale the width and height stay 15, though the place still follows from scaled
  // neighbours.
  EXPECT_EQ(ToText(window.PosOf("b")), "15,40 15x15");
  // Asked with true, it gives the height as the skin has it, not the 23 on the screen.
  EXPECT_EQ(window.FindControl("a")->GetFixedHeight(true), 15);
}

// The inner box grows from 20x10 to 40x20 and pushes c down to 20. The column around them has a
// fixed width of 100, so d beside it must not be placed again.
TEST_F(LayoutTest, AChangeMovesOnlyWhatItConcerns) {
  SkinWindow window(R"(<HBox><VBox width="100"><HBox name="auto" height="auto" width="auto"><Control name="a" width="10"
      height="10"/><Control name="b" width="10" height="10"/></HBox><Control name="c"/></VBox><Control name="d"/></HBox>)");
  int placed = 0;
  // Attached once the window stands, so placed counts only what the two changes below bring about.
  window.FindControl("d")->AttachResize([&placed](const ui::EventArgs&) { return ++placed > 0; });
  window.FindControl("a")->SetFixedWidth(30);
  window.FindControl("a")->SetFixedHeight(20);
  window.Layout();
  EXPECT_EQ(ToText(window.PosOf("auto")), "0,0 40x20");
  EXPECT_EQ(ToText(window.PosOf("b")), "30,0 10x10");
  EXPECT_EQ(ToText(window.PosOf("c")), "0,20 100x80");
  EXPECT_EQ(placed, 0);
}

// a gets the 200 - 60 = 140 that its neighbour leaves, and its height has to follow from that
// width. c is bounded by the window instead.
TEST_F(LayoutTest, TextWrapsWhereItsWidthEnds) {
  const std::string text = "one two three four five six seven eight nine ten eleven twelve";
  SkinWindow window(R"(<VBox><HBox height="auto"><Control width="60"/>
      <Label name="a" width="stretch" singleline="false" text=")" +
                    text + R"("/></HBox><Control name="b"/>
      <Label name="c" maxwidth="stretch" singleline="false" float="true" text=")" +
                    text + R"("/></VBox>)");
  // Heights are compared in lines of the font, and mostly as lower bounds, because where the words
  // break depends on the font.
  const int line = platform::GetLineHeight(window.GetFont(2));
  EXPECT_EQ(window.PosOf("a").width(), 140);
  EXPECT_GE(window.PosOf("a").height(), 3 * line);
  EXPECT_EQ(window.PosOf("b").top, window.PosOf("a").bottom);
  EXPECT_LE(window.PosOf("c").width(), 200);
  EXPECT_GE(window.PosOf("c").height(), 2 * line);
  // The height must also shrink again: one short word takes a single line.
  static_cast<ui::Label*>(window.FindControl("a"))->SetText("one");
  window.Layout();
  EXPECT_EQ(window.PosOf("a").height(), line);
}

// Each level asks its children once, or a deep skin would never be laid out.
TEST_F(LayoutTest, DeepBoxesDontMultiplyTheWork) {
  // Built from the inside out, with 40 boxes around the label. If each asked its child twice, the
  // label would be measured 2^40 times, about 10^12.
  std::string skin = R"(<Label name="a" singleline="false" text="a b c"/>)";
  for (int i = 0; i < 40; ++i) {
    const std::string box = i % 2 ? "HBox" : "VBox";
    skin = "<" + box + R"( width="auto" height="auto" maxwidth="stretch">)" + skin + "</" + box + ">";
  }
  const SkinWindow window("<VBox>" + skin + "</VBox>");
  EXPECT_GT(window.PosOf("a").height(), 0);
}

TEST_F(LayoutTest, ChildrenChangeWhileTheyArePlaced) {
  SkinWindow window(R"(<VBox name="box"><Control name="a" height="10"/><Control name="b" height="10"/></VBox>)");
  ui::Box* const box = window.FindControl<ui::Box>("box");
  window.FindControl("a")->AttachResize([box](const ui::EventArgs&) {
    // The handler may run again in a later pass, when there is no second child left to remove.
    if (box->GetCount() == 2) box->RemoveAt(1);
    return true;
  });
  // The box goes through its children here while the handler of the first one removes the second.
  box->Arrange();
  window.Layout();
  EXPECT_EQ(box->GetCount(), 1);
  EXPECT_EQ(window.FindControl("b"), nullptr);
}

}  // namespace
