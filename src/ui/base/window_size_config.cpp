/*
 * Keeps the places and sizes of windows in one settings record and turns them into positions on
 * the monitors that are present now. ForEachMember drives both directions of the JSON conversion,
 * while GetWindowSizeConfig and ChangeWindowSizeConfig read and rewrite the whole record.
 * RestorePlace applies what GetRestoredPlace calculates from a stored rectangle. StorePlace goes
 * the other way through GetPlaceToStore, which repeats that calculation to tell a resized window
 * from one that was only fitted to its monitor. Sizes are scaled with the DPI of the window, left
 * and top are not.
 */
#include "ui/base/window_size_config.h"

#include <algorithm>
#include <cstdio>

#include "model/settings/config_service_manager.h"
#include "platform/window/placement.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/dpi_awareness.h"
#include "ui/framework/window.h"

namespace config {
namespace {

using platform::Rect;

// The one list of keys, for reading and for writing: Sizes is const in ToJson and not in FromJson.
// A member that is missing here is not stored, and a changed key no longer finds the value that
// was saved under the old one.
template <class Sizes, class Visitor>
void ForEachMember(Sizes& sizes, Visitor visit) {
  visit("MainWindowMaximize", sizes.MainWindowMaximize);
  visit("MainWindowPos", sizes.MainWindowPos);
  visit("MainWindowMailboxWidth", sizes.MainWindowMailboxWidth);
  visit("MainWindowMailListWidth", sizes.MainWindowMailListWidth);
  visit("MailReadWindowMaximize", sizes.MailReadWindowMaximize);
  visit("MailReadWindowPos", sizes.MailReadWindowPos);
  visit("MailWriteWindowMaximize", sizes.MailWriteWindowMaximize);
  visit("MailWriteWindowPos", sizes.MailWriteWindowPos);
  visit("CorrespondenceWindowPos", sizes.CorrespondenceWindowPos);
  visit("CorrespondenceWindowListWidth", sizes.CorrespondenceWindowListWidth);
  visit("ContactGroupWidth", sizes.ContactGroupWidth);
  visit("ContactMetaWidth", sizes.ContactMetaWidth);
}

std::string RectToText(const Rect& rect) {
  // Four numbers of at most 11 characters, three commas and the final zero make 48, so the text
  // always fits.
  char text[64];
  snprintf(text, sizeof text, "%d,%d,%d,%d", rect.left, rect.top, rect.right, rect.bottom);
  return text;
}

// Six digits are more than any screen has, and sums of them cannot overflow.
void ReadRect(const std::string& text, Rect* rect) {
  // Read into a copy first, so that a text with fewer than four numbers leaves the rectangle as it
  // was instead of half changed.
  Rect read;
  if (sscanf(text.c_str(), "%6d,%6d,%6d,%6d", &read.left, &read.top, &read.right, &read.bottom) == 4) *rect = read;
}

}  // namespace

shared::Json WindowSizeConfigValue::ToJson() const {
  shared::Json json;
  ForEachMember(*this, [&]<class T>(const char* key, const T& member) {
    if constexpr (std::is_same_v<T, Rect>) {
      json.Set(key, RectToText(member));
    } else {
      json.Set(key, member);
    }
  });
  return json;
}

// The result tells only whether the value was an object. A rectangle that cannot be read keeps its
// value and does not make the reading fail.
bool WindowSizeConfigValue::FromJson(const shared::Json& value) {
  ForEachMember(*this, [&]<class T>(const char* key, T& member) {
    if constexpr (std::is_same_v<T, Rect>) {
      ReadRect(value.Get(key, std::string()), &member);
    } else {
      value.Get(key, &member);
    }
  });
  return value.IsObject();
}

}  // namespace config

namespace ui {
namespace {

constexpr char kKey[] = "WindowSizeInfo";

DpiAwareness ScaleOf(int dpi) {
  DpiAwareness scale;
  scale.SetDpi(dpi);
  return scale;
}

// The one that holds most of the rectangle; null: none holds anything.
const platform::Monitor* FindMonitor(const Rect& rect, const std::vector<platform::Monitor>& monitors) {
  // Widened to 64 bits before the multiplication, as the product of two int lengths may not fit
  // into an int.
  const auto shared_area = [&](const platform::Monitor& monitor) {
    const Rect shared = platform::Intersect(rect, monitor.rect);
    return int64_t{shared.width()} * shared.height();
  };
  const auto best = std::ranges::max_element(monitors, {}, shared_area);
  return best != monitors.end() && shared_area(*best) > 0 ? &*best : nullptr;
}

Rect CenterIn(const Rect& area, Size size) {
  // A length that equals the room is cut too: for a room of 1000, 999 stays, while 1000 and 1200
  // become 900 and leave a margin of 50 on both sides.
  const auto fit = [](int length, int room) { return length < room ? length : room * 9 / 10; };
  const int width = fit(size.width, area.width()), height = fit(size.height, area.height());
  return platform::Offset({0, 0, width, height}, area.left + (area.width() - width) / 2,
                          area.top + (area.height() - height) / 2);
}

}  // namespace

config::WindowSizeConfigValue GetWindowSizeConfig() {
  const config::ConfigService* settings = config::GetAppConfigService();
  return settings ? settings->GetRecord<config::WindowSizeConfigValue>(kKey) : config::WindowSizeConfigValue();
}

// Works on a copy of the whole record and writes it back, so members that the callback leaves
// alone keep their values. Without a settings service the callback still runs, on defaults, and
// the result is dropped.
void ChangeWindowSizeConfig(const std::function<void(config::WindowSizeConfigValue*)>& change) {
  config::WindowSizeConfigValue sizes = GetWindowSizeConfig();
  change(&sizes);
  if (config::ConfigService* settings = config::GetAppConfigService()) settings->SetRecord(kKey, sizes);
}

Rect GetRestoredPlace(const Rect& stored, Size first_size, int dpi, const std::vector<platform::Monitor>& monitors) {
  // Only the size is scaled: 800 x 600 stored at 100,50 gives 1200 x 900 at 100,50 for 144 DPI.
  const Size size = ScaleOf(dpi).ScaleSize(stored.empty() ? first_size : Size{stored.width(), stored.height()});
  const Rect place = platform::Offset({0, 0, size.width, size.height}, stored.left, stored.top);
  // Without this return, front() below would be called on an empty list.
  if (monitors.empty()) return place;
  const platform::Monitor* monitor = stored.empty() ? nullptr : FindMonitor(place, monitors);
  return monitor ? platform::MoveInto(monitor->work_area, place) : CenterIn(monitors.front().work_area, size);
}

Rect RestorePlace(Window* window, const Rect& stored, Size first_size) {
  const Rect place = GetRestoredPlace(stored, first_size, window->GetDpi(), platform::GetMonitors());
  window->SetPos(place);
  if (window->GetPos() != place) window->CenterWindowOnMonitor(nullptr);
  return place;
}

Rect GetPlaceToStore(const Rect& place, const Rect& stored, int dpi, const std::vector<platform::Monitor>& monitors) {
  const DpiAwareness scale = ScaleOf(dpi);
  Size size = {scale.UnscaleInt(place.width()), scale.UnscaleInt(place.height())};
  const Rect opened = GetRestoredPlace(stored, {}, dpi, monitors);
  // A window stored as 1500 x 900 opens as 1280 x 900 on a work area of 1280 x 1000 at 96 DPI. If
  // it still has that size, 1500 x 900 is kept, and a larger monitor gets the full width again.
  // This also keeps rounding from changing the size a little with each opening.
  if (!stored.empty() && place.width() == opened.width() && place.height() == opened.height()) {
    size = {stored.width(), stored.height()};
  }
  return platform::Offset({0, 0, size.width, size.height}, place.left, place.top);
}

void StorePlace(const Window& window, Rect* stored) {
  *stored =
      GetPlaceToStore(platform::GetNormalRect(window.GetHandle()), *stored, window.GetDpi(), platform::GetMonitors());
}

void PlaceBesideOthers(Window* window) {
  constexpr int kStep = 32, kMostSteps = 20;
  const platform::WindowId active = platform::GetActiveWindow();
  const Point cursor = platform::GetCursorPosition();
  const Rect user = active ? platform::GetRect(active) : Rect{cursor.x, cursor.y, cursor.x + 1, cursor.y + 1};
  const Rect here = platform::GetMonitorAt(user).work_area;
  const Rect there = platform::GetMonitorAt(window->GetPos()).work_area;
  // Keeps the distance to the corner of the work area: a window at left 300 on a monitor that
  // starts at 0 goes to 2220 on one that starts at 1920.
  Rect place = platform::Offset(window->GetPos(), here.left - there.left, here.top - there.top);
  if (here != there) place = platform::MoveInto(here, place);
  const auto is_taken = [&](const WindowEx* other) {
    const Rect rect = other->GetPos();
    return other != window && platform::IsVisible(other->GetHandle()) && rect.left == place.left &&
           rect.top == place.top;
  };
  const int step = window->ScaleInt(kStep);
  // The lambda holds place by reference, so each round tests the moved rectangle. After 20 steps
  // the window stays where it is, even if that corner is taken.
  for (int i = 0; i < kMostSteps && std::ranges::any_of(WindowsManager::GetInstance()->GetWindows(), is_taken); ++i) {
    place = platform::Offset(place, step, step);
    // Past the right or lower edge it starts again at the opposite edge, each direction on its
    // own.
    if (place.right > here.right) place = platform::Offset(place, here.left - place.left, 0);
    if (place.bottom > here.bottom) place = platform::Offset(place, 0, here.top - place.top);
  }
  if (place != window->GetPos()) window->SetPos(place);
}

}  // namespace ui
