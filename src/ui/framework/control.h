#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/window/events.h"
#include "ui/framework/control_animations.h"
#include "ui/framework/event.h"
#include "ui/framework/image.h"
#include "ui/framework/placeholder.h"
#include "ui/framework/state_sets.h"

namespace platform {
class Canvas;
}

namespace ui {

enum CursorType : int { kCursorArrow = 0, kCursorHand = 1, kCursorText = 2, kCursorSizeWE = 3 };

// What FindControl looks at. The first three leave out controls, with all that is in them.
enum FindFlags : uint32_t {
  kFindAll = 0,
  kFindVisible = 0x1,
  kFindEnabled = 0x2,
  kFindHitTest = 0x4,           // the point is in the control, and the control takes the mouse
  kFindTopFirst = 0x8,          // the last child first
  kFindThisFirst = 0x80000000,  // a box before its children
};
// What the window draws around a control that has the focus: around a button only once the keys are used.
enum class FocusRing { kNone, kButton, kField };

using FindControlCallback = std::function<bool(Control*)>;  // true: this one

// Everything that is visible in a window: state, looks, painting and events. Belongs to its parent box.
class Control : public PlaceHolder {
 public:
  Control();
  ~Control() override;

  virtual void SetAttribute(std::string_view name, std::string_view value);  // an unknown name is told in the log
  void SetClass(std::string_view names);                                     // separated by blanks
  void ApplyAttributeList(std::string_view attributes);                      // a="1" b="2"

  // Looks. Colours are names of the global table; an image is an ImageAttribute's text.
  void SetBkColor(std::string_view name);
  void SetBkColorValue(uint32_t color);  // wins over the name; 0: none
  void SetStateColor(ControlState state, std::string_view name);
  const std::string& GetStateColor(ControlState state) const { return state_colors_.GetStateColor(state); }
  void SetBkImage(std::string_view image);
  const std::string& GetBkImage() const { return bk_image_.attribute.text; }
  void SetStateImage(ControlState state, std::string_view image);
  void SetForeStateImage(ControlState state, std::string_view image);
  void SetBorderColor(std::string_view name);
  void SetBorderSize(int size);  // a frame, when no side has a size of its own
  void SetBorderSize(int left, int top, int right, int bottom);
  void SetLeftBorderSize(int size);
  void SetTopBorderSize(int size);
  void SetRightBorderSize(int size);
  void SetBottomBorderSize(int size);
  void SetBorderRound(int width, int height);  // axes of the ellipse
  void SetRenderOffset(int x, int y);          // shifts what is painted to the left and up, not the layout
  void SetRenderOffsetX(int x) { SetRenderOffset(x, render_offset_.y); }
  void SetRenderOffsetY(int y) { SetRenderOffset(render_offset_.x, y); }
  Point GetRenderOffset() const;
  void SetAlpha(int alpha);
  int GetAlpha() const { return alpha_; }
  void SetHotAlpha(int alpha);
  int GetHotAlpha() const { return hot_alpha_; }
  void SetClip(bool clip);
  ControlAnimations& animations() { return animations_; }
  const ControlAnimations& animations() const { return animations_; }

  void SetMargin(int left, int top, int right, int bottom);
  void SetMarginInPixels(const Rect& margin);
  Rect GetMargin(bool unscaled = false) const;

  // Texts and data.
  void SetToolTipText(std::string_view text);  // "<n>" begins a new line
  void SetToolTipTextId(std::string_view id);
  std::string GetToolTipText() const;
  int GetToolTipWidth() const;
  void SetDataID(std::string_view id) { data_id_ = id; }  // free for the application
  const std::string& GetDataID() const { return data_id_; }

  // State.
  void SetState(ControlState state);
  ControlState GetState() const { return state_; }
  virtual void SetVisible(bool visible);
  virtual void SetInternVisible(bool visible);  // by the box that holds this control
  virtual void SetFadeVisible(bool visible);    // with the animations that are switched on
  virtual bool IsEnabled() const { return enabled_; }
  virtual void SetEnabled(bool enabled);
  virtual bool IsMouseEnabled() const { return mouse_enabled_; }
  virtual void SetMouseEnabled(bool enabled) { mouse_enabled_ = enabled; }
  virtual bool IsKeyboardEnabled() const { return keyboard_enabled_; }
  virtual void SetKeyboardEnabled(bool enabled) { keyboard_enabled_ = enabled; }
  virtual bool IsFocused() const { return focused_; }
  virtual void SetFocus();
  void SetNoFocus() { no_focus_ = true; }
  bool TakesFocusByClick() const { return focus_by_click_; }
  void SetFocusByClick(bool on) { focus_by_click_ = on; }                           // false: only the keys lead here
  bool TakesKeys() const { return !no_focus_ && focus_by_click_ && NeedsKeys(); }   // by a press, from a page
  bool TakesTab() const { return IsTabStop() && keyboard_enabled_ && !no_focus_; }  // the Tab key leads here
  virtual bool TakesTabInRows() const { return false; }  // also in a list, where the arrow keys lead to other stops
  virtual void SetFocusByKey();                          // the keys lead here: it comes into view
  virtual FocusRing GetFocusRing() const { return FocusRing::kNone; }
  virtual bool HandsKeysOn() const { return false; }                 // to a web view
  virtual platform::TextAround GetTextAround() const { return {}; }  // the caret, for the input method
  virtual bool IsMouseFocused() const { return mouse_pressed_; }     // pressed and not yet released
  virtual void SetMouseFocused(bool pressed) { mouse_pressed_ = pressed; }
  virtual bool DragsWindow() const { return true; }  // by a press on it in the caption of the window
  bool IsMenuUsed() const { return menu_; }
  virtual CursorType GetCursorType() const { return cursor_type_; }
  void SetCursorType(CursorType type) { cursor_type_ = type; }
  virtual bool Activate() { return false; }  // by a click, or the keyboard
  virtual bool IsActivatable() const { return IsVisible() && IsEnabled(); }

  // Geometry.
  Rect GetPos(bool contain_shadow = true) const override;
  void SetPos(const Rect& rect) override;
  Size EstimateSize(Size available) override;
  bool IsEstimateByWidth() const { return estimate_by_width_; }  // the last estimate holds for one width only
  Rect GetPosWithScrollOffset() const;                           // where it shows when a box around it is scrolled
  bool IsPointInWithScrollOffset(Point point) const;
  Point GetScrollOffset() const;  // of all scrollable boxes around it
  void ScrollIntoView();          // in all of them
  // `point` is in the window; `scroll` moves it for the children of a box.
  virtual Control* FindControl(const FindControlCallback& callback, Point point, uint32_t flags, Point scroll = {});

  // Events: callbacks first, then HandleMessage, which passes on to the parent what the control does not consume.
  void AttachEvent(EventType type, EventCallback callback) { attached_events_.Add(type, std::move(callback)); }
  void AttachXmlEvent(EventType type, EventCallback callback) { xml_events_.Add(type, std::move(callback)); }
  void AttachAllEvents(EventCallback callback) { AttachEvent(kEventAll, std::move(callback)); }
  void AttachMouseEnter(EventCallback callback) { AttachEvent(kEventMouseEnter, std::move(callback)); }
  void AttachMouseLeave(EventCallback callback) { AttachEvent(kEventMouseLeave, std::move(callback)); }
  void AttachButtonDown(EventCallback callback) { AttachEvent(kEventButtonDown, std::move(callback)); }
  void AttachButtonUp(EventCallback callback) { AttachEvent(kEventButtonUp, std::move(callback)); }
  void AttachSetFocus(EventCallback callback) { AttachEvent(kEventSetFocus, std::move(callback)); }
  void AttachKillFocus(EventCallback callback) { AttachEvent(kEventKillFocus, std::move(callback)); }
  void AttachClick(EventCallback callback) { AttachEvent(kEventClick, std::move(callback)); }
  void AttachSelect(EventCallback callback) { AttachEvent(kEventSelect, std::move(callback)); }
  void AttachUnSelect(EventCallback callback) { AttachEvent(kEventUnSelect, std::move(callback)); }
  void AttachTextChange(EventCallback callback) { AttachEvent(kEventTextChange, std::move(callback)); }
  void AttachReturn(EventCallback callback) { AttachEvent(kEventReturn, std::move(callback)); }
  void AttachResize(EventCallback callback) { AttachEvent(kEventResize, std::move(callback)); }
  bool ApplyAttributeAction(std::string_view receiver, std::string_view attributes);  // "./name": below this control
  // With the pointer and the keys of the window's last input. The control may be gone afterwards.
  void SendEvent(EventType type, intptr_t wparam = 0, intptr_t lparam = 0, int key = 0);
  virtual void HandleMessageTemplate(const EventArgs& args);
  virtual void HandleMessage(const EventArgs& args);
  virtual bool MouseEnter(const EventArgs& args);  // these four: true when the state changed
  virtual bool MouseLeave(const EventArgs& args);
  virtual bool ButtonDown(const EventArgs& args);
  virtual bool ButtonUp(const EventArgs& args);      // released over the control: activates it
  virtual void CancelPress();                        // released without activation
  void TellReleasedOutside();                        // its callbacks: the release will not come
  virtual bool HoldsPress() const { return false; }  // a press goes on when the window loses the focus

  // Painting. `paint` is what has to be painted, in the window.
  void AlphaPaint(platform::Canvas* canvas, const Rect& paint);  // with transparency, clip and offset: for parents
  virtual void Paint(platform::Canvas* canvas, const Rect& paint);
  bool DrawImage(platform::Canvas* canvas, Image* image, const ImageArea& area = {}, int fade = -1);  // -1: its own
  virtual Image* GetEstimateImage();  // gives an auto-sized control its size; null: none

  enum GifStop { kGifFirst = 0, kGifCurrent = 1, kGifLast = 2 };
  void StopGifAnimation(GifStop show = kGifCurrent);
  void SetGifLoopCallback(std::function<void()> callback) { gif_loop_ = std::move(callback); }
  virtual void AsyncLoadImage();  // the background, before it is painted
  virtual void ClearImageCache();

  // Drags over the window. A control that does not take them passes them to its parent.
  platform::DropEffect OnDragEnter(const platform::DragEvent& event);
  platform::DropEffect OnDragOver(const platform::DragEvent& event);
  void OnDragLeave();
  platform::DropEffect OnDrop(const platform::DragEvent& event);

 protected:
  virtual void PaintBkColor(platform::Canvas* canvas);
  virtual void PaintBkImage(platform::Canvas* canvas);
  virtual void PaintStatusColor(platform::Canvas* canvas);
  virtual void PaintStatusImage(platform::Canvas* canvas);
  virtual void PaintText(platform::Canvas* canvas) {}
  virtual void PaintBorder(platform::Canvas* canvas);

  virtual bool IsTabStop() const { return false; }
  virtual bool NeedsKeys() const { return IsTabStop(); }    // once it has been pressed; a button does not
  virtual Rect GetPartToShow() const { return position_; }  // what ScrollIntoView is about

  // What the text needs. Sets `*by_width` when that depends on `available.width`.
  virtual Size EstimateText(Size available, bool* by_width) { return {}; }

  virtual bool DragEnter(const platform::DragEvent& event) { return drop_target_; }  // true: copies here
  virtual bool DragOver(const platform::DragEvent& event) { return drop_target_; }
  virtual bool DragLeave() { return drop_target_; }
  virtual bool Drop(const platform::DragEvent& event);

  // Runs the callbacks of this control for an event of its own. False: the event ends here, or the control is gone.
  bool RunOwnCallbacks(const EventArgs& args, const WeakFlag& alive);
  void PassToParent(const EventArgs& args);
  bool IsUnderPointer() const;  // or something in it
  void ArrangeOrInvalidate();   // after a change that matters to the size of an auto-sized control
  bool IsAutoSized() const { return GetFixedWidth(true) == kAuto || GetFixedHeight(true) == kAuto; }
  const Rect& paint_rect() const { return paint_rect_; }  // of the painting that runs

  // The last estimate, and the width that it was made for when it depends on one.
  bool GetKeptEstimate(Size available, Size* size) const;
  void KeepEstimate(Size available, Size size, bool by_width);
  int GetOfferedWidth(Size available) const;  // what the layout will make of a width that is not fixed

  ControlState state_ = kStateNormal;
  bool enabled_ = true;
  bool mouse_enabled_ = true;
  bool keyboard_enabled_ = true;
  bool focused_ = false;
  bool mouse_pressed_ = false;
  bool clip_ = false;
  StateColorMap state_colors_;
  StateImageMap state_images_;
  Image bk_image_;

 private:
  friend struct ControlAttributes;
  void SetSideBorder(int Rect::*side, int size);
  Rect GetPaintedRect() const override;
  void InvalidateMove(const Rect& old_position);
  bool LoadImage(Image* image);
  ImageKey GetImageKey(const ImageAttribute& attribute) const;
  void PlayGif();
  void PauseGif();
  void ShowNextFrame();
  void LeaveFocus();  // its callbacks may destroy the control

  EventCallbacks attached_events_, xml_events_;
  bool menu_ = false;
  bool placing_ = false;  // callbacks of kEventResize run
  bool no_focus_ = false;
  bool focus_by_click_ = true;
  bool drop_target_ = false;
  bool estimate_by_width_ = false;
  bool gif_stopped_ = false;  // by the application, not by hiding
  int estimated_for_ = 0;
  Size estimate_;
  Point render_offset_;
  Size border_round_;
  Rect margin_, border_sides_, paint_rect_;
  int border_size_ = 0;
  CursorType cursor_type_ = kCursorArrow;
  int tooltip_width_ = 300;
  int alpha_ = 255, hot_alpha_ = 0;
  std::string tooltip_text_, tooltip_text_id_, data_id_;
  std::string bk_color_, border_color_;
  uint32_t bk_color_value_ = 0;
  std::function<void()> gif_loop_;
  ControlAnimations animations_;
  WeakCallbackFlag gif_timer_, image_load_;
};

}  // namespace ui
