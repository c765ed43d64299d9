/*
 * Settles which contact field each column of an imported table fills. GuessContactFields makes a
 * proposal from the column names, and if it has a field for every column the callback runs at
 * once, without a window. Otherwise the window lists one row per column, each with a menu to
 * change its field. Column names, chosen fields and list rows share one index, so rows must stay
 * in column order. The result leaves through Answer, which gives up the callback at its first
 * call; the destructor calls it too, with an empty list.
 */
#include "ui/contacts/contact_import_map_window.h"

#include <algorithm>
#include <cstdlib>

#include "engine/contacts/contact_fields.h"
#include "platform/window/window.h"
#include "shared/thread_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/list_box.h"
#include "ui/framework/window_builder.h"
#include "ui/menu/menu_ex.h"

namespace ui {
namespace {

// Relies on the name parts having consecutive values from given name to family name.
bool IsNamePart(int field) {
  return field >= qx::kGivenNameField && field <= qx::kFamilyNameField;
}

// Fields for which a second column is refused. The others, such as the address, may be given to
// several columns.
bool IsTakenOnce(int field) {
  return (field >= qx::kNameField && field <= qx::kPositionField) || IsNamePart(field);
}

// A part of a name is shown under the general name label, so the row and the menu speak of it
// alike.
std::string GetFieldText(int field) {
  return field == qx::kNoField ? GetStringById("STRID_CONTACT_IMPORT_NO_IMPORT")
                               : std::string(qx::GetContactFieldName(IsNamePart(field) ? qx::kNameField : field));
}

}  // namespace

// The result has one entry per column, in the same order. The first column to claim a single-use
// field gets it: two columns that both look like kNameField give {kNameField, kNoField}, and that
// kNoField is then enough to bring up the window.
std::vector<int> GuessContactFields(const std::vector<std::string>& columns) {
  std::vector<int> fields;
  for (const std::string& column : columns) {
    const int field = qx::GuessContactField(column);
    const bool taken = IsTakenOnce(field) && std::ranges::find(fields, field) != fields.end();
    fields.push_back(taken ? qx::kNoField : field);
  }
  return fields;
}

void CreateAndShowContactImportMapWindow(WindowId parent, const std::vector<std::string>& columns,
                                         ContactFieldsCallback answer) {
  std::vector<int> fields = GuessContactFields(columns);
  if (std::ranges::find(fields, qx::kNoField) == fields.end()) return answer(std::move(fields));
  auto* const window = new ContactImportMapWindow(columns, std::move(fields), std::move(answer));
  if (window->CreateOver(parent)) window->ShowAsModal();
}

ContactImportMapWindow::ContactImportMapWindow(std::vector<std::string> columns, std::vector<int> fields,
                                               ContactFieldsCallback answer)
    : FormWindow(kName, "contact", "contact_import_map_window.xml"),
      columns_(std::move(columns)),
      fields_(std::move(fields)),
      answer_(std::move(answer)) {}

// Covers closing without OK, so that the caller is not left waiting. After OK the callback is
// already gone and this does nothing.
ContactImportMapWindow::~ContactImportMapWindow() {
  Answer({});
}

void ContactImportMapWindow::InitWindow() {
  platform::SetTitle(GetHandle(), GetStringById("STRID_CONTACT_IMPORT_CONTACT"));
  for (size_t i = 0; i < columns_.size(); ++i) AddRow(i);
}

// The row must be in the list before ShowField, which looks it up there by its index.
void ContactImportMapWindow::AddRow(size_t column) {
  auto* const row = new ListContainerElement;
  FindControl<ListBox>("box_mailbox_list")->Add(row);
  BuildBoxFromXmlCached(row, "contact/contact_import_map_item.xml");
  if (column % 2 == 1) row->SetClass("item_alternate_color");
  auto* const name = static_cast<Label*>(row->FindSubControl("lab_import_item_name"));
  name->SetText(columns_[column] + ":");
  name->SetToolTipText(columns_[column]);
  row->FindSubControl("btnbox_name_list")->AttachClick([this, column](const EventArgs&) {
    ShowMenu(column);
    return true;
  });
  ShowField(column);
}

void ContactImportMapWindow::ShowField(size_t column) {
  const auto* const row =
      static_cast<Box*>(FindControl<ListBox>("box_mailbox_list")->GetItemAt(static_cast<int>(column)));
  auto* const label = static_cast<Label*>(row->FindSubControl("lab_map_item_name"));
  label->SetText(GetFieldText(fields_[column]));
  label->SetStateTextColor(kStateNormal,
                           fields_[column] == qx::kNoField ? "textdefaultdisablecolor" : "textdefaultcolor");
}

void ContactImportMapWindow::ShowMenu(size_t column) {
  MenuItems items;
  // A column named after one part of a name stores that part, not the whole name, when the user
  // picks the name entry.
  const int name_field = qx::GetNameField(columns_[column]);  // what "name" means for this column
  for (int field = qx::kNoField; field <= qx::kNoteField; ++field) {
    const int taken = field == qx::kNameField ? name_field : field;
    // The column's own field counts as used as well, so its present choice is disabled in its own
    // menu. Setting a column to kNoField frees its field, as this is worked out anew whenever a
    // menu opens.
    const bool used = IsTakenOnce(taken) && std::ranges::find(fields_, taken) != fields_.end();
    const std::string text = GetFieldText(field) + (used ? GetStringById("STRID_CONTACT_IMPORT_USED") : "");
    items.push_back({.menu_name = std::to_string(field),
                     .text = text,
                     .disabled = used,
                     .chosen = ToWeakCallback([this, column, taken] {
                       fields_[column] = taken;
                       ShowField(column);
                     })});
    const bool ends_part = field == qx::kNoField || field == qx::kPositionField || field == qx::kAddressField;
    if (ends_part) items.push_back({.separator = true});
  }
  const auto* const row =
      static_cast<Box*>(FindControl<ListBox>("box_mailbox_list")->GetItemAt(static_cast<int>(column)));
  const Rect place = row->FindSubControl("btnbox_name_list")->GetPosWithScrollOffset();
  auto* const menu = new MenuEx;
  const Point below = platform::ToScreen(GetHandle(), {place.left, place.bottom + ScaleInt(2)});
  if (menu->Show(items, below)) menu->AdjustPosition();
}

void ContactImportMapWindow::OnClick(const std::string& name) {
  // Must come before Close: the destructor would otherwise answer with an empty list.
  if (name == "btn_ok") Answer(fields_);
  if (name == "btn_ok" || name == "btn_cancel") Close(1);
}

// Emptying answer_ first makes a second call harmless. The task holds its own copies and not the
// window, so it can run after the window is gone.
void ContactImportMapWindow::Answer(std::vector<int> fields) {
  if (const auto answer = std::exchange(answer_, nullptr)) {
    shared::PostTaskToMain([answer, fields = std::move(fields)] { answer(fields); });
  }
}

}  // namespace ui
