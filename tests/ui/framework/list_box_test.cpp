/*
 * Drives a list box and a tree view with pointer, keys and direct calls, and checks selection, row
 * order, scrolling and the events they raise. The list tests write what they hear into one string,
 * so the order of events is checked along with their number. One test destroys the row, the list
 * or the window from within a handler. The tree tests look at the flat list of rows that the nodes
 * turn into.
 */
#include "ui/framework/list_box.h"

#include <memory>
#include <vector>

#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/tree_view.h"

namespace {

using test::SkinWindow;
namespace act = test::act;

// Five rows of 30 make 150, more than the window's height of 100, so the later rows can only be
// seen by scrolling.
constexpr char kSkin[] = R"(<VBox><VListBox name="list" vscrollbar="true"><ListContainerElement name="a" height="30" />
    <ListContainerElement name="b" height="30" /><ListContainerElement name="c" height="30" />
    <ListContainerElement name="d" height="30" /><ListContainerElement name="e" height="30" /></VListBox></VBox>)";

class ListBoxTest : public test::ToolkitTest {
 protected:
  ListBoxTest() { OpenWindow(); }
  // May be called again within a test. It replaces the window, so pointers to earlier rows are
  // void afterwards, and list_ is looked up anew.
  void OpenWindow() {
    window_ = std::make_unique<SkinWindow>(kSkin);
    list_ = window_->FindControl<ui::ListBox>("list");
    Listen(list_, "list");
    for (int i = 0; i < list_->GetCount(); ++i) Listen(list_->GetItemAt(i), list_->GetItemAt(i)->GetName());
    // Leaves out whatever was heard while the window was set up, or from the window before.
    heard_.clear();
  }
  // Notes each event as the control's name and a word; a bare name means selected. The list adds
  // its old and new index, so "list -1>1" says that row 1 was selected when none was before.
  void Listen(ui::Control* control, const std::string& name) {
    for (const auto& [type, word] :
         std::vector<std::pair<ui::EventType, std::string>>{{ui::kEventClick, " click"},
                                                            {ui::kEventSelect, ""},
                                                            {ui::kEventUnSelect, " off"},
                                                            {ui::kEventDoubleClick, " double"},
                                                            {ui::kEventReturn, " return"},
                                                            {ui::kEventMenu, " menu"}}) {
      // Name and word are copied into the handler, which outlives this loop.
      control->AttachEvent(type, [this, name, word](const ui::EventArgs& args) {
        heard_ += name + word;
        if (name == "list") heard_ += " " + std::to_string(args.lparam) + ">" + std::to_string(args.wparam);
        heard_ += ", ";
        return true;
      });
    }
  }
  // Hands over the text and empties it, so each check covers just what happened since the last
  // call.
  std::string Hear() { return std::exchange(heard_, {}); }
  ui::ListContainerElement* Row(const char* name) const { return window_->FindControl<ui::ListContainerElement>(name); }
  // "a1" for each row: its name and index. The selected one has a star.
  std::string GetRows() const {
    std::string rows;
    for (int i = 0; i < list_->GetCount(); ++i) {
      const auto* const row = dynamic_cast<ui::ListContainerElement*>(list_->GetItemAt(i));
      // Checked on each call, whatever text is expected: a row knows its own place, and it is
      // selected exactly when the list's current index points to it.
      EXPECT_EQ(row->GetIndex(), i);
      EXPECT_EQ(row->IsSelected(), i == list_->GetCurSel());
      rows += row->GetName() + (row->IsSelected() ? "*" : "");
    }
    return rows;
  }

  std::unique_ptr<SkinWindow> window_;
  ui::ListBox* list_ = nullptr;
  std::string heard_;
};

TEST_F(ListBoxTest, PointerAndKeysSelect) {
  const platform::WindowId id = window_->GetHandle();
  act::Click(id, window_->CenterOf("b"));
  EXPECT_EQ(Hear(), "b click, b, list -1>1, ");
  // Pressing the row that is already selected isn't silent: it goes off and on again, and the list
  // tells 1>1.
  act::DoubleClick(id, window_->CenterOf("b"));
  EXPECT_EQ(Hear(), "b click, b off, b, list 1>1, b double, ");
  // Down has to pass over the disabled c and go from b to d. The end of d is at 120, so a view of
  // 100 must scroll by 20.
  Row("c")->SetEnabled(false);
  act::Press(platform::kKeyDown);
  EXPECT_EQ(Hear(), "b off, d, list 1>3, ");
  EXPECT_EQ(list_->GetScrollPos().height, 20);
  act::Press(platform::kKeyReturn);
  // A key that is held down repeats; the second one here must not count as another return.
  window_->OnKey({.key = platform::kKeyReturn, .repeated = true});
  EXPECT_EQ(Hear(), "d return, ") << "once for each press";
  // With e disabled, d is the last row that can be selected: End stops there, and Down stays.
  Row("e")->SetEnabled(false);
  for (const int key : {platform::kKeyEnd, platform::kKeyDown}) {
    act::Press(key);
    EXPECT_EQ(GetRows(), "abcd*e") << key;
  }
  act::Press(platform::kKeyHome);
  act::Press(platform::kKeyUp);
  EXPECT_EQ(GetRows(), "a*bcde");
  Hear();
  // The right button selects the row first and then asks for the menu, without a click event.
  act::Click(id, window_->CenterOf("b"), platform::Button::kRight);
  EXPECT_EQ(Hear(), "a off, b, list 0>1, b menu, ");
  // An index of -1 clears the selection although the result is false. The row hears it; the list
  // itself tells nothing.
  EXPECT_FALSE(list_->SelectItem(-1));
  EXPECT_EQ(Hear(), "b off, ");
}

TEST_F(ListBoxTest, SelectionAndNumbersFollowTheRows) {
  // c stays selected while rows come, go and move around it; its index runs through 2, 3, 5 and 4.
  list_->SelectItem(2);
  Hear();
  auto* const first = new ui::ListContainerElement;
  first->SetName("x");
  EXPECT_TRUE(list_->AddAt(first, 0));
  // Refused, and x stays in its one place.
  EXPECT_FALSE(list_->AddAt(first, 9));
  EXPECT_EQ(GetRows(), "xabc*de");
  EXPECT_TRUE(list_->SetItemIndex(Row("c"), 5));
  EXPECT_EQ(GetRows(), "xabdec*");
  EXPECT_TRUE(list_->Remove(Row("a")));
  // None of these moves is told, because the same row is still selected; only its index differs.
  EXPECT_EQ(Hear(), "");
  // Now the selected row itself goes. The last one left, e, takes over, and the old index is told
  // as -1 because c no longer exists.
  EXPECT_TRUE(list_->RemoveAt(4));
  EXPECT_EQ(GetRows(), "xbde*");
  EXPECT_EQ(Hear(), "e, list -1>3, ");
  // A row that is hidden loses the selection, and no other takes it.
  list_->GetItemAt(3)->SetFadeVisible(false);
  EXPECT_EQ(GetRows(), "xbde");
  list_->SelectItem(0);
  list_->RemoveAll();
  EXPECT_EQ(list_->GetCurSel(), -1);
}

TEST_F(ListBoxTest, ANewRowIsShownOnceItHasItsPlace) {
  auto* const row = new ui::ListContainerElement;
  row->SetFixedHeight(30);
  list_->Add(row);
  // The row is selected before it has been laid out, so there is no place to scroll to yet. After
  // Layout() the six rows make 180, and the last is in view at 180 - 100 = 80.
  list_->SelectItem(5);
  EXPECT_EQ(list_->GetScrollPos().height, 0);
  window_->Layout();
  EXPECT_EQ(list_->GetScrollPos().height, 80);
  EXPECT_TRUE(list_->ScrollItemToTop("b"));
  EXPECT_EQ(list_->GetScrollPos().height, 30);
  EXPECT_EQ(list_->GetTopItem()->GetName(), "a");  // its last edge
}

// Who is destroyed in which event. The address sanitizer sees whoever touches it afterwards.
TEST_F(ListBoxTest, CallbacksDestroyWhatCallsThem) {
  // The actions look up their controls when they run, because each case opens a window of its own.
  const std::vector<std::pair<const char*, std::function<void()>>> acts = {
      {"the row", [this] { list_->Remove(Row("b")); }},
      {"all rows", [this] { list_->RemoveAll(); }},
      {"the list", [this] { list_->GetParent()->Remove(list_); }},
      {"the list at once",
       [this] {
         // Without the delay, the list is gone before Remove returns to the handler.
         list_->GetParent()->SetDelayedDestroy(false);
         list_->GetParent()->Remove(list_);
       }},
      {"the window", [this] { window_.reset(); }},
  };
  for (const ui::EventType type : {ui::kEventSelect, ui::kEventUnSelect, ui::kEventClick, ui::kEventDoubleClick,
                                   ui::kEventMenu, ui::kEventScrollChange, ui::kEventSetFocus}) {
    int calls = 0;
    for (const char* teller : {"a", "b", "list"}) {
      for (const auto& [name, destroy] : acts) {
        SCOPED_TRACE(name + std::string(" in event ") + std::to_string(type) + " of " + teller);
        OpenWindow();
        bool called = false;
        window_->FindControl(teller)->AttachEvent(type, [&](const ui::EventArgs&) {
          // Destroys once only, as that may raise the same event again. The flag is set first,
          // because the closure itself may be freed by destroy(); nothing captured is read after
          // it.
          if (!std::exchange(called, true)) destroy();
          return true;
        });
        // Taken while the rows exist. After the handler has run, there may be no window to ask.
        const platform::WindowId id = window_->GetHandle();
        const platform::Point a = window_->CenterOf("a"), b = window_->CenterOf("b");
        list_->SelectItem(0);
        // Each step runs only if nothing has been destroyed so far, since list_ and the window may
        // be gone. Together they select, click, double click, ask for the menu and scroll to the
        // end.
        if (!called) act::DoubleClick(id, b);
        if (!called) act::Click(id, a, platform::Button::kRight);
        if (!called) act::Press(platform::kKeyEnd);
        act::Settle();
        calls += called;
      }
    }
    // Guards against an event that never came, which would pass without testing anything. Five is
    // one teller with all five actions.
    EXPECT_GE(calls, 5) << type;
  }
}

class TreeViewTest : public test::ToolkitTest {
 protected:
  // Appends unless an index is given. Each row is 20 high, so the tops in the tests are multiples
  // of 20, and its label can be found by the node's name.
  ui::TreeNode* Add(ui::TreeNode* parent, const std::string& name, int index = -1) {
    auto* const node = new ui::TreeNode;
    node->SetName(name);
    node->SetFixedHeight(20);
    auto* const label = new ui::Label;
    label->SetName(name + " label");
    node->Add(label);
    EXPECT_TRUE(parent->AddChildNodeAt(node, index < 0 ? parent->GetChildNodeCount() : index));
    return node;
  }
  std::string GetRows(bool shown_only) {
    std::string rows;
    for (int i = 0; i < tree_->GetCount(); ++i) {
      const ui::Control* const row = tree_->GetItemAt(i);
      if (row->IsVisible() || !shown_only) rows += row->GetName() + " ";
    }
    return rows;
  }

  // The node in the skin doesn't become a row: the tests begin with an empty tree.
  SkinWindow window_{R"(<VBox><TreeView name="tree"><TreeNode name="not taken" /></TreeView></VBox>)"};
  // Declared after window_, because it is looked up in it.
  ui::TreeView* tree_ = window_.FindControl<ui::TreeView>("tree");
};

TEST_F(TreeViewTest, TheListHoldsEachNodeBeforeThoseBelowIt) {
  ui::TreeNode* const root = tree_->GetRootNode();
  ui::TreeNode* const a = Add(root, "a");
  Add(root, "b");
  Add(a, "a1");
  // Goes before a1, and a21 then comes between the two: below its parent, ahead of the parent's
  // next sibling.
  ui::TreeNode* const a2 = Add(a, "a2", 0);
  ui::TreeNode* const a21 = Add(a2, "a21");
  Add(root, "c", 1);
  EXPECT_EQ(GetRows(false), "a a2 a21 a1 c b ");
  // Counted from the nodes right under the root, which have depth 0.
  EXPECT_EQ(a21->GetDepth(), 2);
  EXPECT_FALSE(a->AddChildNodeAt(a21, 7));
  // Row 2 is a21. When it is removed, a1 moves up to that index and is selected. Removing a takes
  // a1 along, so the selection moves a second time, which makes the two events counted below.
  tree_->SelectItem(2);
  int selects = 0;
  tree_->AttachSelect([&selects](const ui::EventArgs&) { return ++selects > 0; });
  EXPECT_TRUE(a21->RemoveSelf());
  EXPECT_EQ(a2->GetChildNodeCount(), 0);
  EXPECT_EQ(tree_->GetItemAt(tree_->GetCurSel())->GetName(), "a1");
  EXPECT_TRUE(a->RemoveSelf());
  EXPECT_EQ(GetRows(false), "c b ");
  EXPECT_EQ(selects, 2);
  root->RemoveAllChildNode();
  EXPECT_EQ(tree_->GetCount(), 0);
}

TEST_F(TreeViewTest, ACollapsedNodeHidesAllBelowIt) {
  ui::TreeNode* const a = Add(tree_->GetRootNode(), "a");
  ui::TreeNode* const a1 = Add(a, "a1");
  Add(a1, "a11");
  Add(tree_->GetRootNode(), "b");
  window_.Layout();
  // Three rows of 20 stand above b; once a is collapsed, only a itself does.
  EXPECT_EQ(window_.PosOf("b").top, 60);
  a->SetExpand(false);
  window_.Layout();
  EXPECT_EQ(GetRows(true), "a b ");
  EXPECT_EQ(window_.PosOf("b").top, 20);
  tree_->SetVisible(false);  // what is in the rows comes back with them
  tree_->SetVisible(true);
  // Only a was collapsed. a1 is still expanded, so a11 comes back along with it.
  a->SetExpand(true);
  window_.Layout();
  EXPECT_EQ(GetRows(true), "a a1 a11 b ");
  EXPECT_TRUE(window_.FindControl("a11 label")->IsVisible());
}

}  // namespace
