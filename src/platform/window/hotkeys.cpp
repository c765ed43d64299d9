/*
 * Hotkeys for the whole desktop, grabbed on the X root window. RegisterHotkey and UnregisterHotkey
 * work on one Hotkeys object, which finds the key code for a key and grabs it with its modifiers.
 * Its event filter sees the native events before Qt: a key press is matched against the map and
 * its callback posted as a task, while a change of layout starts a timer that grabs moved keys
 * anew.
 */
#include "platform/window/hotkeys.h"

#include <xcb/xcb.h>
#include <xcb/xcbext.h>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/timer.h"
#include "platform/window/keys.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

// Pressed keys are compared by these modifiers alone, so the locks and the layout bits drop out.
// Mod4 is counted though Add never sets it: a press that has it matches no hotkey.
constexpr uint16_t kCounted = XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_SHIFT | XCB_MOD_MASK_1 | XCB_MOD_MASK_4;
// Caps Lock and Num Lock count as modifiers, so each combination is grabbed with and without them.
constexpr uint16_t kLocks[] = {0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2};

int GetLayout() {
  const auto pointer = x11::GetPointer();
  // Bits 13 and 14 of the state hold the number of the layout in use, 0 to 3: a mask of 0x2000
  // gives 1.
  return pointer ? pointer->mask >> 13 & 3 : 0;
}

xcb_keycode_t FindKeyCode(xcb_connection_t* connection, int key) {
  const xcb_setup_t* setup = xcb_get_setup(connection);
  const uint32_t symbol = GetKeySymbol(key);
  const int count = setup->max_keycode - setup->min_keycode + 1;
  const auto cookie = xcb_get_keyboard_mapping(connection, setup->min_keycode, count);
  const auto mapping = x11::Own(xcb_get_keyboard_mapping_reply(connection, cookie, nullptr));
  if (mapping && symbol) {
    // The layout that is in use first: two columns for each.
    const int width = mapping->keysyms_per_keycode, used = GetLayout() * 2;
    const xcb_keysym_t* symbols = xcb_get_keyboard_mapping_keysyms(mapping.get());
    for (int column = 0; column < width; ++column) {
      for (int i = 0; i < count; ++i) {
        // Columns are the outer loop, so a match in the layout in use wins over one elsewhere,
        // whatever the key code. With layout 1 and four columns, the order is 2, 3, 0, 1.
        if (symbols[i * width + (column + used) % width] == symbol) return setup->min_keycode + i;
      }
    }
  }
  return GetScanCode(key);  // the layout has no Latin letters
}

// The keyboard has another layout, or the user has changed to another one of its layouts.
bool TellsOfLayout(const xcb_generic_event_t& event) {
  static xcb_extension_t xkb = {"XKEYBOARD", 0};
  const xcb_query_extension_reply_t* const extension = xcb_get_extension_data(x11::GetConnection(), &xkb);
  const int kind = event.response_type & 0x7F;
  if (kind == XCB_MAPPING_NOTIFY) return true;
  if (!extension || !extension->present || kind != extension->first_event) return false;
  // Most of these tell only of Shift and its like. The library for the rest of this extension is not linked.
  constexpr int kTypeAt = 1, kLayoutAt = 13, kStateChanged = 2;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&event);
  static uint8_t layout = 0;
  // A state event counts only if its layout differs from the last one seen, which is replaced in
  // the same step. Other kinds from this extension count without that test.
  return bytes[kTypeAt] != kStateChanged || std::exchange(layout, bytes[kLayoutAt]) != bytes[kLayoutAt];
}

class Hotkeys final : public QAbstractNativeEventFilter {
 public:
  Hotkeys() { qApp->installNativeEventFilter(this); }
  ~Hotkeys() override {
    while (!hotkeys_.empty()) Remove(hotkeys_.begin()->first);
  }

  bool Add(int id, int key, Modifiers modifiers, std::function<void()> pressed) {
    // The old combination goes first, so an id that fails to get its new one is left without any.
    Remove(id);
    xcb_connection_t* connection = x11::GetConnection();
    const xcb_keycode_t code = connection ? FindKeyCode(connection, key) : 0;
    if (!code) return false;
    const uint16_t mask = (modifiers.ctrl ? XCB_MOD_MASK_CONTROL : 0) | (modifiers.shift ? XCB_MOD_MASK_SHIFT : 0) |
                          (modifiers.alt ? XCB_MOD_MASK_1 : 0);
    // Recorded before the grabs, so that Remove can undo those that succeeded when a later one
    // fails.
    hotkeys_[id] = {key, modifiers, code, mask, std::move(pressed)};
    for (const uint16_t locks : kLocks) {
      // The checked request and its reply tell at once whether another program holds the
      // combination. Without owner events, presses are reported for the root window, which
      // nativeEventFilter tests for.
      const auto cookie = xcb_grab_key_checked(connection, false, x11::GetRoot(), mask | locks, code,
                                               XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
      if (!x11::Own(xcb_request_check(connection, cookie))) continue;
      LOG(INFO) << "Another program has hotkey " << id;
      Remove(id);
      return false;
    }
    return true;
  }

  void Remove(int id) {
    const auto found = hotkeys_.find(id);
    if (found == hotkeys_.end()) return;
    // Taken out before the search, so that the loop meets only other ids. Two ids may share a
    // combination, and the grab must last until the second is removed too.
    const Hotkey hotkey = std::move(found->second);
    hotkeys_.erase(found);
    for (const auto& [other_id, other] : hotkeys_) {
      if (other.code == hotkey.code && other.mask == hotkey.mask) return;
    }
    xcb_connection_t* connection = x11::GetConnection();
    for (const uint16_t locks : kLocks) xcb_ungrab_key(connection, hotkey.code, x11::GetRoot(), hotkey.mask | locks);
    // Ungrabbing waits for no reply, so without this the requests could stay in the buffer and the
    // key remain taken.
    xcb_flush(connection);
  }

 private:
  struct Hotkey {
    int key = 0;
    Modifiers modifiers;
    xcb_keycode_t code = 0;
    uint16_t mask = 0;
    std::function<void()> pressed;
  };

  void FollowLayout() {
    constexpr int64_t kSettleMs = 100;  // many events come at once
    if (layout_change_.IsRunning()) return;
    layout_change_.Start(kSettleMs, [this] {
      // Goes through a copy, because Add erases and inserts entries of the real map. A key whose
      // code is unchanged keeps its grab.
      for (const auto& [id, hotkey] : std::map<int, Hotkey>(hotkeys_)) {
        if (FindKeyCode(x11::GetConnection(), hotkey.key) == hotkey.code) continue;
        Add(id, hotkey.key, hotkey.modifiers, hotkey.pressed);
      }
    });
  }

  bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override {
    if (type != "xcb_generic_event_t") return false;
    if (!hotkeys_.empty() && TellsOfLayout(*static_cast<const xcb_generic_event_t*>(message))) {
      FollowLayout();
      // Not consumed: Qt has to learn of the new layout as well.
      return false;
    }
    // Presses and releases have the same structure in xcb, so one cast serves both.
    const auto* event = static_cast<const xcb_key_press_event_t*>(message);
    const int kind = event->response_type & 0x7F;
    if ((kind != XCB_KEY_PRESS && kind != XCB_KEY_RELEASE) || event->event != x11::GetRoot()) return false;
    if (kind == XCB_KEY_RELEASE) {
      released_ = event->time;
      return true;
    }
    // X repeats a held key as a release and a press with the same time. After a release at 5000, a
    // press at 5000 is a repeat and one at 5040 is new.
    if (event->time == released_) return true;  // a held key repeats
    for (const auto& [id, hotkey] : hotkeys_) {
      if (hotkey.code != event->detail || hotkey.mask != (event->state & kCounted)) continue;
      // Posted with its own copy of the callback, which may then add or remove hotkeys without
      // disturbing this loop.
      if (const auto runner = TaskRunner::Current()) runner->Post([pressed = hotkey.pressed] { pressed(); });
    }
    return true;
  }

  std::map<int, Hotkey> hotkeys_;
  xcb_timestamp_t released_ = 0;
  Timer layout_change_;
};

}  // namespace

bool RegisterHotkey(int id, int key, Modifiers modifiers, std::function<void()> pressed) {
  return x11::GetConnection() && Lazy<Hotkeys>::Get()->Add(id, key, modifiers, std::move(pressed));
}

void UnregisterHotkey(int id) {
  if (x11::GetConnection()) Lazy<Hotkeys>::Get()->Remove(id);
}

bool AreHotkeysLimited() {
  return x11::IsWithinWayland();
}

}  // namespace platform
