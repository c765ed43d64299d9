/*
 * Gives window tests a fixture with a running environment and a client that keeps a record of its
 * calls. A test sets the Recorder's public fields to choose the answers, lets something happen,
 * and reads the text from Take.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/testing.h"
#include "platform/window/window.h"

namespace test {

namespace act = platform::testing;

class WindowTest : public testing::Test {
 protected:
  // The order matters: members are destroyed in reverse, so the loop ends while the exit manager
  // still exists.
  platform::ExitManager exit_manager_;
  platform::DesktopLoop loop_;
};

// Writes down what its window tells it, one word or two for each call, and answers as it is told.
class Recorder : public platform::WindowClient {
 public:
  std::vector<std::string> calls;
  std::function<void(const std::string& call)> heard;  // after each
  // The answer to pointer, wheel, pan, key, text and composition events alike.
  bool taken = false;
  bool with_moves = false;  // of the pointer
  // Answers HitTest; left empty, the whole window counts as the client's area.
  std::function<platform::HitArea(platform::Point)> area;
  // The answer both while something is dragged over the window and when it is dropped.
  platform::DropEffect drop = platform::DropEffect::kNone;
  uint32_t color = 0xFF4060A0;

  std::string Take();  // what came since, joined by ", "

  void OnPaint(platform::Canvas* canvas, const platform::Rect& dirty) override;
  platform::HitArea HitTest(platform::Point position) override;
  bool OnPointer(const platform::PointerEvent& event) override;
  bool OnWheel(const platform::WheelEvent& event) override;
  bool OnPan(const platform::PanEvent& event) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnText(const platform::TextEvent& event) override;
  bool OnComposition(const platform::CompositionEvent& event) override;
  void OnCaptureLost() override;
  void OnActivate(bool active) override;
  void OnFocus(bool focused) override;
  void OnShow(bool shown) override;
  void OnMove(platform::Point screen) override;
  void OnSize(platform::Size size, platform::WindowState state) override;
  void OnScale(int dpi, const platform::Rect& proposed) override;
  void OnClose() override;
  void OnDestroy() override;
  platform::DropEffect OnDragOver(const platform::DragEvent& event) override;
  void OnDragLeave() override;
  platform::DropEffect OnDrop(const platform::DragEvent& event) override;

 private:
  // Stores the call, then runs the listener, and returns taken as it was before. The recorder may
  // no longer exist when this returns.
  bool Hear(const std::string& call);
};

}  // namespace test
