/*
 * Tests a list that keeps a few row controls and fills them again for whatever rows scroll into
 * view. Rows supplies numbered rows, counts how often one is filled and reads the texts back by
 * asking the window what is at points down its left edge. A row is 20 pixels high and the usual
 * view 60, so three rows fit exactly, and a fourth shows when the position is no multiple of 20.
 */
#include "ui/framework/virtual_list_box.h"

#include <vector>

#include "tests/ui/framework/toolkit_test_support.h"

namespace {

using test::SkinWindow;
namespace act = test::act;

// The data is nothing but `count`. A test that changes it has to tell the list by Refresh or
// OnItemInserted.
class Rows : public ui::VListBox2 {
 public:
  explicit Rows(int rows) : count(rows) {
    EnableScrollBar(true, false);
    SetElementHeight(20);
  }
  ui::Control* CreateElement() override { return new ui::ListContainerElement; }
  void FillElement(ui::Control* element, int index) override {
    dynamic_cast<ui::ListContainerElement*>(element)->SetText(std::to_string(index));
    ++fills;
  }
  int GetDataCount() const override { return count; }
  // A key that goes down adds "v" or "^" and its release adds ".", so one press of the down key
  // reads "v.".
  void OnArrowKeyDown(int key) override { arrows += key == platform::kKeyDown ? "v" : "^"; }
  void OnArrowKeyUp(int) override { arrows += "."; }

  // Texts of the rows where they are seen, from the top; "-" where there is none.
  std::string GetShown() const {
    std::string shown;
    // Looks every 10 pixels, so a row in full view is named twice and one that is cut in half
    // once: at position 10 the result is "0 1 1 2 2 3 ".
    for (int y = 0; y < GetHeight(); y += 10) {
      auto* const row = dynamic_cast<ui::ListContainerElement*>(GetWindow()->FindControlAtPoint({5, y}));
      shown += (row ? row->GetText() : "-") + " ";
    }
    return shown;
  }

  int count, fills = 0;
  std::string arrows;
};

class VirtualListBoxTest : public test::ToolkitTest {
 protected:
  // The pointer is good as long as window_ is, which the next Open replaces.
  Rows* Open(int rows, ui::Size size = {200, 60}) {
    window_ = std::make_unique<SkinWindow>(R"(<VBox name="root" />)", size);
    auto* const list = new Rows(rows);
    window_->FindControl<ui::Box>("root")->Add(list);
    window_->Layout();
    return list;
  }

  std::unique_ptr<SkinWindow> window_;
};

TEST_F(VirtualListBoxTest, OnlyRowsThatComeIntoViewAreFilled) {
  Rows* const list = Open(100000);
  EXPECT_EQ(list->GetShown(), "0 0 1 1 2 2 ");
  EXPECT_EQ(list->GetScrollRange().height, 100000 * 20 - 60);
  // Five controls stand for 100000 rows; at most four rows are in view at once.
  EXPECT_EQ(list->GetCount(), 5);
  list->fills = 0;
  list->SetScrollPosY(10);
  EXPECT_EQ(list->GetShown(), "0 1 1 2 2 3 ");
  list->SetScrollPosY(45);
  // Position 10 brought in row 3, and 45, which shows rows 2 to 5, brought in 4 and 5.
  EXPECT_EQ(list->fills, 3);
  list->SetScrollPosY(30);
  EXPECT_EQ(list->GetShown(), "1 2 2 3 3 4 ");
  // Rows 2 to 4 were still there; only row 1 had to be filled again.
  EXPECT_EQ(list->fills, 4);
  // Far behind the end, so the list stops at 1999940, where row 99997 begins.
  list->SetScrollPosY(1999999999);
  EXPECT_EQ(list->GetShown(), "99997 99997 99998 99998 99999 99999 ");
  EXPECT_EQ(list->GetVisibleItems(), (std::vector<int>{99997, 99998, 99999}));
  EXPECT_EQ(list->GetVisibleElements().size(), 3u);
}

TEST_F(VirtualListBoxTest, FollowsItsDataAndItsSize) {
  Rows* const list = Open(0);
  EXPECT_EQ(list->GetShown(), std::string("- - - - - - "));
  list->count = 2;
  list->Refresh();
  EXPECT_EQ(list->GetShown(), "0 0 1 1 - - ");
  list->count = 50;
  list->OnItemInserted(2);
  window_->Layout();
  EXPECT_EQ(list->GetShown(), "0 0 1 1 2 2 ");
  list->SetScrollPosY(900);
  list->count = 4;
  list->Refresh();
  // Four rows are 80 pixels high, so the position falls from 900 to 20, the top of row 1.
  EXPECT_EQ(list->GetShown(), "1 1 2 2 3 3 ");
  list->count = 1;
  list->Refresh();
  EXPECT_EQ(list->GetShown(), "0 0 - - - - ");
  list->count = 50;
  list->SetVisible(false);
  // A refresh while the list is hidden must not be lost: the rows are there once it is shown and
  // resized.
  list->Refresh();
  list->SetVisible(true);
  platform::SetRect(window_->GetHandle(), {0, 0, 100, 120});
  window_->Layout();
  EXPECT_EQ(list->GetShown(), "0 0 1 1 2 2 3 3 4 4 5 5 ");
  EXPECT_EQ(list->GetVisibleElements()[5]->GetPos(), (ui::Rect{0, 100, 100, 120}));
  list->Reset();
  EXPECT_EQ(list->GetCount(), 0);
}

// More rows of little height than any list would have made in advance.
TEST_F(VirtualListBoxTest, HasARowForEveryPlaceInView) {
  Rows* const list = Open(1000, {50, 1900});
  list->SetScrollPosY(7);
  // The view covers the pixels 7 to 1906, which are the rows 0 to 95.
  EXPECT_EQ(list->GetVisibleElements().size(), 96u);
  EXPECT_EQ(list->GetShown().find('-'), std::string::npos);
  // No number of rows without height would fill the view, so there have to be none.
  list->SetElementHeight(0);
  window_->Layout();
  EXPECT_TRUE(list->GetVisibleItems().empty());
}

TEST_F(VirtualListBoxTest, FollowsTheScale) {
  // Comes before Open, as a window takes its scale when it is made. Rows are then 30 pixels high:
  // 100 * 30 - 60 = 2940.
  act::SetDpi(144);
  Rows* const list = Open(100);
  EXPECT_EQ(list->GetScrollRange().height, 2940);
  list->EnsureVisible(5, false);
  EXPECT_EQ(list->GetShown(), "4 4 4 5 5 5 ");
}

TEST_F(VirtualListBoxTest, BringsRowsIntoView) {
  struct Case {
    int from, row;
    bool to_top;
    int y;
  };
  // Row 10 covers 200 to 220. From above the list scrolls just far enough to show its lower edge,
  // 220 - 60 = 160, from below to its upper edge, 200, and not at all if it is in full view. Row
  // 99 cannot get to the top, since the range ends at 1940. Rows 100 and -1 do not exist and
  // change nothing.
  constexpr Case kCases[] = {{0, 10, false, 160}, {400, 10, false, 200}, {190, 10, false, 190},
                             {0, 10, true, 200},  {0, 99, true, 1940},   {50, 100, false, 50},
                             {50, -1, true, 50},  {185, 9, false, 180},  {165, 11, false, 180}};
  Rows* const list = Open(100);
  for (const auto& [from, row, to_top, y] : kCases) {
    list->SetScrollPosY(from);
    list->EnsureVisible(row, to_top);
    EXPECT_EQ(list->GetScrollPos().height, y) << from << " " << row;
  }
  list->SetScrollPosY(10);
  // Only rows that show more than half count. At 10 the rows 0 and 3 show exactly 10 of their 20
  // pixels; at 9 row 0 shows 11.
  EXPECT_EQ(list->GetHalfVisibleItems(), (std::vector<int>{1, 2}));
  list->SetScrollPosY(9);
  EXPECT_EQ(list->GetHalfVisibleItems(), (std::vector<int>{0, 1, 2}));
  int top = 0, hidden = 0;
  EXPECT_EQ(list->GetTopItemIndex(&top, &hidden), 0);
  EXPECT_EQ(hidden, 9);
}

TEST_F(VirtualListBoxTest, TheListHasTheKeys) {
  Rows* const list = Open(100);
  act::Click(window_->GetHandle(), {50, 30});
  // The click hits row 1, but the list takes the focus, so that the keys reach it whichever rows
  // come and go.
  EXPECT_EQ(window_->GetFocusControl(), list);
  act::Press(platform::kKeyDown);
  act::Press(platform::kKeyUp);
  EXPECT_EQ(list->arrows, "v.^.");
  act::Press(platform::kKeyEnd);
  EXPECT_EQ(list->GetShown(), "97 97 98 98 99 99 ");
  act::Press(platform::kKeyPageUp);
  // A page is the height of the view: 1940 - 60 = 1880, the top of row 94.
  EXPECT_EQ(list->GetShown(), "94 94 95 95 96 96 ");
  act::Press(platform::kKeyHome);
  EXPECT_EQ(list->GetShown(), "0 0 1 1 2 2 ");
}

}  // namespace
