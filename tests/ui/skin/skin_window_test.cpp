/*
 * Tests choosing a skin in its window. A click on a tile selects, the apply button asks in a
 * message box, and the answer decides whether the choice reaches the SelectSkin setting, which
 * StoredSkin reads back.
 */
#include "ui/skin/skin_window.h"

#include "model/settings/config_service_manager.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/box.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

class SkinWindowTest : public WindowTest {
 protected:
  static std::string StoredSkin() {
    ui::SkinInfo skin;
    ui::SkinManager::SkinFromJson(config::GetAppString("SelectSkin"), &skin);
    return skin.id;
  }
};

TEST_F(SkinWindowTest, AChosenSkinIsKeptForTheNextStart) {
  ui::ShowSkinWindow();
  // The second call must not open a second window.
  ui::ShowSkinWindow();
  ASSERT_EQ(GetVisibleWindows().size(), 1u);
  ui::Window* const window = FindOpen<ui::SkinWindow>();
  auto* const tiles = window->FindControl<ui::Box>("tile_native_box");
  ASSERT_EQ(tiles->GetCount(), 4);
  EXPECT_EQ(TextOf(window, "lab_skin_name"), "默认");
  EXPECT_FALSE(window->FindControl("btn_apply")->IsEnabled());

  // The pointer rests on one tile before another is clicked; the name must be that of the clicked
  // one.
  Hover(static_cast<ui::Control*>(tiles->GetItemAt(1)));
  Click(static_cast<ui::Control*>(tiles->GetItemAt(2)));
  EXPECT_EQ(TextOf(window, "lab_skin_name"), "森绿");
  SavePicture(window->GetHandle(), "skin_window");
  // Cancel stores nothing and leaves the skin window open, which the check at the top of the
  // second round and its click rely on. No stores the skin and closes the window.
  for (const char* answer : {"btn_cancel", "btn_no"}) {
    EXPECT_NE(StoredSkin(), "forest_green");
    Click(window, "btn_apply");
    ASSERT_TRUE(FindOpen<ui::MsgBox>());
    Click(FindOpen<ui::MsgBox>(), answer);
    ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
  }
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::SkinWindow>(); }));
  EXPECT_EQ(StoredSkin(), "forest_green");

  ui::ShowSkinWindow();  // the client still wears the old one, to which the user may want to go back
  EXPECT_EQ(TextOf(FindOpen<ui::SkinWindow>(), "lab_skin_name"), "森绿");
}

}  // namespace
}  // namespace test
