/*
 * Flies a picture of a plane from one point of the screen to another in a window of its own, then
 * fades it out and closes. Fly starts two animations side by side, one for the place and one for
 * the size. OnFlying takes the steps of the path, and the last one starts the fade, whose end
 * closes the window. Both callbacks are posted as tasks, one at landing and one from the window's
 * final message.
 */
#include "ui/sending/sending_window.h"

#include <cmath>
#include <numbers>

#include "shared/thread_manager.h"
#include "ui/base/window_util.h"
#include "ui/framework/resource_package.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr int kPlaneSize = 128, kLandedSize = 32;
constexpr int kFlightMs = 400, kFadeMs = 150;
constexpr double kStartAngle = -88, kEndAngle = 46, kLandedHeading = 45;

void Post(const std::function<void()>& callback) {
  if (callback) shared::PostTask(shared::QX_MAIN, callback);
}

}  // namespace

std::optional<double> GetHeading(Point from, Point to) {
  if (from == to) return std::nullopt;
  // The screen's y grows downwards, so its difference is taken the other way round: from (0, 0) to
  // (10, 0) gives 90 degrees, to (0, 10) gives 180.
  return std::atan2(to.x - from.x, from.y - to.y) * 180 / std::numbers::pi;
}

void SendingWindow::Fly(Point start, Point end) {
  const platform::Animation file =
      platform::DecodeImage(ReadResource(ResolveResourcePath("main_window/plane.png")).value_or(""));
  if (!file.frames.empty()) plane_ = file.frames[0];
  // Places the window before it is shown. There is no previous point yet, so this gives no heading
  // and OnPaint leaves the plane out.
  OnFlying(start, false);
  // Without a compositor its square would be black: the flight then takes its time unseen.
  if (IsComposited()) ShowWindow(true, platform::Show::kNoActivate);
  flight_.Start(start, end, kStartAngle, kEndAngle, [this](Point point, bool finished) { OnFlying(point, finished); });
  // The window keeps its size and only the drawing shrinks, to 32 / 128 = 0.25 where ScaleInt
  // changes nothing.
  shrinking_.Start(1, static_cast<float>(ScaleInt(kLandedSize)) / kPlaneSize, kFlightMs,
                   [this](float scale) { scale_ = scale; });
}

void SendingWindow::OnFlying(Point point, bool finished) {
  SetPos({point.x, point.y, point.x + kPlaneSize, point.y + kPlaneSize}, true);
  // A step that stays on the same point gives no heading; the last one is then kept.
  if (const auto heading = GetHeading(previous_.value_or(point), point)) heading_ = heading;
  previous_ = point;
  Repaint();
  if (!finished) return;
  heading_ = kLandedHeading;
  const auto fade = [this](float alpha) {
    alpha_ = static_cast<int>(alpha);
    Repaint();
  };
  fading_.Start(255, 1, kFadeMs, fade, [this] { Close(1); });
  Post(arrived_);
}

void SendingWindow::Repaint() {
  Invalidate({0, 0, kPlaneSize, kPlaneSize});
}

void SendingWindow::OnPaint(platform::Canvas* canvas, const Rect& dirty) {
  WindowEx::OnPaint(canvas, dirty);
  if (!plane_ || !heading_) return;
  constexpr int kHalf = kPlaneSize / 2;
  // The origin moves to the window's middle, so the plane turns and shrinks about its own centre.
  canvas->PushTransform(kHalf, kHalf, *heading_, scale_);
  canvas->DrawImage(plane_, {0, 0, plane_->width(), plane_->height()}, {-kHalf, -kHalf, kHalf, kHalf}, alpha_);
  canvas->PopTransform();
}

void SendingWindow::OnFinalMessage() {
  Post(closed_);
  WindowEx::OnFinalMessage();
}

void ShowSendingAnimation(Point start, Point end, std::function<void()> arrived, std::function<void()> closed) {
  const WindowId owner = GetMainWindowHWND();
  if (!owner) return;
  auto* const window = new SendingWindow(std::move(arrived), std::move(closed));
  const WindowOptions options{.kind = WindowOptions::kTool,
                              .owner = owner,
                              .takes_focus = false,
                              .takes_pointer = false,
                              .translucent = true,
                              .rect = CalcPopupAnchor(owner)};
  if (window->Create(options)) window->Fly(start, end);
}

}  // namespace ui
