#pragma once

#include <functional>
#include <vector>

#include "platform/window/screen.h"
#include "shared/json.h"

namespace config {

// Places of windows and widths of their columns: the setting "WindowSizeInfo". Left and top are pixels of the screen,
// all widths and heights are for 96 DPI; 0 or empty: not stored.
struct WindowSizeConfigValue final : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  bool MainWindowMaximize = false;
  platform::Rect MainWindowPos;
  int MainWindowMailboxWidth = 0, MainWindowMailListWidth = 0;
  bool MailReadWindowMaximize = false;
  platform::Rect MailReadWindowPos;
  bool MailWriteWindowMaximize = false;
  platform::Rect MailWriteWindowPos;
  platform::Rect CorrespondenceWindowPos;
  int CorrespondenceWindowListWidth = 0;
  int ContactGroupWidth = 0, ContactMetaWidth = 0;
};

}  // namespace config

namespace ui {

class Window;

config::WindowSizeConfigValue GetWindowSizeConfig();
// In memory: it is written with the next save of the settings.
void ChangeWindowSizeConfig(const std::function<void(config::WindowSizeConfigValue* sizes)>& change);

// Where a window opens that was left at `stored`: there, moved and cut so that it lies in the work area of its
// monitor. In the middle of the primary monitor when that one is gone; without a stored place also in `first_size`
// (96 DPI), or in 90 % of the work area where that is too large.
platform::Rect GetRestoredPlace(const platform::Rect& stored, platform::Size first_size, int dpi,
                                const std::vector<platform::Monitor>& monitors);
// Puts it there; in the middle when its least size is more than the place has. The place.
platform::Rect RestorePlace(Window* window, const platform::Rect& stored, platform::Size first_size);
// What is stored of a window that opened from `stored` and lies at `place` now. Who has not changed its size keeps the
// stored one, also when this monitor had no room for it.
platform::Rect GetPlaceToStore(const platform::Rect& place, const platform::Rect& stored, int dpi,
                               const std::vector<platform::Monitor>& monitors);
void StorePlace(const Window& window, platform::Rect* stored);
// For a new window of a kind that may have several: on the monitor where the user is, and not exactly on top of
// another.
void PlaceBesideOthers(Window* window);

}  // namespace ui
