/*
 * Keeps a list of keyed entries and, apart from it, the pair that is shown, so the shown pair
 * survives when entries go. A choice from code or from the list ends in Choose, which first
 * updates the label and then runs the callback. The list window is built anew from the entries at
 * each opening.
 */
#include "ui/fields/combo_box.h"

#include <algorithm>

#include "ui/fields/combo_list.h"

namespace ui {

void ComboBox::DoInit() {
  BuildFrom("extend_control/combo_box.xml");
  DropDownField::DoInit();
  selected_text_ = dynamic_cast<Label*>(FindSubControl("selected_text"));
  // A pair set before the skin was built had no label to go to, so it waits in shown_ until here.
  SetShownItem(shown_.key, shown_.text);
}

void ComboBox::AddItem(const std::string& key, const std::string& text) {
  const auto found = std::ranges::find(entries_, key, &Entry::key);
  if (found == entries_.end()) return entries_.push_back({key, text});
  found->text = text;
  if (key == shown_.key) SetShownItem(key, text);
}

bool ComboBox::SelectItemByKey(const std::string& key) {
  // An unknown key gives the distance to the end, say 3 of 3 entries, which SelectItem refuses as
  // out of range.
  return SelectItem(static_cast<int>(std::ranges::find(entries_, key, &Entry::key) - entries_.begin()));
}

bool ComboBox::SelectItem(int index) {
  if (index < 0 || index >= GetItemCount()) return false;
  Choose(entries_[index]);
  return true;
}

void ComboBox::SetShownItem(const std::string& key, const std::string& text) {
  shown_ = {key, text};
  if (!selected_text_) return;
  selected_text_->SetDataID(shown_.key);
  selected_text_->SetText(shown_.text);
}

void ComboBox::GetSelectedItem(std::string* key, std::string* text) const {
  *key = shown_.key;
  *text = shown_.text;
}

// With copies: the callback may replace the entries, or destroy the box.
void ComboBox::Choose(Entry entry) {
  SetShownItem(entry.key, entry.text);
  if (const SelectCallback callback = select_callback_) callback(entry.key, entry.text);
}

DropDownWindow* ComboBox::ShowDropDown() {
  constexpr int kLeastWidth = 120, kMostHeight = 250;
  // The list is at least as wide as the field; the height is only a limit, which ShowRows lowers
  // for few rows.
  const Size size{std::max({GetWidth(), Scale(kLeastWidth), list_min_width_}), Scale(kMostHeight)};
  auto* const view = new ComboListView;
  // Null lets DropDownField run DidClose at once, so the field does not stay marked as open.
  if (!view->CreateAt(window_->GetHandle(), GetScreenPos(), size)) return nullptr;
  for (const auto& [key, text] : entries_) view->AddElement(new ComboListElement(key, text, key == shown_.key));
  view->Show(ToWeakCallback([this](const std::string& key, const std::string& text) { Choose({key, text}); }));
  return view;
}

}  // namespace ui
