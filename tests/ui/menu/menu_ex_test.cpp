/*
 * Opens menus on a real screen and works them with the pointer and the keys, noting what is chosen
 * as "name:id". A menu is shown, given a recording callback and placed, in that order, by Open()
 * and Present(); sub menus unfold from their parent and report to the callback set on it. Choosing
 * an item closes the whole chain, and most tests check both the notes and the number of menus
 * left. The later tests cover placing, items added to an open menu and skins written in the code.
 */
#include "ui/menu/menu_ex.h"

#include "tests/ui/support/window_test.h"
#include "ui/framework/window_builder.h"

namespace test {
namespace {

using namespace platform;
using ui::MenuEx;
using Heard = std::vector<std::string>;

// One item of each kind the tests need: "move" unfolds without being a choice itself, while "club"
// has a sub menu and can be chosen too, by its flag. "line" is a separator with a name, so that a
// test can click it. "history" has no id and is therefore noted as "history:".
ui::MenuItems MailMenu() {
  const ui::MenuItems folders = {
      {.menu_name = "inbox", .menu_id = "1", .text = "收件箱", .selected_icon = "item_selected.svg"},
      {.menu_name = "off", .text = "发票与对账", .disabled = true},
      {.menu_name = "club",
       .menu_id = "2",
       .text = "南窗夜读",
       .enable_unfold_item_click = true,
       .sub_menu = {{.menu_name = "deep", .menu_id = "3", .text = "作者来访"}}},
      {.separator = true},
      {.menu_name = "new", .text = "新建文件夹", .remind_dot = true}};
  return {{.menu_name = "reply", .menu_id = "r", .text = "回复"},
          {.menu_name = "line", .separator = true},
          {.menu_name = "move", .menu_id = "m", .text = "移动到", .sub_menu = folders},
          {.menu_name = "history", .text = "查看与许南乔的往来邮件"},
          {.separator = true},
          {.menu_name = "delete", .text_id = "STRID_CONTACT_MSGBOX_CONFIRM_DELETE", .hotkey_text = "Delete"}};
}

class MenuTest : public WindowTest {
 protected:
  MenuEx* Open(const ui::MenuItems& items = MailMenu(), Point point = {150, 150},
               MenuEx::Alignment alignment = MenuEx::kDownward) {
    auto* const menu = new MenuEx;
    menu->Show(items, point, alignment);
    return Present(menu);
  }
  // Also takes menus that were set up without Show(), such as those with a skin. The notes of an
  // earlier menu are dropped, and the callback set here replaces any former one.
  MenuEx* Present(MenuEx* menu) {
    heard_.clear();
    menu->SetCallback([this](const std::string& name, const std::string& id) { heard_.push_back(name + ":" + id); });
    menu->AdjustPosition();
    act::Settle();
    return menu;
  }
  // Counts the open windows but for the host, so it needs the host to be open: with no window at
  // all the unsigned result would wrap around.
  static size_t CountMenus() { return GetWindows().size() - 1; }

  HostWindow* const host_ = HostWindow::Open();
  const Rect screen_ = GetMonitors().front().rect;
  Heard heard_;
};

TEST_F(MenuTest, ThePointerUnfoldsAndChooses) {
  MenuEx* const menu = Open();
  // A separator is no choice: the menu stays open and nothing is noted.
  Click(menu, "line");
  Click(menu, "move");
  MenuEx* const sub = menu->GetSubMenu();
  ASSERT_TRUE(sub);
  Click(sub, "off");
  Hover(sub, "new");
  // The item whose sub menu is open stays lit while the pointer is in that sub menu.
  EXPECT_EQ(menu->FindControl("move")->GetState(), ui::kStateHot);
  SaveScreen("menu");
  const WindowId same = sub->GetHandle();
  Hover(menu, "move");
  // Going back to the same item keeps the sub menu instead of building a new one.
  EXPECT_TRUE(IsWindow(same));
  Hover(menu, "reply");
  // Another item under the pointer folds the sub menu, which leaves the first menu alone.
  EXPECT_EQ(CountMenus(), 1u);
  EXPECT_EQ(menu->FindControl("move")->GetState(), ui::kStateNormal);
  EXPECT_EQ(heard_, Heard());

  Hover(menu, "move");
  // The click chooses "club" although it has a sub menu, closes both menus and gives the focus
  // back to the host.
  Click(menu->GetSubMenu(), "club");
  EXPECT_EQ(heard_, Heard{"club:2"});
  EXPECT_EQ(CountMenus(), 0u);
  EXPECT_EQ(GetActiveWindow(), host_->GetHandle());
}

// An item that carries its own function has that called, and the callback of the menu hears
// nothing.
TEST_F(MenuTest, AnItemDoesWhatItIsFor) {
  int chosen = 0;
  MenuEx* const menu = Open({{.menu_name = "more",
                              .text = "更多",
                              .sub_menu = {{.menu_name = "do", .text = "去", .chosen = [&] { ++chosen; }}}}});
  Hover(menu, "more");
  Click(menu->GetSubMenu(), "do");
  EXPECT_EQ(chosen, 1);
  EXPECT_EQ(heard_, Heard());
}

TEST_F(MenuTest, PagesAskInJson) {
  const ui::MenuItems items =
      ui::ParseMenuItems(R"([7, {"menu_name":"a","menu_id":"1","text":"甲","disabled":true},{"separator":true},)"
                         R"({"menu_name":"b","sub_menu":[{"menu_id":"2"}]},{"sub_menu":"none"}])");
  // Five elements give four items: the number 7 is no object and is skipped. A sub menu that is no
  // list counts as empty, and so does a text that is no JSON.
  ASSERT_EQ(items.size(), 4u);
  EXPECT_TRUE(items[0].menu_name == "a" && items[0].menu_id == "1" && items[0].text == "甲" && items[0].disabled);
  EXPECT_TRUE(items[1].separator);
  ASSERT_EQ(items[2].sub_menu.size(), 1u);
  EXPECT_EQ(items[2].sub_menu[0].menu_id, "2");
  EXPECT_TRUE(items[3].sub_menu.empty() && ui::ParseMenuItems("no list").empty());
}

// Down passes over separators and disabled items. In the third case Down, Down reaches "move",
// Right opens its sub menu on "inbox", Down skips "off" for "club", and Right opens "deep" for
// Return. In the fourth, Left folds the sub menu and Down goes on from "move" over "history".
TEST_F(MenuTest, TheKeysReachEveryItem) {
  const struct {
    std::vector<int> keys;
    Heard heard;
    size_t menus_left;
  } cases[] = {{{kKeyDown, kKeyReturn}, {"reply:r"}, 0},
               {{kKeyDown, kKeyDown, kKeyReturn, kKeyReturn}, {"inbox:1"}, 0},
               {{kKeyDown, kKeyDown, kKeyRight, kKeyDown, kKeyRight, kKeyReturn}, {"deep:3"}, 0},
               {{kKeyDown, kKeyDown, kKeyRight, kKeyLeft, kKeyDown, kKeyReturn}, {"history:"}, 0},
               {{kKeyEscape}, {}, 0},
               {{kKeyDown, kKeyDown, kKeyRight, kKeyEscape}, {}, 1}};
  for (const auto& [keys, heard, menus_left] : cases) {
    Open();
    for (const int key : keys) act::Press(key);
    EXPECT_EQ(heard_, heard);
    EXPECT_EQ(CountMenus(), menus_left);
  }
}

TEST_F(MenuTest, AllOfItClosesWithoutTheFocus) {
  Hover(Open(), "move");
  ASSERT_EQ(CountMenus(), 2u);
  host_->ActivateWindow();
  act::Settle();
  EXPECT_EQ(CountMenus(), 0u);
  EXPECT_EQ(heard_, Heard());
}

TEST_F(MenuTest, ACallbackMayDestroyItsWindow) {
  MenuEx* const menu = Open();
  // Replaces the recording callback. The choice is made in the sub menu, so both menus are still
  // in use when their host goes; none of the three windows may be left.
  menu->SetCallback([this](const std::string&, const std::string&) { host_->Destroy(); });
  Hover(menu, "move");
  Click(menu->GetSubMenu(), "inbox");
  EXPECT_TRUE(GetWindows().empty());
}

TEST_F(MenuTest, StaysOnTheScreen) {
  // Only five pixels are left to the right of the point, so the menu moves left until it ends at
  // the edge of the screen. Opening upward puts its lower edge at the height of the point.
  MenuEx* menu = Open(MailMenu(), {screen_.right - 5, 400}, MenuEx::kUpward);
  EXPECT_EQ(menu->GetPos().right, screen_.right);
  EXPECT_EQ(menu->GetPos().bottom, 400);
  Hover(menu, "move");
  // No room is left on the right, so the sub menu unfolds to the left.
  EXPECT_LE(menu->GetSubMenu()->GetPos().right, menu->GetPos().left);
  menu->Destroy();

  ui::MenuItems many(100, {.text = "文件夹"});
  many.back() = {.menu_name = "last", .text = std::string(200, 'w'), .hotkey_text = "Ctrl+W"};
  menu = Open(many);
  // The part on the screen equals the whole menu, so nothing sticks out, even with a hundred
  // items.
  EXPECT_EQ(Intersect(menu->GetPos(), screen_), menu->GetPos());
  // The long text of the last item does not widen the menu beyond 260.
  EXPECT_EQ(menu->GetPos().width(), 260);
  // The first press selects the first item, so a hundred presses end on the last one, which must
  // have been scrolled into view.
  for (size_t i = 0; i < many.size(); ++i) act::Press(kKeyDown);
  const auto last_is_seen = [menu] {
    return menu->FindControl("last")->GetPosWithScrollOffset().bottom <= menu->GetRoot()->GetHeight();
  };
  EXPECT_TRUE(RunUntil(last_is_seen));
  SavePicture(menu->GetHandle(), "menu_long");
}

TEST_F(MenuTest, GrowsWithItemsThatComeLater) {
  MenuEx* const menu = Open({});
  menu->AppendItem("copy", "", "复制");
  const Rect before = menu->GetPos();
  // A short text still gets a menu 156 wide.
  EXPECT_EQ(before.width(), 156);
  menu->InsertSeparator(0);
  // Goes in front of the separator just inserted, so the order is now "spelling", separator,
  // "copy". The height grows by 28 and 6 for the new item and the separator.
  menu->InsertItem(0, "spelling", "0", "antidisestablishmentarianism");
  act::Settle();
  EXPECT_GT(menu->GetPos().width(), before.width());
  EXPECT_EQ(menu->GetPos().height(), before.height() + 28 + 6);
  act::Press(kKeyDown);
  act::Press(kKeyReturn);
  EXPECT_EQ(heard_, Heard{"spelling:0"});
}

TEST_F(MenuTest, ASkinBringsItemsAndSubMenusOfItsOwn) {
  // Skins that stand here, in place of files.
  struct InlineMenu : MenuEx {
    using MenuEx::MenuEx;
    // Sub menus must be of this type as well, or their skins would be taken for names of files.
    MenuEx* CreateSubMenu() override { return new InlineMenu(this); }
    std::string GetSkinFile() const override { return "menu_frame.xml"; }
    // The skin text that was handed in is itself the XML. It is wrapped into a window and built
    // into the frame, and CreateControl() makes the elements the general builder does not know.
    void InitWindow() override {
      ui::BuildBoxFromXml(FindControl<ui::Box>("menu_frame"), "<Window><VBox>" + skin_file_ + "</VBox></Window>",
                          [this](const std::string& element) { return CreateControl(element); });
    }
  };
  auto* const menu = new InlineMenu;
  menu->Init(R"(<MenuElement name="colour" class="MenuElement" visible="false" />)", {150, 150});
  menu->AddSubMenu("colour", R"(<HBox height="20"><Control name="red" dataid="fontcolor" /></HBox>)");
  // The item starts invisible and could not be pointed at unless this callback had run.
  menu->SetShowCallback([](MenuEx* shown) { shown->ShowControlByName("colour"); });
  Hover(Present(menu), "colour");
  Click(menu->GetSubMenu(), "red");
  // The dataid of a control from a skin is noted as the id.
  EXPECT_EQ(heard_, Heard{"red:fontcolor"});
  EXPECT_EQ(CountMenus(), 0u);
}

}  // namespace
}  // namespace test
