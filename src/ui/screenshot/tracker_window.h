#pragma once

// TrackerWindow::Start freezes the desktop, StartWithout hides a window for it; the outcome is a callback. The window
// routes the pointer, CanvasContainer keeps the drawings. It goes past the window manager, so no other window can lie
// above it: it takes the keys back when one opens, and steps aside for its save dialog.

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/base/timer.h"
#include "ui/base/window_ex.h"
#include "ui/screenshot/drawing.h"
#include "ui/screenshot/handles.h"

namespace ui {

class CanvasContainer;
class ToolSettings;

struct ScreenshotOutcome {
  enum Code { kNoPicture = -1, kOnClipboard = 0, kSaved = 1, kSaveFailed = 2 } code = kNoPicture;  // 1, 2: there, too
  enum Kind { kFinished = 1, kCancelled = 2 } kind = kFinished;
  platform::ImagePtr picture;  // what the clipboard got

  static ScreenshotOutcome Cancelled() { return {.code = kOnClipboard, .kind = kCancelled}; }  // the code means nothing
};

// The screenshot tool: the frozen desktop in one window above everything. The user picks a window or drags a
// rectangle, draws on it, and takes the picture to the clipboard or into a file.
class TrackerWindow final : public WindowEx {
 public:
  static constexpr char kClassName[] = "TrackerWindow";
  using Callback = std::function<void(const ScreenshotOutcome&)>;

  // `done` comes once, in a task, however it ends; it may be empty. While the tool is open already, or the client is
  // locked, the outcome is "cancelled"; where the desktop lets nobody see it, "no picture".
  static void Start(Callback done);
  // The same with a given picture of the desktop, which lies at `place` on the screen.
  static void Start(platform::ImagePtr desktop, const Rect& place, Callback done);
  // Without `owner` in the picture: it is hidden meanwhile. When it has gone at the end, `done` does not come.
  static void StartWithout(WindowEx* owner, Callback done);
  static TrackerWindow* Find();  // null: it is not open

  // For the canvas. Rectangles are in the window.
  DrawInfo::Type GetTool() const;
  int GetPenWidth() const;
  const std::string& GetColorName() const;
  int GetScaledFontSize() const;
  const platform::ImagePtr& GetCaptureBitmap() const { return capture_bitmap_; }
  const platform::ImagePtr& GetMaskBitmap() const { return mask_bitmap_; }
  Rect GetScreenRect() const { return {0, 0, place_.width(), place_.height()}; }
  const Rect& GetSelectionRect() const { return selection_; }
  void SetSelectionRect(const Rect& rect);

  std::string GetWindowClassName() const override { return kClassName; }
  std::string GetSkinFolder() const override { return "screenshot"; }
  std::string GetSkinFile() const override { return "TrackerWindow.xml"; }
  Control* CreateControl(const std::string& element) override;
  void InitWindow() override;
  bool OnPointer(const platform::PointerEvent& event) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnCaptureLost() override;
  void OnFocus(bool focused) override;
  void OnScale(int dpi, const Rect& proposed) override {}  // it stays over the desktop that it shows

 private:
  enum State { kDetecting, kDragging, kSelected };

  TrackerWindow(platform::ImagePtr desktop, const Rect& place, Callback done);
  ~TrackerWindow() override;

  // The pointer (tracker_pointer.cpp).
  bool IsForControls(Point point) const;
  void DetectWindow(Point point);
  void OnPress(Point point);
  void OnDoubleClick();
  void OnDrag(const platform::PointerEvent& event);
  void OnHover(Point point);
  void OnRelease(Point point);
  void OnRightRelease(Point point);

  // Bars and tips (tracker_pointer.cpp).
  void ShowBars(bool shown);
  void UpdateSizeInfo(Point point);
  void ShowPointerTip(const char* text_id, Point point);  // null: none
  void UpdateUndo();
  Rect GetMonitorRect(const Rect& near) const;

  // Commands.
  void TakeKeys();
  void OnCommand(const std::string& name);
  void Reselect(Point point);
  void AskForFile();
  void Finish(const std::string& path);  // "": no file
  void DidSave(const std::string& path, bool saved);
  void Cancel();

  const platform::ImagePtr capture_bitmap_, mask_bitmap_;
  const Rect place_;
  const Callback done_;
  ScreenshotOutcome outcome_ = ScreenshotOutcome::Cancelled();

  CanvasContainer* canvas_ = nullptr;
  std::unique_ptr<ToolSettings> settings_;
  State state_ = kDetecting;
  Rect selection_;
  Point press_;
  platform::Timer keys_watch_;
  screenshot::Handle hovered_ = screenshot::kNoHandle;
  bool dragged_ = false;  // the press that makes the selection is more than a click
  bool finish_on_release_ = false;
};

}  // namespace ui
