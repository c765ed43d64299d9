#include "ui/login_window/picture_side.h"

#include "ui/base/window_util.h"
#include "ui/framework/control.h"
#include "ui/framework/window.h"

namespace ui {

void FitPictureSide(Window* window) {
  Control* const side = window->FindControl("box_picture");
  const Rect place = window->GetPos(true);
  if (place.width() > GetMonitorWorkArea(window->GetHandle()).width()) {
    side->SetVisible(false);
    window->SetPos({place.left, place.top, place.right - side->GetFixedWidth(), place.bottom}, true);
  }
  // A window without a compositor is not round, and around the picture's corners its white ground would show.
  if (!window->IsComposited()) side->SetBkImage("file='" + side->GetBkImage() + "' source='8,0,270,480'");
}

}  // namespace ui
