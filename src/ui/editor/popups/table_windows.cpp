/*
 * Lets the user choose the size of a new table, in a grid or by numbers, and what to delete from
 * an existing one. In the grid, pointer and arrow keys both go through Span, and Return is turned
 * into a click on the corner cell. In the size dialog, typing and the buttons both change the text
 * of a field, from which TakeTyped takes the value and has Update refresh the controls. The size
 * is answered in a posted task, the deletion directly after closing.
 */
#include "ui/editor/popups/table_windows.h"

#include <algorithm>
#include <charconv>

#include "shared/thread_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

// The side of the grid must stay below 10, because the name of a cell has one digit for the row
// and one for the column.
constexpr int kGridSide = 6, kMostLines = 30;
constexpr char kCell[] = "insert_form";  // data id of the grid's cells

std::string GetCellName(int row, int column) {
  return std::to_string(row) + std::to_string(column);
}

}  // namespace

// Grid.

void InsertFormMenu::InitWindow() {
  MenuEx::InitWindow();
  Span(0, 0);
  // When the pointer leaves the menu, no cell stays marked and the heading shows its first text
  // again.
  GetRoot()->AttachMouseLeave([this](const EventArgs&) {
    Span(0, 0);
    return true;
  });
}

void InsertFormMenu::Span(int rows, int columns) {
  rows_ = rows;
  columns_ = columns;
  for (int row = 1; row <= kGridSide; ++row) {
    for (int column = 1; column <= kGridSide; ++column) {
      // Marks the block from the top left corner: Span(2, 3) presses six cells.
      const bool inside = row <= rows && column <= columns;
      FindControl(GetCellName(row, column))->SetState(inside ? kStatePushed : kStateNormal);
    }
  }
  FindControl<Label>("top_text")
      ->SetText(rows > 0 ? FormatString(GetStringById("STRID_INSERT_FORM_COL_ROW"), rows, columns)
                         : GetStringById("STRID_INSERT_FORM_INSERT_FORM"));
}

bool InsertFormMenu::OnItemMouseEnter(const EventArgs& args) {
  const bool is_cell = args.sender->GetDataID() == kCell;
  const int cell = is_cell ? ReadInt(args.sender->GetName()) : 0;
  // The name "34" gives row 3 and column 4. For items that are not cells the 0 clears the grid.
  Span(cell / 10, cell % 10);
  return is_cell ? false : MenuEx::OnItemMouseEnter(args);  // the cell itself would light up alone
}

bool InsertFormMenu::OnKey(const platform::KeyEvent& event) {
  const auto span = [this](int rows, int columns) {
    // Starting from nothing, any arrow leads to 1 by 1, since both numbers are clamped. At the
    // edge an arrow changes nothing.
    Span(std::clamp(rows_ + rows, 1, kGridSide), std::clamp(columns_ + columns, 1, kGridSide));
    return true;
  };
  if (!event.down) return MenuEx::OnKey(event);
  switch (event.key) {
    case platform::kKeyDown:
      return span(1, 0);
    case platform::kKeyUp:
      return span(-1, 0);
    case platform::kKeyRight:
      return span(0, 1);
    case platform::kKeyLeft:
      return span(0, -1);
    case platform::kKeyReturn:
    case platform::kKeySpace: {
      // With nothing spanned there is no cell to click, and the key is left to the menu.
      if (rows_ == 0) return MenuEx::OnKey(event);
      EventArgs args;
      // The corner cell stands for the whole block, so the keyboard gives the same choice as a
      // click of the mouse.
      args.sender = FindControl(GetCellName(rows_, columns_));
      return OnItemClick(args);
    }
    default:
      return MenuEx::OnKey(event);
  }
}

// Size.

InsertFormWindow::InsertFormWindow(std::function<void(int, int)> chosen)
    : DialogWindow("InsertFormWindow", "mail_write_window", "insert_form_window.xml"), chosen_(std::move(chosen)) {}

void InsertFormWindow::InitWindow() {
  InitCount(&rows_, "row");
  InitCount(&columns_, "col");
  // Needs both counts to be set up, as it uses the buttons of both.
  Update();
  rows_.edit->SetFocus();
  rows_.edit->SetSelAll();
}

void InsertFormWindow::InitCount(Count* count, const std::string& name) {
  count->edit = FindControl<RichEdit>("rchedt_" + name);
  count->less = FindControl("btn_" + name + "_dec");
  count->more = FindControl("btn_" + name + "_add");
  // Set before the handler is attached. Otherwise TakeTyped would run Update while the controls of
  // the other count are still null.
  count->edit->SetText(std::to_string(count->value));
  count->edit->AttachTextChange([this, count](const EventArgs&) {
    TakeTyped(count);
    return true;
  });
  count->edit->AttachKillFocus([this, count](const EventArgs&) {
    constexpr int kUsual = 3;
    // A field may be empty while a number is being typed; only when it loses the focus is it
    // filled, with 3.
    if (count->edit->GetText().empty()) SetCount(count, kUsual);
    return true;
  });
  count->edit->AttachReturn([this](const EventArgs&) {
    OnClick("btn_ok");
    return true;
  });
}

void InsertFormWindow::TakeTyped(Count* count) {
  const std::string text = count->edit->GetText();
  int value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // On overflow from_chars leaves the value as it was, 0 here. One above the limit stands for "too
  // large", so the error is shown and the button for less works.
  if (error == std::errc::result_out_of_range) value = kMostLines + 1;
  // Text that is empty or has more than a number in it, such as "12a", leaves the last value.
  if (text.empty() || end != text.data() + text.size()) return;
  count->value = value;
  Update();
}

void InsertFormWindow::SetCount(Count* count, int value) {
  count->edit->SetText(std::to_string(value));  // which takes it
}

bool InsertFormWindow::IsValid() const {
  // The fields take any number, so the range is checked here: 0, -5 and 31 are refused.
  return std::ranges::all_of(std::initializer_list<int>{rows_.value, columns_.value},
                             [](int value) { return value >= 1 && value <= kMostLines; });
}

void InsertFormWindow::Update() {
  for (const Count* count : {&rows_, &columns_}) {
    count->less->SetEnabled(count->value > 1);
    count->more->SetEnabled(count->value < kMostLines);
  }
  FindControl("lab_error")->SetVisible(!IsValid());
  FindControl("btn_ok")->SetEnabled(IsValid());
}

void InsertFormWindow::OnClick(const std::string& name) {
  for (Count* count : {&rows_, &columns_}) {
    // Clamping brings a typed number back into range in one step: from 50, less gives 30.
    if (name == count->less->GetName()) SetCount(count, std::clamp(count->value - 1, 1, kMostLines));
    if (name == count->more->GetName()) SetCount(count, std::clamp(count->value + 1, 1, kMostLines));
  }
  if (name == "btn_cancel") Close(1);
  // Return in a field gets here without the button, whose disabled state would not stop it.
  if (name != "btn_ok" || !IsValid()) return;
  Close(1);
  // The task holds copies of the callback and the numbers, as the window may be gone when it runs.
  if (chosen_)
    shared::PostTaskToMain([chosen = chosen_, rows = rows_.value, columns = columns_.value] { chosen(rows, columns); });
}

// Deletion.

DeleteTableWindow::DeleteTableWindow(std::function<void(bool)> chosen)
    : DialogWindow("DeleteTableWindow", "mail_write_window", "delete_table_window.xml"), chosen_(std::move(chosen)) {}

void DeleteTableWindow::InitWindow() {
  FindControl<Option>("op_delete_raw")->Selected(true);
}

// Return is for the choice that is shown, whichever of them has the focus.
bool DeleteTableWindow::OnKey(const platform::KeyEvent& event) {
  // With the focus on a button, Return is left to the dialog, so that on the cancel button it does
  // not confirm.
  const bool on_button = GetFocusControl() && GetFocusControl()->GetName().starts_with("btn_");
  if (!event.down || event.key != platform::kKeyReturn || on_button) return DialogWindow::OnKey(event);
  // Repeats of a key held down are swallowed, so a Return still pressed from before the dialog
  // opened deletes nothing.
  if (!event.repeated) OnClick("btn_ok");
  return true;
}

void DeleteTableWindow::OnClick(const std::string& name) {
  if (name != "btn_ok" && name != "btn_cancel") return;
  // There are two choices, so the row option not being selected means the column. It is read
  // before the window closes.
  const bool column = !FindControl<Option>("op_delete_raw")->IsSelected();
  Close(1);
  // The local copy keeps the function alive during the call, whatever becomes of the window.
  if (const auto chosen = chosen_; chosen && name == "btn_ok") chosen(column);
}

void DeleteTableWindow::OnFinalMessage() {
  // Done before the base class ends the window, as the member is not to be touched after that.
  if (closed_) shared::PostTaskToMain(std::move(closed_));
  DialogWindow::OnFinalMessage();
}

}  // namespace ui
