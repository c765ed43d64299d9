#pragma once

#include <functional>
#include <optional>

#include "ui/base/window_ex.h"
#include "ui/utils/value_animations.h"

namespace ui {

// The paper plane that shows where a sent mail went. Clicks go through it.
class SendingWindow final : public WindowEx {
 public:
  SendingWindow(std::function<void()> arrived, std::function<void()> closed)
      : arrived_(std::move(arrived)), closed_(std::move(closed)) {}
  void Fly(Point start, Point end);

  std::string GetWindowClassName() const override { return "SendingWindow"; }
  std::string GetSkinFolder() const override { return "main_window"; }
  std::string GetSkinFile() const override { return "sending_window.xml"; }
  void OnPaint(platform::Canvas* canvas, const Rect& dirty) override;

 private:
  void OnFlying(Point point, bool finished);
  void OnFinalMessage() override;
  void Repaint();

  const std::function<void()> arrived_, closed_;
  platform::ImagePtr plane_;
  QuadraticBezier flight_;
  LineBezier shrinking_, fading_;
  std::optional<Point> previous_;
  std::optional<double> heading_;  // none: it has not moved yet, and is not drawn
  double scale_ = 1;
  int alpha_ = 255;
};

// Degrees clockwise from straight up, -180 to 180. None: the points are the same.
std::optional<double> GetHeading(Point from, Point to);

// The points are those of the top left corner of the plane's window, on the screen. The callbacks run in tasks: when it
// has landed, and when it has faded. Without a main window nothing happens.
void ShowSendingAnimation(Point start, Point end, std::function<void()> arrived, std::function<void()> closed);

}  // namespace ui
