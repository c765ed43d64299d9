#include "ui/framework/event.h"

#include <algorithm>
#include <iterator>

#include "platform/window/screen.h"

namespace ui {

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

uint32_t ReadKeyState() {
  const platform::Modifiers modifiers = platform::GetModifiers();
  uint32_t state = 0;
  if (platform::IsHeld(platform::Button::kRight)) state |= kHeldRight;
  if (platform::IsHeld(platform::Button::kLeft)) state |= kHeldLeft;
  if (modifiers.shift) state |= kHeldShift;
  if (modifiers.ctrl) state |= kHeldCtrl;
  if (modifiers.alt) state |= kHeldAlt;
  return state;
}

void EventCallbacks::Add(EventType type, EventCallback callback) {
  if (callback) callbacks_.emplace_back(type, std::make_shared<const EventCallback>(std::move(callback)));
}

bool EventCallbacks::Has(EventType type) const {
  return std::ranges::any_of(callbacks_, [type](const auto& entry) { return entry.first == type; });
}

bool EventCallbacks::Run(EventType type, const EventArgs& args, const WeakFlag& alive) const {
  for (size_t i = 0; i < callbacks_.size(); ++i) {
    if (callbacks_[i].first != type) continue;
    const std::shared_ptr<const EventCallback> callback = callbacks_[i].second;
    const bool go_on = (*callback)(args);
    if (!go_on || alive.expired()) return go_on;
  }
  return true;
}

}  // namespace ui
