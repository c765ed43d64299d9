/*
 * Shows a short message with an icon over a parent window and fades it in and out. CreateToast
 * makes the window and fills it, as icon and text are set on controls that must exist first.
 * ShowToast then leaves closing to a timer, while ShowModalToast starts none and hands the window
 * to its caller, who ends it with FadeOut.
 */
#include "ui/toast/toast_window.h"

#include <algorithm>

#include "ui/base/window_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"

namespace ui {
namespace {

constexpr int kFadeMs = 200, kShownMs = 1200;
constexpr int kReadingMs = 50;  // for each byte, of which a Chinese character has three
constexpr int kMostTextWidth = 114;
constexpr Size kCorners{16, 16};

ToastWindow* CreateToast(WindowId parent, bool takes_pointer, int icon_type, std::string_view text_id) {
  auto* const toast = new ToastWindow;
  if (!toast->Create({.kind = WindowOptions::kTool,
                      .owner = parent,
                      .topmost = true,
                      .takes_focus = false,
                      .takes_pointer = takes_pointer,
                      .translucent = true,
                      .rect = CalcPopupAnchor(parent)})) {
    return nullptr;
  }
  toast->SetIconType(icon_type);
  toast->SetText(text_id);
  return toast;
}

}  // namespace

ToastWindow::ToastWindow() {
  SetShadowAttached(false);
}

void ToastWindow::InitWindow() {
  if (!IsComposited()) platform::SetRoundCorners(GetHandle(), ScaleSize(kCorners));
}

void ToastWindow::SetIconType(int type) {
  Control* const icon = FindControl("icon");
  // A type that is none of the three leaves the icon as it was.
  if (type == kIconOk) icon->SetBkImage("icon_ok.svg");
  if (type == kIconError) icon->SetBkImage("icon_error.svg");
  if (type != kIconBusy) return;
  // The largest picture that the DPI reaches: 168 takes while_150.gif, 192 while_200.gif.
  icon->SetBkImage(GetDpi() >= 192 ? "while_200.gif" : GetDpi() >= 144 ? "while_150.gif" : "while.gif");
}

void ToastWindow::SetText(std::string_view text_id) {
  auto* const info = FindControl<RichEdit>("info");
  info->SetVisible(!text_id.empty());
  info->SetText(GetStringById(text_id));
  // One more: the width is kept for 96 DPI, and must not be rounded down.
  info->SetFixedWidth(std::min(UnscaleInt(info->GetNaturalSize(0).width) + 1, kMostTextWidth));
}

void ToastWindow::FitAndFadeIn() {
  // The size is asked for after icon and text are set, and centring needs the final size.
  const Size size = GetInitSize();
  SetPos({0, 0, size.width, size.height}, true);
  CenterWindow();
  ShowWindowWithFade(kFadeMs);
}

void ToastWindow::Show() {
  FitAndFadeIn();
  const int bytes = static_cast<int>(FindControl<RichEdit>("info")->GetText().size());
  // Up to 24 bytes the 1200 ms hold; ten Chinese characters are 30 bytes and stay for 1500 ms.
  close_timer_.Start(std::max(kShownMs, bytes * kReadingMs), [this] { FadeOut(); });
}

void ToastWindow::OnInitLayout() {
  // From here on FadeOut fades; before, it closes at once.
  painted_ = true;
  WindowEx::OnInitLayout();
}

// The fade-in begins with the first paint, and would take the place of an earlier fade-out.
void ToastWindow::FadeOut() {
  painted_ ? CloseWithFade(kFadeMs) : Close(1);
}

void ShowToast(WindowId parent, int icon_type, std::string_view text_id) {
  if (ToastWindow* toast = CreateToast(parent, false, icon_type, text_id)) toast->Show();
}

ToastWindow* ShowModalToast(WindowId parent, int icon_type, std::string_view text_id) {
  ToastWindow* const toast = CreateToast(parent, true, icon_type, text_id);
  if (!toast) return nullptr;
  toast->FitAndFadeIn();
  toast->ShowAsModal();
  return toast;
}

}  // namespace ui
