/*
 * Offers whole addresses in a popup list below an input field and hands the chosen one to a
 * callback. ShowBelow takes the suggestions, has the rows rebuilt, places the window under the
 * field and shortens the texts to its width. Mouse events of the rows and keys passed on through
 * OnOwnerKey both end in SetHotRow and ChooseRow. These share hot_row_ and addresses_, and a row's
 * place in the list is also its index in addresses_, so the two must be changed together.
 */
#include "ui/login_window/auto_completion_window.h"

#include <algorithm>

#include "shared/utf8.h"
#include "ui/framework/render.h"

namespace ui {
namespace {

constexpr size_t kMostRows = 25;
constexpr int kRowHeight = 30, kMostHeight = 300, kEdge = 2;
constexpr Rect kRowPadding = {11, 0, 11, 0};

}  // namespace

AutoCompletionWindow* AutoCompletionWindow::Make(WindowId owner, ChooseCallback chosen) {
  auto* const window = new AutoCompletionWindow;
  window->SetShownWhenLocked(true);  // it shows only above a visible window
  window->chosen_ = std::move(chosen);
  const bool made = window->Create({.kind = WindowOptions::kTool, .owner = owner, .takes_focus = false});
  return made ? window : nullptr;
}

void AutoCompletionWindow::ShowBelow(const std::vector<std::string>& addresses, const Rect& field) {
  SetSuggestions(addresses);
  if (addresses_.empty()) return Hide();
  const int rows = static_cast<int>(addresses_.size()) * ScaleInt(kRowHeight);
  // Nine rows need 9 * 30 + 2 * 2 = 274 before scaling and fit whole. Ten would need 304, so the
  // window stops at 300 and the list has to scroll.
  const int height = std::min(rows + 2 * ScaleInt(kEdge), ScaleInt(kMostHeight));
  const int top = field.bottom + ScaleInt(kEdge);
  SetPos({field.left, top, field.right, top + height});
  for (int i = 0; i < list_->GetCount(); ++i) {
    auto* const row = static_cast<ListContainerElement*>(list_->GetItemAt(i));
    // Padding and edges take 11 + 11 + 2 * 2 = 26 before scaling, so at scale 1 a field 300 wide
    // leaves 274 for the text.
    const int width = field.width() - ScaleInt(kRowPadding.left + kRowPadding.right + 2 * kEdge);
    row->SetText(ElideAddress(addresses_[i], width, GetFont(row->GetFont())));
  }
  ShowWindow(true, platform::Show::kNoActivate);
}

void AutoCompletionWindow::SetSuggestions(const std::vector<std::string>& addresses) {
  // The smaller of both numbers keeps the end iterator inside a list shorter than kMostRows.
  addresses_.assign(addresses.begin(), addresses.begin() + std::min(addresses.size(), kMostRows));
  list_->RemoveAll();
  for (size_t i = 0; i < addresses_.size(); ++i) {
    auto* const row = new ListContainerElement;
    list_->Add(row);
    row->SetClass("listitem");
    row->SetFixedHeight(kRowHeight);
    row->SetTextPadding(kRowPadding);
    row->SetNoFocus();
    // The handlers capture the index by value, for they run long after this loop has ended.
    const int index = static_cast<int>(i);
    row->AttachMouseEnter([this, index](const EventArgs&) {
      SetHotRow(index);
      return true;
    });
    row->AttachButtonDown([this, index](const EventArgs&) {
      ChooseRow(index);
      return false;
    });
  }
  // The first row is hot from the start, so Return takes it without an arrow key before. With no
  // rows this changes nothing.
  SetHotRow(0);
}

void AutoCompletionWindow::SetHotRow(int index) {
  // An index out of range is ignored, so the arrows stop at both ends: Up on row 0 asks for -1 and
  // row 0 stays hot.
  if (index < 0 || index >= list_->GetCount()) return;
  hot_row_ = index;
  for (int i = 0; i < list_->GetCount(); ++i) {
    static_cast<ListContainerElement*>(list_->GetItemAt(i))->OptionSelected(i == index, false);
  }
}

void AutoCompletionWindow::ChooseRow(int index) {
  // Address and callback are copied first, since the callback may fill the list anew or replace
  // what the members hold.
  const std::string address = addresses_[index];
  Hide();
  if (const ChooseCallback chosen = chosen_) chosen(address);
}

bool AutoCompletionWindow::OnOwnerKey(const platform::KeyEvent& event) {
  // False leaves the key to the owner, which goes on as if there were no list.
  if (!event.down || addresses_.empty() || !platform::IsVisible(GetHandle())) return false;
  switch (event.key) {
    case platform::kKeyDown:
    case platform::kKeyUp:
      SetHotRow(hot_row_ + (event.key == platform::kKeyDown ? 1 : -1));
      list_->EnsureVisible(list_->GetItemAt(hot_row_)->GetPos());
      return true;
    case platform::kKeyReturn:
    case platform::kKeyTab:
      // With a modifier these keys keep their meaning for the owner, such as Shift+Tab to the
      // field before.
      if (event.modifiers.shift || event.modifiers.ctrl || event.modifiers.alt) return false;
      ChooseRow(hot_row_);
      return true;
    case platform::kKeyEscape:
      Hide();
      return true;
    default:
      return false;
  }
}

std::string ElideAddress(const std::string& address, int width, const platform::FontPtr& font) {
  std::string shown = address;
  for (size_t begin = 0; begin < address.size() && MeasureText(shown, font, 0).width > width;) {
    shared::NextCharacter(address, &begin);
    shown = "..." + address.substr(begin);
  }
  return shown;
}

}  // namespace ui
