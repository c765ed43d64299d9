/*
 * Builds the rows of two drop-down lists, fits the window to them and hands the clicked row to a
 * callback. The order is create, add rows, show: InitWindow finds the list control that the rows
 * go into, and showing measures what was added. Rows look up the callback only when clicked, so
 * they can be added before Show stores it.
 */
#include "ui/fields/combo_list.h"

#include "shared/thread_manager.h"
#include "ui/framework/window_builder.h"

namespace ui {

ComboListElement::ComboListElement(std::string key, std::string text, bool current)
    : key_(std::move(key)), entry_text_(std::move(text)), current_(current) {}

void ComboListElement::DoInit() {
  if (!BuildBoxFromXmlCached(this, GetSkin())) return;
  FindSubControl("select")->SetVisible(current_);
  static_cast<Label*>(FindSubControl("text"))->SetText(entry_text_);
}

void ComboListBase::InitWindow() {
  list_ = FindControl<ListBox>("list");
}

bool ComboListBase::CreateBelow(WindowId parent, const Rect& field, Size size) {
  field_ = field;
  size_ = size;
  return CreateFor(parent, field);
}

void ComboListBase::ShowRows(int gap) {
  constexpr int kEdge = 2;
  if (list_->GetCount() == 0) return Close(1);
  int total = 0;
  for (int i = 0; i < list_->GetCount(); ++i) total += list_->GetItemAt(i)->GetFixedHeight();
  // The given height is a limit: five rows of 30 under a limit of 250 give 150 plus an edge of 2
  // above and below, 154 at scale 1.
  if (total < size_.height) size_.height = total + 2 * ScaleInt(kEdge);
  ShowBeside(field_, size_, true, gap);
}

// Callbacks run as copies: they may destroy the window that holds them.
void ComboListView::AddElement(ComboListElement* element) {
  AddRow(element, [this, key = element->GetKey(), text = element->GetEntryText()] {
    if (const ChoiceCallback callback = callback_) callback(key, text);
  });
  // The keys then start from the current entry, and the layout scrolls to it.
  if (element->IsCurrent()) SetHotRow(element);
}

void ComboListView::Show(ChoiceCallback callback) {
  callback_ = std::move(callback);
  ShowRows(GetGap());
}

bool ComboList::CreateAt(WindowId parent, int x, int y, Size size) {
  // A field without extent: with no gap the list starts right at y, or ends there when only the
  // space above has room.
  return CreateBelow(parent, {x, y, x, y}, size);
}

void ComboList::AddElement(ButtonBox* row, bool current) {
  AddRow(row, [this, row] {
    if (const ChoiceCallback callback = callback_) callback(row);
  });
  if (current) SetHotRow(row);
}

void ComboList::Show(ChoiceCallback callback) {
  // Stored before ShowRows, which closes a list without rows: its owner still hears the null from
  // OnFinalMessage.
  callback_ = std::move(callback);
  ShowRows(0);
}

// In a task: the list also goes in the middle of its owner's destruction.
void ComboList::OnFinalMessage() {
  if (callback_) shared::PostTaskToMain([callback = std::move(callback_)] { callback(nullptr); });
  ComboListBase::OnFinalMessage();
}

}  // namespace ui
