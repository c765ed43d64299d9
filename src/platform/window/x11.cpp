#include "platform/window/x11.h"

#include <xcb/xcb.h>

namespace platform::x11 {

xcb_connection_t* GetConnection() {
  // Without a display Qt still has the interface, but nothing behind it.
  const auto* application = qApp ? qApp->nativeInterface<QNativeInterface::QX11Application>() : nullptr;
  return application && QGuiApplication::platformName() == QLatin1String("xcb") ? application->connection() : nullptr;
}

uint32_t GetRoot() {
  return xcb_setup_roots_iterator(xcb_get_setup(GetConnection())).data->root;
}

bool IsWithinWayland() {
  constexpr std::string_view kName = "XWAYLAND";  // of an extension, and in older versions of the screens
  xcb_connection_t* connection = GetConnection();
  if (!connection) return false;
  const auto extension =
      Own(xcb_query_extension_reply(connection, xcb_query_extension(connection, kName.size(), kName.data()), nullptr));
  const QScreen* const screen = QGuiApplication::primaryScreen();
  return (extension && extension->present) || (screen && screen->name().startsWith(QLatin1String(kName.data())));
}

uint32_t GetAtom(const char* name) {
  xcb_connection_t* connection = GetConnection();
  const auto reply =
      Own(xcb_intern_atom_reply(connection, xcb_intern_atom(connection, false, strlen(name), name), nullptr));
  return reply ? reply->atom : 0;
}

std::vector<uint32_t> GetNumbers(uint32_t window, const char* property) {
  constexpr uint32_t kMost = 4096;
  xcb_connection_t* connection = GetConnection();
  const auto cookie = xcb_get_property(connection, false, window, GetAtom(property), XCB_ATOM_ANY, 0, kMost);
  const auto reply = Own(xcb_get_property_reply(connection, cookie, nullptr));
  if (!reply || reply->format != 32) return {};
  const auto* numbers = static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
  return {numbers, numbers + reply->value_len};
}

bool IsOurs(uint32_t window) {
  return std::ranges::any_of(QGuiApplication::topLevelWindows(),
                             [&](const QWindow* own) { return own->handle() && own->winId() == window; });
}

// Qt says when the last input came, and the display refuses what seems older than the last change of the focus.
void Focus(uint32_t window) {
  xcb_connection_t* connection = GetConnection();
  if (!connection) return;
  xcb_set_input_focus(connection, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
  xcb_flush(connection);
}

void TellPlace(uint32_t window, Point known) {
  xcb_connection_t* connection = GetConnection();
  if (!connection) return;
  const auto place_cookie = xcb_translate_coordinates(connection, window, GetRoot(), 0, 0);
  const auto size_cookie = xcb_get_geometry(connection, window);
  const auto place = Own(xcb_translate_coordinates_reply(connection, place_cookie, nullptr));
  const auto size = Own(xcb_get_geometry_reply(connection, size_cookie, nullptr));
  if (!place || !size || Point{place->dst_x, place->dst_y} == known) return;
  union {
    xcb_configure_notify_event_t event = {};
    char bytes[32];  // the length of every event
  } sent;
  sent.event.response_type = XCB_CONFIGURE_NOTIFY;
  sent.event.event = sent.event.window = window;
  sent.event.x = place->dst_x;
  sent.event.y = place->dst_y;
  sent.event.width = size->width;
  sent.event.height = size->height;
  xcb_send_event(connection, false, window, XCB_EVENT_MASK_STRUCTURE_NOTIFY, sent.bytes);
  xcb_flush(connection);
}

std::optional<Pointer> GetPointer() {
  xcb_connection_t* connection = GetConnection();
  if (!connection) return std::nullopt;
  const auto reply = Own(xcb_query_pointer_reply(connection, xcb_query_pointer(connection, GetRoot()), nullptr));
  if (!reply) return std::nullopt;
  return Pointer{{reply->root_x, reply->root_y}, reply->mask};
}

bool IsKeyDown(uint32_t code) {
  xcb_connection_t* connection = GetConnection();
  if (!connection || code == 0 || code > UINT8_MAX) return false;
  const auto reply = Own(xcb_query_keymap_reply(connection, xcb_query_keymap(connection), nullptr));
  return reply && (reply->keys[code / 8] >> (code % 8) & 1) != 0;
}

}  // namespace platform::x11
