/*
 * Opens the small windows of the mail editor over a host window and uses them by pointer and
 * keyboard: the overflow toolbar, the link, table and face dialogs, and the toolbar's own layout.
 * Each test hands in callbacks that record what was chosen, acts on the controls by name, and then
 * compares the record. A popup has to be shown and settled before input is sent to it, because
 * keys go to whatever has the focus. Windows are created with new and closed by the input itself;
 * the tests delete none of them.
 */
#include <gmock/gmock.h>

#include "platform/files/files.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/editor/edit_toolbar.h"
#include "ui/editor/popups/face_window.h"
#include "ui/editor/popups/hyperlink_window.h"
#include "ui/editor/popups/table_windows.h"
#include "ui/editor/popups/toolbar_buttons.h"
#include "ui/editor/popups/toolbar_more_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"

namespace test {
namespace {

using testing::ElementsAre;

class EditorPopupsTest : public WindowTest {
 protected:
  bool IsOn(ui::Window* window, const std::string& name) { return window->FindControl(name)->IsEnabled(); }

  HostWindow* const host_ = HostWindow::Open();
};

TEST_F(EditorPopupsTest, ToolsWithoutRoomStandInAWindowOfTheirOwn) {
  // The state decides how the buttons look: bold is on, links are allowed, and nothing is said of
  // tables, so the table button is expected to be off.
  auto* const window = new ui::ToolbarMoreWindow(
      R"({"fontName":"A,B","fontSize":"18px","foreColor":"ff0000","backColor":"ffffff","bold":true,"enableInsertLink":true})",
      true);
  std::vector<std::string> clicked;
  window->SetClickCallback([&](const ui::EventArgs& args) {
    clicked.push_back(args.sender->GetName());
    return true;
  });
  // The id of the dividing line that belongs before the font size. As the first entry it would
  // divide nothing, so it is expected to be hidden.
  constexpr int kLineBeforeFontSize = 9;
  const std::vector<int> buttons = {kLineBeforeFontSize, ui::kToolFontSize, ui::kToolBold, 16, 17, ui::kToolLink};
  ASSERT_TRUE(window->ShowAt(host_->GetHandle(), buttons, {500, 200}));
  act::Settle();
  SaveScreen("tools");
  EXPECT_FALSE(IsShown(window, "splitline_font_size")) << "it begins without a line";
  EXPECT_FALSE(IsShown(window, "btn_box_form"));
  EXPECT_EQ(window->FindControl("btn_box_bold")->GetState(), ui::kStatePushed);
  EXPECT_FALSE(IsOn(window, "btn_box_form"));
  // "A,B" is a list of fonts and not one name, so the label falls back to the default font.
  EXPECT_EQ(TextOf(window, "label_font"), ui::GetDefaultFontName());
  Click(window, "btn_box_hyperlink");
  EXPECT_THAT(clicked, ElementsAre("btn_box_hyperlink"));
  // A press on the host takes the activation away from the tools, which closes them.
  Click(host_->GetRoot());
  act::Settle();
  EXPECT_EQ(FindOpen<ui::ToolbarMoreWindow>(), nullptr);
}

TEST_F(EditorPopupsTest, ToolsWithoutRoomStayWhileTheMenuOfOneIsOpen) {
  auto* const window = new ui::ToolbarMoreWindow("", true);
  ASSERT_TRUE(window->ShowAt(host_->GetHandle(), {ui::kToolFontSize}, {500, 200}));
  act::Settle();
  // The menu takes the focus from the tools window, which would normally close it. It has to stay
  // until the menu is gone, and Escape then ends both.
  auto* const menu = new ui::MenuEx(host_->GetHandle());
  ASSERT_TRUE(menu->Init("mail_write_fontsize.xml", {450, 240}));
  menu->AdjustPosition();
  act::Settle();
  EXPECT_NE(FindOpen<ui::ToolbarMoreWindow>(), nullptr);
  act::Press(platform::kKeyEscape);
  EXPECT_TRUE(Becomes([] { return FindOpen<ui::ToolbarMoreWindow>() == nullptr; }, true));
}

TEST_F(EditorPopupsTest, TheBarComesToRestAtEveryWidth) {
  HostWindow* const window = HostWindow::Open(R"(<VBox><Include source="mail_write_window/edit_tools.xml" /></VBox>)");
  ui::EditToolbar toolbar(window, {}, {});
  int changes = 0;
  // The handler counts a resize and returns true in the same expression, so the event is handled
  // as usual.
  window->FindControl("box_toolbar")->AttachResize([&](const ui::EventArgs&) { return ++changes > 0; });
  for (int width = 250; width <= 900; width += 50) {
    window->SetPos({0, 0, width, 200}, true);
    act::Settle();
    // Each look takes the count and sets it back to 0. The wait ends once no resize came since the
    // last look; a layout that swings between two heights would keep counting.
    EXPECT_TRUE(Becomes([&] { return std::exchange(changes, 0); }, 0)) << width;
  }
}

TEST_F(EditorPopupsTest, ALinkIsConfirmedByKeyAndGetsWhatItLacks) {
  // An empty second text means that the input is refused. "x.org:8080/@a" has an @, but behind the
  // slash, so it is a web address and not a mail address. An existing scheme keeps its spelling.
  for (const auto& [typed, wanted] : std::vector<std::pair<const char*, const char*>>{
           {"HTTPS://x.org", "HTTPS://x.org"},
           {"x.org:8080/@a", "http://x.org:8080/@a"},
           {"a@x.org", "mailto:a@x.org"},
           {"tel:123", "tel:123"},
           {"file:///home", ""},
           {"", ""},
       }) {
    // Fresh for each case: if the callback does not run, the link stays empty and equals the empty
    // wanted text.
    std::string link;
    auto* const window = new ui::HyperlinkWindow;
    window->SetConfirmCallback([&](const std::string& text) { link = text; });
    ASSERT_TRUE(window->CreateOver(host_->GetHandle()));
    window->ShowAsModal();
    act::Settle();
    SaveScreen("hyperlink");
    act::Type(typed);
    EXPECT_EQ(IsOn(window, "btn_ok"), *wanted != '\0') << typed;
    // Empty input switches the button off without an error; the message is for text that cannot
    // become a link.
    EXPECT_EQ(IsShown(window, "lab_error"), *typed && !*wanted) << "why it is off: " << typed;
    act::Press(platform::kKeyReturn);
    EXPECT_EQ(link, wanted);
    ui::HyperlinkWindow* const open = FindOpen<ui::HyperlinkWindow>();
    EXPECT_EQ(open != nullptr, *wanted == '\0') << typed;
    // Return leaves a refused dialog open, and it is modal, so it must be closed before the next
    // case opens its own.
    if (open) Click(open, "btn_cancel");
  }
}

TEST_F(EditorPopupsTest, ATableIsSpannedInTheGrid) {
  std::vector<std::string> chosen;
  // Opens a new menu for each choice, as choosing closes the one before. It waits for the focus
  // because the arrow keys would otherwise reach another window.
  const auto open = [&] {
    auto* const menu = new ui::InsertFormMenu;
    EXPECT_TRUE(menu->Init("mail_write_insert_form.xml", {150, 150}));
    menu->SetCallback([&](const std::string& name, const std::string& id) { chosen.push_back(id + ":" + name); });
    menu->AdjustPosition();
    RunUntil([&] { return platform::GetFocusedWindow() == menu->GetHandle(); });
    return menu;
  };
  auto* const menu = open();
  // A cell is named by its row and column, so "34" spans three rows and four columns. "21" lies
  // inside that span and "41" one row below it.
  Hover(menu, "34");
  EXPECT_EQ(TextOf(menu, "top_text"), "3行 × 4列");
  EXPECT_EQ(menu->FindControl("21")->GetState(), ui::kStatePushed);
  EXPECT_EQ(menu->FindControl("41")->GetState(), ui::kStateNormal);
  SaveScreen("table_grid");
  Click(menu, "34");
  open();
  // The first Down enters the grid at "11", Right goes to "12", and Return chooses one row with
  // two columns.
  for (const int key : {platform::kKeyDown, platform::kKeyRight, platform::kKeyReturn}) act::Press(key);
  // This button is no cell, so it is told with an empty id.
  Click(open(), "btn_form_more");
  EXPECT_THAT(chosen, ElementsAre("insert_form:34", "insert_form:12", ":btn_form_more"));
}

TEST_F(EditorPopupsTest, ATableHasOneToThirtyLines) {
  std::pair<int, int> size;
  auto* const window = new ui::InsertFormWindow([&](int rows, int columns) { size = {rows, columns}; });
  ASSERT_TRUE(window->CreateOver(host_->GetHandle()));
  window->ShowAsModal();
  act::Settle();
  // The number of rows has the focus from the start. 0 is below the smallest table, so there is an
  // error and no way to confirm.
  act::Type("0");
  EXPECT_TRUE(IsShown(window, "lab_error"));
  EXPECT_FALSE(IsOn(window, "btn_ok"));
  SaveScreen("table_size");
  act::Press(platform::kKeyBackspace);
  // The field is empty now; leaving it puts 3 back.
  window->FindControl("rchedt_col")->SetFocus();
  EXPECT_EQ(TextOf(window, "rchedt_row"), "3");
  window->FindControl<ui::RichEdit>("rchedt_col")->SetText("29");
  // 29 becomes 30, the limit, and the button for more goes off. One row less than 3 gives the
  // expected 2 by 30.
  Click(window, "btn_col_add");
  EXPECT_FALSE(IsOn(window, "btn_col_add"));
  Click(window, "btn_row_dec");
  Click(window, "btn_ok");
  act::Settle();
  EXPECT_EQ(size, std::pair(2, 30));
}

TEST_F(EditorPopupsTest, ARowGoesUnlessTheColumnIsChosen) {
  std::vector<std::string> told;
  // The empty option leaves the dialog as it opens, which stands for the row. The choice has to be
  // told before the closing.
  for (const std::string option : {"", "op_delete_col"}) {
    auto* const window = new ui::DeleteTableWindow([&](bool column) { told.push_back(column ? "column" : "row"); });
    window->SetClosedCallback([&] { told.push_back("closed"); });
    ASSERT_TRUE(window->CreateOver(host_->GetHandle()));
    window->ShowAsModal();
    act::Settle();
    SaveScreen("table_delete");
    if (!option.empty()) Click(window, option);
    Click(window, "btn_ok");
    act::Settle();
  }
  EXPECT_THAT(told, ElementsAre("row", "closed", "column", "closed"));
}

TEST_F(EditorPopupsTest, AFaceIsChosenAsAFile) {
  const auto faces = std::make_shared<ui::InsertFaceController>();
  // The tag at index 0 is read below, so an empty list must stop the test here.
  ASSERT_FALSE(faces->GetPackageTags().empty());
  std::string chosen;
  auto* const window = new ui::InsertFaceWindow;
  window->SetFaceController(faces);
  window->SetFaceSelectedCallback([&](const std::string& path) { chosen = path; });
  ASSERT_TRUE(window->ShowAt(host_->GetHandle(), {150, 150}));
  act::Settle();
  SaveScreen("faces");
  auto* const rows = window->FindControl<ui::Box>("box_faces");
  ASSERT_EQ(rows->GetCount(), 2);
  // Ten faces stand in a row: the second row starts at index 10, and its third face is index 12.
  Click(static_cast<ui::Box*>(rows->GetItemAt(1))->GetItemAt(2));
  EXPECT_EQ(chosen, faces->GetFacePaths(faces->GetPackageTags()[0])[12]);
  EXPECT_TRUE(platform::PathExists(chosen));
}

}  // namespace
}  // namespace test
