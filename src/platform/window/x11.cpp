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

std::optional<Pointer> GetPointer() {
  xcb_connection_t* connection = GetConnection();
  if (!connection) return std::nullopt;
  const auto reply = Own(xcb_query_pointer_reply(connection, xcb_query_pointer(connection, GetRoot()), nullptr));
  if (!reply) return std::nullopt;
  return Pointer{{reply->root_x, reply->root_y}, reply->mask};
}

}  // namespace platform::x11
