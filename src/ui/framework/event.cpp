/*
 * Translates skin names into event types, packs held modifier keys into bits, and stores and runs
 * the callbacks of one object. Callbacks are kept in one list in the order of adding, and Run
 * picks out those of the given type. It is written so that a callback may extend the list or
 * destroy its owner while it runs.
 */
#include "ui/framework/event.h"

#include <algorithm>
#include <iterator>

namespace ui {

// The match is exact, including case. Types that have no entry here can't be named by a skin:
// "click" gives kEventNone.
EventType GetEventType(std::string_view skin_name) {
  static constexpr std::pair<std::string_view, EventType> kNames[] = {{"all", kEventAll},
                                                                      {"keydown", kEventKeyDown},
                                                                      {"keyup", kEventKeyUp},
                                                                      {"char", kEventChar},
                                                                      {"syskey", kEventSysKey},
                                                                      {"mousemove", kEventMouseMove},
                                                                      {"mouseenter", kEventMouseEnter},
                                                                      {"mouseleave", kEventMouseLeave},
                                                                      {"mousehover", kEventMouseHover},
                                                                      {"buttondown", kEventButtonDown},
                                                                      {"buttonup", kEventButtonUp},
                                                                      {"rbuttondown", kEventRButtonDown},
                                                                      {"doubleclick", kEventDoubleClick},
                                                                      {"menu", kEventMenu},
                                                                      {"scrollwheel", kEventScrollWheel},
                                                                      {"setfocus", kEventSetFocus},
                                                                      {"killfocus", kEventKillFocus},
                                                                      {"setcursor", kEventSetCursor},
                                                                      {"select", kEventSelect},
                                                                      {"unselect", kEventUnSelect},
                                                                      {"scrollappear", kEventScrollAppear},
                                                                      {"scrolldisappear", kEventScrollDisappear},
                                                                      {"scrollupover", kEventScrollUpOver},
                                                                      {"scrolldownover", kEventScrollDownOver},
                                                                      {"scrollchange", kEventScrollChange},
                                                                      {"valuechange", kEventValueChange},
                                                                      {"return", kEventReturn},
                                                                      {"tab", kEventTab},
                                                                      {"windowclose", kEventWindowClose}};
  const auto* found = std::ranges::find(kNames, skin_name, &std::pair<std::string_view, EventType>::first);
  return found == std::end(kNames) ? kEventNone : found->second;
}

// Each flag multiplies its bit by 0 or 1, so Shift with Alt gives 0x4 | 0x20 = 0x24. The bits for
// mouse buttons are not set here.
uint32_t GetKeyState(const platform::Modifiers& modifiers) {
  return kHeldShift * modifiers.shift | kHeldCtrl * modifiers.ctrl | kHeldAlt * modifiers.alt;
}

void EventCallbacks::Add(EventType type, EventCallback callback) {
  // Empty functions are dropped, so Run can call every entry without a test.
  if (callback) callbacks_.emplace_back(type, std::make_shared<const EventCallback>(std::move(callback)));
}

bool EventCallbacks::Has(EventType type) const {
  // Only the exact type counts; a callback for kEventAll doesn't make this true for other types.
  return std::ranges::any_of(callbacks_, [type](const auto& entry) { return entry.first == type; });
}

// Callbacks added for kEventAll run only when that type is passed, so they need a call of their
// own. `alive` is a reference that is read after the callback, so it must not be stored in the
// object that may be destroyed.
bool EventCallbacks::Run(EventType type, const EventArgs& args, const WeakFlag& alive) const {
  // An index and a fresh size are used because a callback may add to the vector and move its
  // storage. One that is added for the same type still runs in this pass.
  for (size_t i = 0; i < callbacks_.size(); ++i) {
    if (callbacks_[i].first != type) continue;
    // This copy keeps the function alive while it runs, even if the list is destroyed by it.
    const std::shared_ptr<const EventCallback> callback = callbacks_[i].second;
    const bool go_on = (*callback)(args);
    // Once `alive` has expired, callbacks_ must not be read again, so the answer is returned from
    // the local variable.
    if (!go_on || alive.expired()) return go_on;
  }
  return true;
}

}  // namespace ui
