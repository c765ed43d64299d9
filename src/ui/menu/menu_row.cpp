/*
 * Builds the content of one menu item, works out the width it needs, and turns an activation into
 * a click event. Build comes first and needs the window, whose scale it uses. It also keeps what
 * the menu asks for later: the sub-menu, the function and whether an unfolding item can be
 * clicked. A separator ends early and keeps none of these.
 */
#include "ui/menu/menu_row.h"

#include <algorithm>

namespace ui {
namespace {

constexpr int kSeparatorHeight = 6;
constexpr int kTextIndent = 20;  // and as much room behind a text that nothing follows
constexpr Size kUnlimited{99999, 99999};

template <class T>
T* AddPart(Box* box, const char* attributes) {
  auto* const part = new T;
  box->Add(part);
  part->ApplyAttributeList(attributes);
  return part;
}

int WidthWithMargins(Control* part) {
  const Rect margin = part->GetMargin();
  return margin.left + part->EstimateSize(kUnlimited).width + margin.right;
}

}  // namespace

void MenuRow::BuildSeparator() {
  SetFixedHeight(kSeparatorHeight);
  AddPart<Control>(this, R"(class="splitline_hor" valign="center" margin="6,0,6,0")");
  SetEnabled(false);
}

int MenuRow::Build(const MenuItemAttribute& item, bool unfolds, int most_width) {
  SetClass("MenuElement");
  GetLayout()->SetPadding(0, 0, 0, 0);
  if (item.separator) {
    BuildSeparator();
    // Zero, so that a separator never asks for width.
    return 0;
  }
  // Copies, so the row does not depend on how long `item` lives.
  sub_menu_ = item.sub_menu;
  chosen_ = item.chosen;
  clicks_when_unfolding_ = item.enable_unfold_item_click;
  // An item that does nothing but unfold gets no id.
  if (!unfolds || clicks_when_unfolding_) SetDataID(item.menu_id);
  item.tooltip_textid.empty() ? SetToolTipText(item.tooltip_text) : SetToolTipTextId(item.tooltip_textid);

  auto* const box = AddPart<HBox>(this, R"(name="menu_item_box")");
  box->SetDataID(item.data_id);
  if (const std::string& icon = item.icon.empty() ? item.selected_icon : item.icon; !icon.empty()) {
    AddPart<Control>(box, R"(float="true" width="10" height="10" valign="center" margin="5,0,0,0")")->SetBkImage(icon);
  }
  auto* const label = AddPart<Label>(box, R"(name="menu_item_text" class="menu_text" width="auto")");
  label->SetMargin(kTextIndent, 0, 0, 0);
  item.text_id.empty() ? label->SetText(item.text) : label->SetTextId(item.text_id);

  // Sums the widths of what follows the text; the empty control added below is not counted.
  int behind = 0;
  if (item.remind_dot) behind += WidthWithMargins(AddPart<Control>(box, R"(class="icon_dot" margin="3,5,0,0")"));
  AddPart<Control>(box, "");
  if (!item.hotkey_text.empty()) {
    auto* const hotkey = AddPart<Label>(box, R"(class="menu_text menu_hotkey")");
    hotkey->SetText(item.hotkey_text);
    behind += WidthWithMargins(hotkey);
  }
  if (unfolds) behind += WidthWithMargins(AddPart<Control>(box, R"(class="menu_arrow")"));
  SetEnabled(!item.disabled);

  // At a scale of 1, a text of 100 with nothing behind it needs 20 + 20 + 100 = 140. A hotkey of
  // 50 replaces the second 20, which makes 170.
  const int around = GetWindow()->ScaleInt(kTextIndent) + std::max(behind, GetWindow()->ScaleInt(kTextIndent));
  const int needed = around + label->EstimateSize(kUnlimited).width;
  if (needed <= most_width) return needed;
  // With 140 needed and 120 allowed, the label gets 120 - 40 = 80. The lower bound of 0 matters
  // when the parts around it alone exceed the limit.
  label->SetFixedWidthInPixels(std::max(most_width - around, 0));
  // The shortened text can be read in full in the tooltip, unless the item brought its own.
  if (GetToolTipText().empty()) SetToolTipText(label->GetText());
  return most_width;
}

bool MenuRow::Activate() {
  return IsActivatable() && GetWindow()->SendEvent(this, kEventClick);
}

bool MenuRow::MouseLeave(const EventArgs& args) {
  return !unfolded_ && CMenuElementUI::MouseLeave(args);
}

}  // namespace ui
