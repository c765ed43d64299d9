/*
 * Opens a popup menu of three rows over an owner window, and checks where it is placed, what ends
 * it and which row it reports. The menus are made with new and never deleted by the tests: they
 * have to go away by themselves, and a count of living objects shows whether they did. The middle
 * row is disabled, so keys and clicks have something to pass over.
 */
#include "ui/framework/menu_window.h"

#include <functional>
#include <vector>

#include "tests/ui/framework/toolkit_test_support.h"

namespace {

using ui::Point;
using ui::Rect;
namespace act = test::act;

class Menu : public ui::CMenuWnd {
 public:
  // Counted here and in the destructor, so a test can see a menu's end without touching a pointer
  // that may be dangling.
  explicit Menu(platform::WindowId owner) : CMenuWnd(owner) { ++living; }
  ~Menu() override { --living; }
  static inline int living = 0;
};

class MenuWindowTest : public test::ToolkitTest {
 protected:
  // The skin must be written before Open() reads it. Three rows of 30 under a width of 100 make
  // each menu 100x90.
  MenuWindowTest() {
    WriteResource("menu/menu.xml", R"(<Window><VListBox name="frame" width="100" height="auto">
        <MenuElement name="copy" height="30"><Label text="Copy" /></MenuElement>
        <MenuElement name="paste" height="30" enabled="false" /><MenuElement name="cut" height="30" /></VListBox></Window>)");
  }
  // Runs before owner_ is destroyed, so a menu that only goes with its owner is still counted.
  ~MenuWindowTest() override { EXPECT_EQ(Menu::living, 0); }
  Menu* Open(Point point, Menu::Alignment alignment = Menu::kDownward) {
    auto* const menu = new Menu(owner_.GetHandle());
    if (!menu->Init("menu.xml", point, alignment)) return nullptr;
    menu->AdjustPosition();
    act::Settle();
    return menu;
  }
  // In the coordinates of the menu's own window, as act::Click and act::Move are given them.
  static Point CenterOf(const Menu& menu, const char* name) {
    const Rect place = menu.FindControl(name)->GetPos();
    return {(place.left + place.right) / 2, (place.top + place.bottom) / 2};
  }

  test::SkinWindow owner_{R"(<VBox><Control name="rest" /></VBox>)"};
};

TEST_F(MenuWindowTest, StaysOnItsMonitor) {
  const Rect screen = platform::GetMonitors()[0].rect;
  const int right = screen.right, bottom = screen.bottom;
  // Each has the anchor, the direction and the expected corner. A menu of 90 that starts 10 above
  // the bottom is moved up to bottom - 90. Upwards from 200 it begins at 200 - 90 = 110; from 80
  // it would begin at -10, so it opens downwards.
  const std::vector<std::tuple<Point, Menu::Alignment, Point>> cases = {
      {{50, 50}, Menu::kDownward, {50, 50}},
      {{50, bottom - 10}, Menu::kDownward, {50, bottom - 90}},
      {{right - 10, 50}, Menu::kDownward, {right - 100, 50}},
      {{-20, -20}, Menu::kDownward, {0, 0}},
      {{50, 200}, Menu::kUpward, {50, 110}},
      {{50, 80}, Menu::kUpward, {50, 80}},  // no room above
  };
  for (const auto& [anchor, alignment, place] : cases) {
    SCOPED_TRACE(std::to_string(anchor.x) + "," + std::to_string(anchor.y));
    Menu* const menu = Open(anchor, alignment);
    ASSERT_TRUE(menu);
    EXPECT_EQ(menu->GetPos(), (Rect{place.x, place.y, place.x + 100, place.y + 90}));
    menu->Destroy();
  }
}

// Each ends the menu, and some of them choose.
TEST_F(MenuWindowTest, ClosesWhenItIsDone) {
  using act::Press;
  // Each has a name, what ends the menu, and the row that is reported, empty if none. The owner is
  // destroyed last, because the others need it.
  const std::vector<std::tuple<const char*, std::function<void(Menu*)>, const char*>> acts = {
      {"click", [](Menu* menu) { act::Click(menu->GetHandle(), CenterOf(*menu, "copy")); }, "copy"},
      {"keys",
       [](Menu*) {
         Press(platform::kKeyDown);
         Press(platform::kKeyDown);  // past the one that is disabled
         // Already on the last row: it stays there rather than going round to the first.
         Press(platform::kKeyDown);
         Press(platform::kKeyReturn);
       },
       "cut"},
      {"up to the last one",
       [](Menu*) {
         Press(platform::kKeyUp);
         Press(platform::kKeyReturn);
       },
       "cut"},
      {"keys and pointer",
       [](Menu* menu) {
         Press(platform::kKeyDown);
         // The pointer moves the selection to cut, so Up passes over paste and reaches copy.
         act::Move(menu->GetHandle(), CenterOf(*menu, "cut"));
         Press(platform::kKeyUp);
         Press(platform::kKeyReturn);
       },
       "copy"},
      {"escape", [](Menu*) { Press(platform::kKeyEscape); }, ""},
      {"a click elsewhere",
       [this](Menu*) {
         act::Click(owner_.GetHandle(), {10, 10});
       },
       ""},
      {"the owner goes", [this](Menu*) { owner_.Destroy(); }, ""},
  };
  for (const auto& [name, end, expected] : acts) {
    SCOPED_TRACE(name);
    Menu* const menu = Open({50, 50});
    ASSERT_TRUE(menu);
    std::string chosen;
    // Attached to the frame, where the clicks of all rows arrive; the sender tells which row it
    // was.
    menu->FindControl<ui::Box>("frame")->AttachBubbledEvent(ui::kEventClick, [&chosen](const ui::EventArgs& args) {
      chosen += args.sender->GetName();
      return true;
    });
    // A click on the disabled row must neither choose nor close. Had it been reported, "paste"
    // would stand in front of the expected name.
    act::Click(menu->GetHandle(), CenterOf(*menu, "paste"));
    EXPECT_EQ(Menu::living, 1);
    // From here on menu may point to a destroyed object and isn't used again.
    end(menu);
    act::Settle();
    EXPECT_EQ(chosen, expected);
    EXPECT_EQ(Menu::living, 0);
  }
}

TEST_F(MenuWindowTest, AChoiceMayDestroyTheMenu) {
  Menu* const menu = Open({50, 50});
  ASSERT_TRUE(menu);
  // The menu is destroyed while its own click is still being handled. The count in the fixture's
  // destructor shows that it went, and went once.
  menu->FindControl("cut")->AttachClick([menu](const ui::EventArgs&) {
    menu->Destroy();
    return true;
  });
  act::Click(menu->GetHandle(), CenterOf(*menu, "cut"));
}

}  // namespace
