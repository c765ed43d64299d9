#include "ui/login_window/picture_side.h"

#include "ui/base/window_util.h"
#include "ui/framework/control.h"
#include "ui/framework/window.h"

namespace ui {

void FitPictureSide(Window* window) {
  constexpr Size kCorners{18, 18};  // of the edge around it
  Control* const side = window->FindControl("box_picture");
  const Rect place = window->GetPos(true);
  if (place.width() > GetMonitorWorkArea(window->GetHandle()).width()) {
    side->SetVisible(false);
    window->SetPos({place.left, place.top, place.right - side->GetFixedWidth(), place.bottom}, true);
  }
  // Else the white ground shows around the corners of the picture.
  if (!window->IsComposited()) platform::SetRoundCorners(window->GetHandle(), window->ScaleSize(kCorners));
}

}  // namespace ui
