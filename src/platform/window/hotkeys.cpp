#include "platform/window/hotkeys.h"

#include <xcb/xcb.h>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/window/keys.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

constexpr uint16_t kCounted = XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_SHIFT | XCB_MOD_MASK_1 | XCB_MOD_MASK_4;
// Caps Lock and Num Lock count as modifiers, so each combination is grabbed with and without them.
constexpr uint16_t kLocks[] = {0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2};

xcb_keycode_t FindKeyCode(xcb_connection_t* connection, int key) {
  const xcb_setup_t* setup = xcb_get_setup(connection);
  const uint32_t symbol = GetKeySymbol(key);
  const int count = setup->max_keycode - setup->min_keycode + 1;
  const auto cookie = xcb_get_keyboard_mapping(connection, setup->min_keycode, count);
  const auto mapping = x11::Own(xcb_get_keyboard_mapping_reply(connection, cookie, nullptr));
  if (mapping && symbol) {
    const xcb_keysym_t* symbols = xcb_get_keyboard_mapping_keysyms(mapping.get());
    for (int i = 0; i < count * mapping->keysyms_per_keycode; ++i) {
      if (symbols[i] == symbol) return setup->min_keycode + i / mapping->keysyms_per_keycode;
    }
  }
  return GetScanCode(key);  // the layout has no Latin letters
}

class Hotkeys final : public QAbstractNativeEventFilter {
 public:
  Hotkeys() { qApp->installNativeEventFilter(this); }
  ~Hotkeys() override {
    while (!hotkeys_.empty()) Remove(hotkeys_.begin()->first);
  }

  bool Add(int id, int key, Modifiers modifiers, std::function<void()> pressed) {
    Remove(id);
    xcb_connection_t* connection = x11::GetConnection();
    const xcb_keycode_t code = connection ? FindKeyCode(connection, key) : 0;
    if (!code) return false;
    const uint16_t mask = (modifiers.ctrl ? XCB_MOD_MASK_CONTROL : 0) | (modifiers.shift ? XCB_MOD_MASK_SHIFT : 0) |
                          (modifiers.alt ? XCB_MOD_MASK_1 : 0);
    hotkeys_[id] = {code, mask, std::move(pressed)};
    for (const uint16_t locks : kLocks) {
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
    const Hotkey hotkey = std::move(found->second);
    hotkeys_.erase(found);
    for (const auto& [other_id, other] : hotkeys_) {
      if (other.code == hotkey.code && other.mask == hotkey.mask) return;
    }
    xcb_connection_t* connection = x11::GetConnection();
    for (const uint16_t locks : kLocks) xcb_ungrab_key(connection, hotkey.code, x11::GetRoot(), hotkey.mask | locks);
    xcb_flush(connection);
  }

 private:
  struct Hotkey {
    xcb_keycode_t code = 0;
    uint16_t mask = 0;
    std::function<void()> pressed;
  };

  bool nativeEventFilter(const QByteArray& type, void* message, qintptr*) override {
    if (type != "xcb_generic_event_t") return false;
    const auto* event = static_cast<const xcb_key_press_event_t*>(message);
    const int kind = event->response_type & 0x7F;
    if ((kind != XCB_KEY_PRESS && kind != XCB_KEY_RELEASE) || event->event != x11::GetRoot()) return false;
    if (kind == XCB_KEY_RELEASE) {
      released_ = event->time;
      return true;
    }
    if (event->time == released_) return true;  // a held key repeats
    for (const auto& [id, hotkey] : hotkeys_) {
      if (hotkey.code != event->detail || hotkey.mask != (event->state & kCounted)) continue;
      if (const auto runner = TaskRunner::Current()) runner->Post([pressed = hotkey.pressed] { pressed(); });
    }
    return true;
  }

  std::map<int, Hotkey> hotkeys_;
  xcb_timestamp_t released_ = 0;
};

}  // namespace

bool RegisterHotkey(int id, int key, Modifiers modifiers, std::function<void()> pressed) {
  return x11::GetConnection() && Lazy<Hotkeys>::Get()->Add(id, key, modifiers, std::move(pressed));
}

void UnregisterHotkey(int id) {
  if (x11::GetConnection()) Lazy<Hotkeys>::Get()->Remove(id);
}

}  // namespace platform
