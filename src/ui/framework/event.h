#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/window/events.h"
#include "ui/framework/geometry.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class Control;

// The numbers are those of skins and of the application's own notifications. 14 to 23 are the pointer's.
enum EventType : int {
  kEventPressAgain = 0,   // the second press of a double click
  kEventContextMenu = 1,  // to the control that was pressed with the right button
  kEventFocusGained = 2,  // before kEventSetFocus
  kEventFocusLost = 3,    // before kEventKillFocus
  kEventNone = 4,
  kEventAll = 6,      // callbacks only: runs for every type
  kEventKeyDown = 8,  // lparam: the key is held and repeats
  kEventKeyUp = 9,
  kEventChar = 10,
  kEventSysKey = 11,  // with Alt
  kEventMouseMove = 14,
  kEventMouseEnter = 15,
  kEventMouseLeave = 16,
  kEventMouseHover = 17,
  kEventButtonDown = 18,
  kEventButtonUp = 19,
  kEventRButtonDown = 20,
  kEventDoubleClick = 21,  // of a list item
  kEventMenu = 22,         // a control marked "menu" is asked for its menu
  kEventScrollWheel = 23,  // wparam: WheelEvent::delta
  kEventSetFocus = 25,
  kEventKillFocus = 26,
  kEventWindowSize = 27,  // to the focused control
  kEventSetCursor = 28,
  kEventClick = 29,
  kEventSelect = 30,  // of a list, tab box or combo: wparam the new index, lparam the old one
  kEventUnSelect = 31,
  kEventTextChange = 32,
  kEventLinkClick = 33,
  kEventScrollAppear = 34,
  kEventScrollDisappear = 35,
  kEventScrollUpOver = 36,    // arrived at the top
  kEventScrollDownOver = 37,  // arrived at the end
  kEventScrollChange = 38,
  kEventValueChange = 39,
  kEventReturn = 40,
  kEventTab = 41,
  kEventWindowClose = 42,  // of the window itself, when it is gone
  kEventResize = 43,       // the control was placed
  kEventNotify = 44,       // of the application: wparam a code, lparam a value
  kEventPan = 45,          // mouse_point: the finger's movement
  kEventDrop = 46          // lparam: a const platform::OfferedData*
};
EventType GetEventType(std::string_view skin_name);  // kEventNone for an unknown one
constexpr bool IsMouseEvent(EventType type) {
  return type >= kEventMouseMove && type <= kEventScrollWheel;
}

// What happened. Valid during the event.
struct EventArgs {
  EventType type = kEventNone;
  Control* sender = nullptr;  // stays the same while the event goes up; null: the window
  uint32_t timestamp = 0;     // milliseconds
  Point mouse_point;          // in the window, or the movement of a pan
  int key = 0;                // KeyEvent::key; the first character of a text
  uint32_t key_state = 0;     // KeyState, as it was when the event happened
  intptr_t wparam = 0, lparam = 0;
};
enum KeyState : uint32_t { kHeldRight = 0x1, kHeldLeft = 0x2, kHeldShift = 0x4, kHeldCtrl = 0x8, kHeldAlt = 0x20 };
uint32_t GetKeyState(const platform::Modifiers& modifiers);

using EventCallback = std::function<bool(const EventArgs&)>;  // false: the event ends here

// Callbacks for the events of one object, in the order of adding. A callback may add others, and may destroy the
// object.
class EventCallbacks {
 public:
  void Add(EventType type, EventCallback callback);
  bool Has(EventType type) const;
  // Those of `type`, until one answers false. Stops when `alive` expires; the list may be gone then.
  bool Run(EventType type, const EventArgs& args, const WeakFlag& alive) const;

 private:
  // Shared, so that a callback outlives the object that it destroys.
  std::vector<std::pair<EventType, std::shared_ptr<const EventCallback>>> callbacks_;
};

}  // namespace ui
