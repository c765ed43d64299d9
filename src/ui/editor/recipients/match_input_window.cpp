/*
 * Shows the proposals below a recipient field and lets them be chosen by mouse or by keys that the
 * owner passes on. Both ways of showing fill the list first, then select a row, then place the
 * window, because its height follows from the rows.
 */
#include "ui/editor/recipients/match_input_window.h"

#include <algorithm>

#include "platform/window/screen.h"
#include "ui/base/windows_manager.h"
#include "ui/fields/drop_down_window.h"

namespace ui {
namespace {

constexpr int kWidth = 340, kMostHeight = 304, kEdge = 2, kGap = 4;

}  // namespace

MatchInputWindow* MatchInputWindow::Make(WindowId owner, MatchList::ChooseCallback chosen,
                                         std::function<void(const std::string&)> deleted) {
  auto* const window = new MatchInputWindow;
  window->owner_ = owner;
  window->chosen_ = std::move(chosen);
  if (!window->Create({.kind = WindowOptions::kTool, .owner = owner, .takes_focus = false})) return nullptr;
  // Needs list_, which InitWindow fills, so it can only come after Create.
  window->list_->SetDeleteCallback(std::move(deleted));
  return window;
}

void MatchInputWindow::InitWindow() {
  list_.emplace(FindControl<ListBox>("match_list"), "mail_write_window/match_list/match_item.xml",
                [this](const MatchChoice& choice) {
                  Hide();
                  // Called from a copy and as the last step, so that it may replace or destroy
                  // what belongs to this window.
                  if (const MatchList::ChooseCallback chosen = chosen_) chosen(choice);
                });
}

void MatchInputWindow::ShowResults(const std::string& typed, const RecipientMatches& matches, const Rect& line) {
  list_->ShowMatches(matches, MatchList::kGroupsFirst);
  list_->SelectFor(typed);
  ShowBelow(line);
}

void MatchInputWindow::ShowAddresses(const std::string& typed, const std::vector<std::string>& addresses,
                                     const Rect& line) {
  list_->ShowAddresses(addresses);
  // These are guesses: they are not for somebody who writes a name.
  typed.find('@') == std::string::npos ? list_->SelectNone() : list_->SelectFor(typed);
  ShowBelow(line);
}

void MatchInputWindow::ShowBelow(const Rect& line) {
  // Before scaling, a list 100 high gives a window of 104, and one of 400 is held at 304.
  const int height = std::min(list_->GetHeight() + 2 * ScaleInt(kEdge), ScaleInt(kMostHeight));
  const Rect area = platform::GetMonitorAt(line).work_area;
  SetPos(PlaceDropDown(line, {ScaleInt(kWidth), height}, true, Deflate(area, GetShadowCorner()), ScaleInt(kGap)));
  // Showing it must not take the focus from the field in which somebody is typing.
  ShowWindow(true, platform::Show::kNoActivate);
}

// Who presses a heading means what he was about to write next, the subject below it.
bool MatchInputWindow::OnPointer(const platform::PointerEvent& event) {
  const bool is_press = event.type == platform::PointerEvent::kDown && event.button == platform::Button::kLeft;
  WindowEx* const owner = is_press ? WindowsManager::GetInstance()->GetWindow(owner_) : nullptr;
  // Only a left press that hits the list itself, not a control inside it, goes on to the owner.
  if (!owner || FindControlAtPoint(event.position) != FindControl("match_list")) return WindowEx::OnPointer(event);
  Hide();
  // The press may close the owner, and this window with it. After it only locals are used, and the
  // release is sent only if the owner is still there.
  const WeakReference<WindowEx> alive(owner);
  platform::PointerEvent passed = event;
  // The owner expects positions in its own window, so the point is converted from the screen.
  passed.position = platform::ToWindow(owner_, event.screen);
  owner->OnPointer(passed);
  passed.type = platform::PointerEvent::kUp;
  if (alive) alive->OnPointer(passed);
  return true;
}

// The blank belongs to the typed text when no row is selected; so do Return and Tab.
bool MatchInputWindow::OnOwnerKey(const platform::KeyEvent& event) {
  const platform::Modifiers& held = event.modifiers;
  // With a modifier held the key stays with the field, so that shortcuts and selecting with Shift
  // work there.
  if (!event.down || !IsShown() || held.ctrl || held.alt || held.shift) return false;
  switch (event.key) {
    case platform::kKeyDown:
      list_->Move(1);
      return true;
    case platform::kKeyUp:
      list_->Move(-1);
      return true;
    case platform::kKeyReturn:
    case platform::kKeyTab:
    case platform::kKeySpace:
      return list_->ChooseSelected();
    case platform::kKeyEscape:
      Hide();
      return true;
    default:
      return false;
  }
}

}  // namespace ui
