/*
 * Takes a picture of the whole desktop and finds the window that lies under a point of it.
 * CaptureScreen grabs each monitor through Qt and joins the parts or, within Wayland, has the
 * desktop make the picture while a nested loop runs. GetForeignWindowAt reads the stacking order
 * and properties of the windows from the X server. As the nested loop lets tasks and events
 * through, a caller of CaptureScreen has to expect its own state to have changed on return.
 */
#include "platform/window/screen_capture.h"

#include <xcb/xcb.h>

#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/base/weak.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/system/screenshot.h"
#include "platform/window/native_window.h"
#include "platform/window/qt_canvas.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

// From the bottom. Without a window manager the windows lie on the root themselves.
std::vector<uint32_t> GetStack(xcb_connection_t* connection) {
  std::vector<uint32_t> stack = x11::GetNumbers(x11::GetRoot(), "_NET_CLIENT_LIST_STACKING");
  if (!stack.empty()) return stack;
  const auto tree = x11::Own(xcb_query_tree_reply(connection, xcb_query_tree(connection, x11::GetRoot()), nullptr));
  if (!tree) return {};
  const xcb_window_t* children = xcb_query_tree_children(tree.get());
  // The children lie in the reply's memory, so they are copied before it is freed.
  return {children, children + xcb_query_tree_children_length(tree.get())};
}

// {}: not visible.
Rect GetVisibleRect(xcb_connection_t* connection, uint32_t window) {
  // All three requests go out before the first reply is awaited, which costs one round trip
  // instead of three. Another program's window may vanish at any time; then a reply is missing and
  // it counts as not visible.
  const auto attributes_cookie = xcb_get_window_attributes(connection, window);
  const auto geometry_cookie = xcb_get_geometry(connection, window);
  // xcb_get_geometry counts from the parent, which may be a frame of the window manager.
  // Translating the window's own (0, 0) gives its place on the root.
  const auto place_cookie = xcb_translate_coordinates(connection, window, x11::GetRoot(), 0, 0);
  const auto attributes = x11::Own(xcb_get_window_attributes_reply(connection, attributes_cookie, nullptr));
  const auto geometry = x11::Own(xcb_get_geometry_reply(connection, geometry_cookie, nullptr));
  const auto place = x11::Own(xcb_translate_coordinates_reply(connection, place_cookie, nullptr));
  if (!attributes || !geometry || !place || attributes->map_state != XCB_MAP_STATE_VIEWABLE ||
      attributes->_class == XCB_WINDOW_CLASS_INPUT_ONLY) {
    return {};
  }
  Rect rect = {place->dst_x, place->dst_y, place->dst_x + geometry->width, place->dst_y + geometry->height};
  // Programs that draw their own frames say how wide the shadow around them is.
  const std::vector<uint32_t> shadow = x11::GetNumbers(window, "_GTK_FRAME_EXTENTS");
  // In the order left, right, top, bottom. A window of 852 x 652 at (100, 100) with 26, 26, 23, 29
  // becomes {126, 123, 926, 723}, which is 800 x 600.
  if (shadow.size() == 4) {
    rect.left += shadow[0];
    rect.right -= shadow[1];
    rect.top += shadow[2];
    rect.bottom -= shadow[3];
  }
  return rect;
}

// With the title and the borders that the window manager has put around it.
Rect AddFrame(uint32_t window, const Rect& rect) {
  const std::vector<uint32_t> frame = x11::GetNumbers(window, "_NET_FRAME_EXTENTS");
  if (frame.size() != 4) return rect;
  // The same order as above. The sums are unsigned and wrap, and the casts bring them back: left 0
  // with a border of 4 gives -4.
  return {int(rect.left - frame[0]), int(rect.top - frame[2]), int(rect.right + frame[1]), int(rect.bottom + frame[3])};
}

// Tasks and windows go on meanwhile.
ImagePtr AskDesktop(Size size) {
  constexpr int64_t kMostBytes = 256 << 20;
  ImagePtr picture;
  RunLoop loop;
  WeakBinder waiting;  // when the client ends, the loop returns before the answer
  // Runs on a worker thread, since asking, reading and decoding may take long. It captures
  // nothing, as it may outlive this call.
  const auto make = [] {
    const std::string file = AskForScreenshot();
    const auto data = file.empty() ? std::nullopt : ReadFile(file, kMostBytes);
    if (data) DeletePath(file, false);
    const Animation decoded = data ? DecodeImage(*data) : Animation();
    return decoded.frames.empty() ? nullptr : decoded.frames.front();
  };
  // Writes into locals of this function. The binder is declared after them and so is destroyed
  // first, which keeps a late answer from reaching them.
  const auto take = waiting.Bind([&](const ImagePtr& made) {
    picture = made;
    loop.Quit();
  });
  // Without a task nobody would call Quit, so the loop must not start.
  if (!WorkerPool::PostForResult(make, take)) return nullptr;
  loop.Run();
  // The desktop may answer in another scale, say 3840 x 2160 for 1920 x 1080. CaptureScreen
  // reports its rect in the size asked for, so the picture is made to fit it.
  if (!picture || (picture->width() == size.width && picture->height() == size.height)) return picture;
  return ScaleImage(picture, {0, 0, picture->width(), picture->height()}, size);
}

}  // namespace

ImagePtr CaptureScreen(Rect* rect) {
  const QList<QScreen*> screens = QGuiApplication::screens();
  if (screens.isEmpty()) return nullptr;
  QRect all;
  for (const QScreen* screen : screens) all |= screen->geometry();
  if (rect) *rect = {all.x(), all.y(), all.x() + all.width(), all.y() + all.height()};
  // Seen through Wayland all other windows are black.
  if (x11::IsWithinWayland()) return AskDesktop({all.width(), all.height()});
  QImage result(all.size(), QImage::Format_RGB32);
  // Monitors of different sizes leave gaps in the rectangle around them all; these stay black.
  result.fill(Qt::black);
  QPainter painter(&result);
  for (QScreen* screen : screens) {
    const QPixmap part = screen->grabWindow();
    if (part.isNull()) {
      LOG(WARNING) << "The screen could not be read";
      return nullptr;
    }
    // Counted from the corner of the whole, which may be negative: with another monitor at x
    // -1280, the one at 0 is drawn at 1280.
    painter.drawPixmap(screen->geometry().topLeft() - all.topLeft(), part);
  }
  // FromQImage shares the pixels, so painting has to be over first.
  painter.end();
  return FromQImage(result);
}

Rect GetForeignWindowAt(Point screen) {
  xcb_connection_t* connection = x11::GetConnection();
  if (!connection) return {};
  const std::vector<uint32_t> stack = GetStack(connection);
  // From the top down, so the first hit is the one that covers the others at this point.
  for (auto window = stack.rbegin(); window != stack.rend(); ++window) {
    if (NativeWindow::IsTool(*window)) continue;
    const Rect rect = GetVisibleRect(connection, *window);
    if (rect.empty()) continue;
    const Rect framed = AddFrame(*window, rect);
    if (!framed.Contains(screen)) continue;
    const std::vector<uint32_t> states = x11::GetNumbers(*window, "_NET_WM_STATE");
    const auto is = [&](const char* state) { return std::ranges::count(states, x11::GetAtom(state)) > 0; };
    if (is("_NET_WM_STATE_HIDDEN")) continue;  // some desktops leave a minimised window mapped
    // Only both directions together count as maximised, and then the frame is left off. A window
    // stretched in height alone keeps it.
    return is("_NET_WM_STATE_MAXIMIZED_VERT") && is("_NET_WM_STATE_MAXIMIZED_HORZ") ? rect : framed;
  }
  return {};
}

}  // namespace platform
