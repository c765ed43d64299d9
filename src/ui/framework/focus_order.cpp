/*
 * Works out where the keyboard focus goes, for Tab in a whole tree and for Left and Right within a
 * row. Both collect the stops with FindStops, in the order in which FindControl visits them, and
 * then step an index. Tab wraps around at the ends, a row doesn't.
 */
#include "ui/framework/focus_order.h"

#include <algorithm>
#include <vector>

#include "ui/framework/box.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

// Boxes between the stop and the root are asked with LetsTabIn, the root itself only whether its
// children are enabled. The root as its own stop passes.
bool IsWithinReach(const Control* stop, const Control* root) {
  for (const Box* box = stop->GetParent(); box && stop != root; box = box->GetParent()) {
    if (box == root) return box->IsMouseChildEnabled();
    if (!box->LetsTabIn(*stop)) return false;
  }
  return true;
}

struct Stops {
  std::vector<Control*> controls;
  int before = 0;    // how many come before the focus
  int focused = -1;  // the one that has the focus, or in which it lies
};

Stops FindStops(Control* root, const Control* focus) {
  Stops stops;
  const auto collect = [&](Control* control) {
    if (control == focus) stops.before = static_cast<int>(stops.controls.size());
    if (control->TakesTab() && IsWithinReach(control, root)) stops.controls.push_back(control);
    // False keeps the search going, so that all controls are visited.
    return false;
  };
  root->FindControl(collect, {}, kFindVisible | kFindEnabled | kFindThisFirst);
  // If the focus is no stop itself, the nearest parent that is one counts.
  for (const Control* around = focus; around && stops.focused < 0; around = around->GetParent()) {
    const auto found = std::ranges::find(stops.controls, around);
    if (found != stops.controls.end()) stops.focused = static_cast<int>(found - stops.controls.begin());
  }
  return stops;
}

}  // namespace

Control* FindNextTabStop(Control* root, const Control* focus, bool forward) {
  const Stops stops = FindStops(root, focus);
  const int count = static_cast<int>(stops.controls.size());
  if (count == 0) return nullptr;
  const bool is_stop = stops.focused >= 0;
  const int from = is_stop ? stops.focused : stops.before;
  // With 3 stops, forward from 2 gives 0 and back from 0 gives 2. If the focus is no stop and one
  // comes before it, forward gives 1 and back (1 + 2) % 3 = 0.
  return stops.controls[(from + (forward ? int{is_stop} : count - 1)) % count];
}

bool MoveFocusInRow(Box* row, int key) {
  if ((key != platform::kKeyLeft && key != platform::kKeyRight) || !row->GetWindow()) return false;
  const Control* const focus = row->GetWindow()->GetFocusControl();
  Stops stops = FindStops(row, focus);
  if (std::erase(stops.controls, row) > 0) --stops.focused;  // the row itself is where it begins
  const int count = static_cast<int>(stops.controls.size());
  // -1 stands for the row; the maximum lifts the -2 left when nothing had the focus. With two
  // buttons, Right leads from -1 to 0, and Left from 0 to the row. Left on the row gives -2 and
  // leaves the key unused, while Right on the last button uses it up without moving.
  const int next = std::max(stops.focused, -1) + (key == platform::kKeyRight ? 1 : -1);
  if (count == 0 || next < -1) return false;
  if (next < count) (next < 0 ? row : stops.controls[next])->SetFocusByKey();
  return true;
}

}  // namespace ui
