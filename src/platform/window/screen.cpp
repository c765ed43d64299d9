/*
 * Answers questions about monitors, the pointer, buttons, idle time and the state of the desktop.
 * Monitors and touch screens come from Qt, the rest from the X server. Where that gives no answer,
 * each function falls back on its own: on the last input that our windows saw, on Qt's button
 * state, or on a fixed value. Nothing is kept here between calls, so an answer counts only for the
 * moment of asking.
 */
#include "platform/window/screen.h"

#include <xcb/screensaver.h>
#include <xcb/xcb.h>

#include "platform/base/time.h"
#include "platform/window/native_window.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

// Right and bottom lie just outside the rectangle, while QRect::right() is the last column inside.
// So x 1920 and width 1280 give 3200, not 3199.
Rect FromQRect(const QRect& rect) {
  return {rect.x(), rect.y(), rect.x() + rect.width(), rect.y() + rect.height()};
}

int64_t GetArea(const Rect& rect) {
  return int64_t(rect.width()) * rect.height();
}

// The square of the gap, 0 when the two touch or overlap. If a ends at (1920, 1080) and b begins
// at (2000, 1100), x is 80 and y is 20, which gives 6800. For comparing, no root is needed.
int64_t GetDistance(const Rect& a, const Rect& b) {
  const int64_t x = std::max({0, a.left - b.right, b.left - a.right});
  const int64_t y = std::max({0, a.top - b.bottom, b.top - a.bottom});
  return x * x + y * y;
}

}  // namespace

std::vector<Monitor> GetMonitors() {
  std::vector<Monitor> result;
  for (const QScreen* screen : QGuiApplication::screens()) {
    const Monitor monitor = {FromQRect(screen->geometry()), FromQRect(screen->availableGeometry()),
                             NativeWindow::GetDpi()};
    // The primary one goes to the front whenever it comes up; the others keep Qt's order.
    result.insert(screen == QGuiApplication::primaryScreen() ? result.begin() : result.end(), monitor);
  }
  return result;
}

Monitor GetMonitorAt(const Rect& rect) {
  const std::vector<Monitor> monitors = GetMonitors();
  if (monitors.empty()) return {};
  return *std::ranges::min_element(monitors, {}, [&](const Monitor& monitor) {
    // Distance decides first. Among monitors at distance 0, the negated area gives the largest
    // overlap the smallest key.
    return std::pair(GetDistance(monitor.rect, rect), -GetArea(Intersect(monitor.rect, rect)));
  });
}

Point GetCursorPosition() {
  if (const auto pointer = x11::GetPointer()) return pointer->position;
  return NativeWindow::last_input().pointer;
}

bool IsHeld(Button button) {
  struct Mask {
    Qt::MouseButton qt;
    uint32_t x11;
  };
  // Indexed by the value of Button, so the rows have to keep its order. X11 counts the middle
  // button as 2 and the right one as 3.
  constexpr Mask kMasks[] = {{Qt::NoButton, 0},
                             {Qt::LeftButton, XCB_BUTTON_MASK_1},
                             {Qt::RightButton, XCB_BUTTON_MASK_3},
                             {Qt::MiddleButton, XCB_BUTTON_MASK_2}};
  const Mask mask = kMasks[int(button)];
  if (const auto pointer = x11::GetPointer()) return pointer->mask & mask.x11;
  return QGuiApplication::mouseButtons() & mask.qt;
}

bool IsCapsLockOn() {
  const auto pointer = x11::GetPointer();
  return pointer && pointer->mask & XCB_MOD_MASK_LOCK;
}

int64_t GetIdleMs() {
  if (xcb_connection_t* connection = x11::GetConnection()) {
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(connection, &xcb_screensaver_id);
    if (extension && extension->present) {
      const auto cookie = xcb_screensaver_query_info(connection, x11::GetRoot());
      const auto reply = x11::Own(xcb_screensaver_query_info_reply(connection, cookie, nullptr));
      if (reply) return reply->ms_since_user_input;
    }
  }
  // Here only input to our own windows counts, so the time also grows while the user works in
  // another program.
  return TicksMs() - NativeWindow::last_input().ticks;
}

bool HasTouchScreen() {
  return std::ranges::any_of(QInputDevice::devices(), [](const QInputDevice* device) {
    return device->type() == QInputDevice::DeviceType::TouchScreen;
  });
}

bool HasCompositor() {
  xcb_connection_t* connection = x11::GetConnection();
  if (!connection) return true;
  // By convention a compositor owns this selection while it runs; S0 stands for screen 0.
  const auto cookie = xcb_get_selection_owner(connection, x11::GetAtom("_NET_WM_CM_S0"));
  const auto reply = x11::Own(xcb_get_selection_owner_reply(connection, cookie, nullptr));
  return reply && reply->owner != XCB_NONE;
}

bool IsFullScreenAppActive() {
  if (!x11::GetConnection()) return false;
  const std::vector<uint32_t> active = x11::GetNumbers(x11::GetRoot(), "_NET_ACTIVE_WINDOW");
  if (active.empty() || active[0] == XCB_NONE || x11::IsOurs(active[0])) return false;
  const std::vector<uint32_t> states = x11::GetNumbers(active[0], "_NET_WM_STATE");
  return std::ranges::count(states, x11::GetAtom("_NET_WM_STATE_FULLSCREEN")) > 0;
}

}  // namespace platform
