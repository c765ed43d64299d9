/*
 * Runs the life of a skinned window: it creates the native window, builds the controls from the
 * skin, follows changes of scale and tells the platform which part of the frame a point belongs
 * to. Create calls BuildTree, which lets WindowBuilder apply the skin's window attributes before
 * limits, size and caption buttons are set from them. The object owns itself, and OnFinalMessage
 * ends it, at once or in a posted task while Create is still running.
 */
#include "ui/framework/window_impl_base.h"

#include <algorithm>
#include <memory>

#include "platform/base/task_runner.h"
#include "platform/window/dialogs.h"
#include "platform/window/placement.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

constexpr int kLeastDpi = 96, kMostDpi = 480;

// An override of 0 means none. One outside the range is replaced by 96, not by the nearest limit:
// 600 gives 96.
int GetDpiForNewWindows() {
  const int chosen = GetDpiOverride();
  if (chosen == 0) return GetPrimaryMonitorDpi();
  return chosen >= kLeastDpi && chosen <= kMostDpi ? chosen : kLeastDpi;
}

}  // namespace

// Until Create returns, callers still hold the object, also when something in it closed the window.
WindowId WindowImplBase::Create(const WindowOptions& options) {
  SetDpi(GetDpiForNewWindows());
  creating_ = true;
  if (!Window::Create(options)) {
    // No native window exists that could bring the final message, so it is called here to release
    // the object.
    OnFinalMessage();
  } else if (!BuildTree()) {
    Destroy();
    // Its loop would end the object before Create returns.
    platform::TaskRunner::Current()->Post([] { platform::ShowErrorBox("UI", "Failed to load resource file."); });
  }
  // Still valid here even after a failure, because OnFinalMessage leaves the deletion to a task
  // while the flag is set.
  creating_ = false;
  return GetHandle();
}

bool WindowImplBase::BuildTree() {
  SetResourcePath(GetSkinFolder());
  const auto create_control = [this](const std::string& element) { return CreateControl(element); };
  Control* const root = WindowBuilder().Create(GetResourcePath() + GetSkinFile(), ToWeakCallback(create_control), this);
  if (!root) return false;
  // Must follow the builder, which has by now applied attributes such as "shadowattached",
  // "mininfo" and "roundcorner".
  AttachDialog(AttachShadow(root));
  ApplySizeLimits();
  const Rect place = GetPos(true);
  const Size size = GetInitSize();
  if (size.width > 0 && size.height > 0) {
    // The buttons at its edges stay on a small screen.
    const Rect room = platform::GetMonitorAt(place).work_area;
    const int width = std::min(size.width, room.width()), height = std::min(size.height, room.height());
    SetPos({place.left, place.top, place.left + width, place.top + height}, true);
  }
  InitWindow();
  // Looked up after InitWindow, so buttons that it adds or names are found as well. A skin may
  // leave out any of them.
  for (const char* name : {"closebtn", "minbtn", "maxbtn", "restorebtn"}) {
    if (Button* button = FindControl<Button>(name)) {
      button->AttachClick(ToWeakCallback([this](const EventArgs& args) { return OnButtonClick(args); }));
    }
  }
  return true;
}

void WindowImplBase::ApplySizeLimits() {
  const Rect room = platform::GetMonitorAt(GetPos(true)).work_area;
  const Size least = GetMinInfo(true);
  // The minimum is cut to the work area, or the window could be forced larger than its screen:
  // 1200 in a room of 1024 becomes 1024. ChangeDpi calls this again, as the limits depend on the
  // scale.
  platform::SetSizeLimits(GetHandle(), {std::min(least.width, room.width()), std::min(least.height, room.height())},
                          GetMaxInfo(true));
  platform::SetRoundCorners(GetHandle(), GetRoundCorner());
}

bool WindowImplBase::OnButtonClick(const EventArgs& args) {
  const std::string& name = args.sender->GetName();
  if (name == "closebtn") {
    Close(1);
  } else if (name == "minbtn") {
    platform::ShowWindow(GetHandle(), platform::Show::kMinimized);
  } else if (name == "maxbtn") {
    platform::ShowWindow(GetHandle(), platform::Show::kMaximized);
  } else if (name == "restorebtn") {
    platform::ShowWindow(GetHandle(), platform::Show::kRestore);
  }
  return true;
}

void WindowImplBase::OnFinalMessage() {
  Window::OnFinalMessage();
  // Takes ownership, so outside Create the object is deleted when this function returns and must
  // not be used afterwards.
  std::unique_ptr<WindowImplBase> self(this);
  // Moves ownership into an empty task; the object goes when that task is discarded.
  if (creating_) platform::TaskRunner::Current()->Post([self = std::move(self)] {});
}

// Scale.

void WindowImplBase::ChangeDpi(int dpi, const Rect& rect) {
  SetDpi(dpi);
  ClearFontCache();
  if (Control* root = GetRoot()) {
    root->SetReEstimateSize();
    FitShadow();
    root->ArrangeSelf();
  }
  ApplySizeLimits();
  // A maximized or minimized window keeps its place and only its content is scaled.
  if (platform::GetState(GetHandle()) == platform::WindowState::kNormal) SetPos(rect, true);
}

// The ring of the shadow has the same width at every scale. A scale that the user chose stays.
void WindowImplBase::OnScale(int dpi, const Rect& proposed) {
  const platform::ChosenPlace chosen = platform::GetChosenPlace(GetHandle());
  const bool keeps_scale = GetDpiOverride() != 0;
  if (dpi == chosen.dpi) return ChangeDpi(keeps_scale ? GetDpi() : dpi, proposed);
  if (keeps_scale) return;
  DpiAwareness before, next;
  before.SetDpi(chosen.dpi);
  next.SetDpi(dpi);
  // The shadow is taken off before scaling and put back after it. With a ring of 10, a window 820
  // wide at 96 dpi has 800 of content; at 144 dpi that is 1200, and 1220 with the ring.
  const Rect old = Deflate(chosen.rect, GetShadowCorner());
  const Size size = next.ScaleSize({before.UnscaleInt(old.width()), before.UnscaleInt(old.height())});
  const Rect place = Inflate({old.left, old.top, old.left + size.width, old.top + size.height}, GetShadowCorner());
  ChangeDpi(dpi, platform::MoveInto(platform::GetMonitorAt(chosen.rect).work_area, place));
}

// Frame.

platform::HitArea WindowImplBase::HitTest(Point position) {
  using platform::HitArea;
  const auto [x, y] = position;
  const Rect window = GetPos(true);
  // In window coordinates, without the shadow. A maximized window skips the sizing borders below.
  const Rect content = Deflate({0, 0, window.width(), window.height()}, GetShadowCorner());
  const Rect border = GetSizeBox(), caption = GetCaptionRect();
  if (platform::GetState(GetHandle()) != platform::WindowState::kMaximized) {
    // For content from 10 to 810 and borders of 4, the left one covers 10 to 13 and the right one
    // 807 to 810.
    const bool at_left = x >= content.left && x < content.left + border.left;
    const bool at_right = x > content.right - border.right && x <= content.right;
    if (y < content.top + border.top) {
      if (y < content.top) return HitArea::kClient;
      return at_left ? HitArea::kTopLeft : at_right ? HitArea::kTopRight : HitArea::kTop;
    }
    if (y > content.bottom - border.bottom) {
      if (y > content.bottom) return HitArea::kClient;
      return at_left ? HitArea::kBottomLeft : at_right ? HitArea::kBottomRight : HitArea::kBottom;
    }
    if (x < content.left + border.left) return x >= content.left ? HitArea::kLeft : HitArea::kClient;
    if (x > content.right - border.right) return x <= content.right ? HitArea::kRight : HitArea::kClient;
  }
  // The caption's left, top and right are insets, but its bottom is measured from the top of the
  // content: content at 10 and a bottom of 32 end the band at 42.
  const Rect band = {content.left + caption.left, content.top + caption.top, content.right - caption.right,
                     content.top + caption.bottom};
  const Control* const control = band.Contains(position) ? FindControlAtPoint(position) : nullptr;
  // A control that doesn't drag the window, even inside the band, counts as client area and so
  // gets its clicks.
  return control && control->DragsWindow() ? HitArea::kCaption : HitArea::kClient;
}

}  // namespace ui
