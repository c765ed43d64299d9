#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/window/screen.h"
#include "platform/window/window.h"
#include "ui/framework/animation_player.h"
#include "ui/framework/control.h"
#include "ui/framework/dpi_awareness.h"
#include "ui/framework/event.h"

namespace ui {

using platform::WindowId;
using platform::WindowOptions;

class ToolTip;

// Sees the events of a window before anybody else. True: nobody else gets it.
class IUIMessageFilter {
 public:
  virtual ~IUIMessageFilter() = default;
  virtual bool OnPointer(const platform::PointerEvent& event) { return false; }
  virtual bool OnWheel(const platform::WheelEvent& event) { return false; }
  virtual bool OnKey(const platform::KeyEvent& event) { return false; }
  virtual bool OnText(const platform::TextEvent& event) { return false; }
  virtual bool OnComposition(const platform::CompositionEvent& event) { return false; }
  virtual void OnCaptureLost() {}
};

// A native window and the tree of controls in it. Sizes are set for 96 DPI and read in pixels; the shadow is a ring
// around the content that belongs to the native window and not to the sizes of the skin.
class Window : public virtual SupportWeakCallback, public DpiAwareness, public platform::WindowClient {
 public:
  Window();
  ~Window() override;
  Window(const Window&) = delete;

  // Life. `Create` makes the native window, hidden; 0: failed.
  virtual WindowId Create(const WindowOptions& options);
  virtual void Destroy();            // at once
  virtual void Close(int code = 0);  // asks OnClose in a task
  int GetCloseCode() const { return close_code_; }
  WindowId GetHandle() const { return handle_; }
  virtual std::string GetWindowClassName() const { return {}; }  // its name among the windows of the application
  int ShowModal();                                               // runs a loop until the window is closed; its code
  void SetTextId(std::string_view id);                           // the title
  void SetIcon(const platform::ImagePtr& icon);

  // The tree.
  void AttachDialog(Control* root);
  Control* GetRoot() const { return root_; }
  bool InitControls(Control* control, Box* parent = nullptr);  // takes a subtree into this window
  void ReapObjects(Control* control);                          // forgets a control that goes
  void RenameControl(PlaceHolder* control, const std::string& old_name);
  void AddDelayedCleanup(Control* control);           // destroys it after the event that runs
  Control* FindControl(std::string_view name) const;  // the one that came last; null
  Control* FindSubControlByName(const Control* parent, std::string_view name) const;  // ignores the letter case
  template <class T>
  T* FindControl(std::string_view name) const {
    return dynamic_cast<T*>(FindControl(name));
  }

  // What controls look up in their window.
  void SetResourcePath(std::string_view path);  // folder of the skin, where its images are looked up
  const std::string& GetResourcePath() const { return resource_path_; }
  void AddClass(const std::string& name, const std::string& attributes);
  const std::string& GetClassAttributes(std::string_view name) const;
  bool AddOptionGroup(const std::string& group, Control* control);
  const std::vector<Control*>* GetOptionGroup(const std::string& group) const;  // null: none
  void RemoveOptionGroup(const std::string& group, Control* control);
  const platform::FontPtr& GetFont(int index);  // of the global fonts, in this window's scale
  void ClearFontCache();

  // Painting. What is invalidated or has to be placed waits for the next paint.
  void Invalidate(const Rect& rect);
  void SetNeedUpdate() { needs_update_ = true; }
  bool PlaceNow() { return UpdateLayout(); }  // false: a callback destroyed the window
  virtual void OnInitLayout();                // the root was placed for the first time
  void SetAlpha(int alpha);

  // Sizes. Those that take `contain_shadow` count the shadow in or not.
  void SetSkinSize(int width, int height);
  Size GetSkinSize() const;
  Size GetInitSize() const;  // with the shadow
  void SetMinInfo(int width, int height, bool contain_shadow = false);
  Size GetMinInfo(bool contain_shadow = false) const;
  void SetMaxInfo(int width, int height, bool contain_shadow = false);
  Size GetMaxInfo(bool contain_shadow = false) const;
  void SetSizeBox(const Rect& sides);
  Rect GetSizeBox() const;
  void SetCaptionRect(const Rect& caption);  // insets at left, top and right; the bottom from the top edge
  Rect GetCaptionRect() const;
  void SetRoundCorner(int width, int height);
  Size GetRoundCorner() const;
  Rect GetPos(bool contain_shadow = false) const;  // on the screen
  void SetPos(const Rect& rect, bool contain_shadow = false);
  void CenterWindow();
  void CenterInRect(const Rect& center, const Rect& bounds);
  void CenterWindowOnMonitor(const Window* window);  // null: its own

  Control* AttachShadow(Control* root);  // the control to use as the root
  void SetShadowAttached(bool on);
  bool IsShadowAttached() const { return shadow_attached_; }
  Rect GetShadowCorner() const;                      // widths of the ring, in pixels
  bool IsComposited() const { return composited_; }  // when it was made. False: what is left unpainted is black

  using FadeCallback = std::function<void(AlphaType, int value)>;
  void ShowWindowWithFade(int ms, FadeCallback callback = {});  // fades in once the tree is placed
  void CloseWithFade(int ms, FadeCallback callback = {});
  void CancelCloseFade();  // stays

  // Input.
  void SetFocus(Control* control);  // null: none
  void KillFocus();
  // To the next control that takes the Tab key, in the order of the skin. From null: from the focus.
  void MoveFocus(bool forward, const Control* from = nullptr);
  Control* GetFocusControl() const { return focus_; }
  Control* GetHoverControl() const { return hover_; }
  void UpdateHover();  // the content moved under the pointer
  Control* GetCaptureControl() const { return capture_; }
  Point GetMousePos() const { return mouse_; }
  uint32_t GetKeyState() const { return key_state_; }  // KeyState: what was held at the input that runs, or ran last
  Control* FindControlAtPoint(Point point) const;
  void UpdateToolTip(Control* control);  // its text changed
  void SetAcceptsDrops(bool on);
  bool AddMessageFilter(IUIMessageFilter* filter);
  bool RemoveMessageFilter(IUIMessageFilter* filter);

  // Events. `SendEvent` speaks for a control, which may be gone afterwards.
  bool SendEvent(Control* control, EventType type, intptr_t wparam = 0, intptr_t lparam = 0);
  void AttachEvent(EventType type, EventCallback callback) { events_.Add(type, std::move(callback)); }
  void AttachWindowClose(EventCallback callback) { AttachEvent(kEventWindowClose, std::move(callback)); }
  bool SendWindowEvent(EventType type, intptr_t wparam = 0, intptr_t lparam = 0);
  void HandleRest(const EventArgs& args);  // what no control took: Tab moves the focus

  // From the native window. What a function here does not take is for those that override it.
  void OnPaint(platform::Canvas* canvas, const Rect& dirty) override;
  bool OnPointer(const platform::PointerEvent& event) override;
  bool OnWheel(const platform::WheelEvent& event) override;
  bool OnPan(const platform::PanEvent& event) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnText(const platform::TextEvent& event) override;
  bool OnComposition(const platform::CompositionEvent& event) override;
  platform::TextAround GetTextAround() override;
  void OnCaptureLost() override;
  void OnFocus(bool focused) override;
  void OnShow(bool shown) override;
  void OnSize(Size size, platform::WindowState state) override;
  void OnClose() override;    // destroys the window
  void OnDestroy() override;  // ends in OnFinalMessage
  platform::DropEffect OnDragOver(const platform::DragEvent& event) override;
  void OnDragLeave() override;
  platform::DropEffect OnDrop(const platform::DragEvent& event) override;

 protected:
  virtual void OnFinalMessage();  // the native window is gone. Whoever deletes the object does it here, last
  void FitShadow();               // the ring around the content, whose size or scale changed

 private:
  friend class WindowPaintLock;
  // Of these, those that answer bool say false when a callback destroyed the window.
  bool UpdateLayout();
  bool PlacePending();
  Rect GetClientRect() const;
  void SetKeysUsed(bool used);
  Rect GetFocusRing() const;  // {}: none
  void PaintFocusRing(platform::Canvas* canvas);
  void Fade(bool out, int ms, FadeCallback callback);
  void EnableOwner();

  template <class Event>
  bool IsFiltered(bool (IUIMessageFilter::*function)(const Event&), const Event& event);
  bool LacksKeysFor(const Control& control) const;
  void MovePointer(platform::HitArea area);
  void Hover(Control* control);
  bool PressButton(const platform::PointerEvent& event);
  void ReleaseButton(platform::Button button);
  void CancelPress();
  void ScheduleToolTip(Control* control);

  WindowId handle_ = 0;
  int close_code_ = 0;
  WindowId disabled_owner_ = 0;  // while ShowModal runs
  Control* root_ = nullptr;
  EventCallbacks events_;
  std::vector<Control*> delayed_cleanup_;

  bool needs_update_ = false;
  bool first_layout_ = false;
  int paint_locks_ = 0;
  Rect locked_dirt_;
  Rect next_painted_;  // while the layout runs: what is painted right after it
  Rect focus_ring_;    // as it was painted
  bool keys_used_ = false;

  AnimationAlpha fade_;
  bool fades_out_ = false;
  int fade_in_ms_ = 0;  // waits for the first layout
  FadeCallback fade_in_callback_;

  // Registries.
  std::string resource_path_;
  std::map<std::string, Control*, std::less<>> names_;
  std::map<std::string, std::vector<Control*>> option_groups_;
  std::map<std::string, std::string, std::less<>> classes_;
  std::map<int, platform::FontPtr> fonts_;

  // Sizes for 96 DPI.
  Size skin_size_, min_info_, max_info_, round_corner_;
  Rect size_box_, caption_;
  bool shadow_attached_ = true;
  bool composited_ = true;
  bool min_with_shadow_ = false, max_with_shadow_ = false;

  // Input: none of these is owned, and ReapObjects clears them.
  Control *focus_ = nullptr, *hover_ = nullptr, *entered_ = nullptr, *capture_ = nullptr;
  Control *key_target_ = nullptr, *drop_ = nullptr, *shadow_ = nullptr;
  platform::Button pressed_ = platform::Button::kNone;  // with which capture_ was pressed
  Point mouse_;
  uint32_t key_state_ = 0;
  bool accepts_drops_ = false;
  std::vector<IUIMessageFilter*> filters_;
  std::unique_ptr<ToolTip> tool_tip_;
  WeakCallbackFlag tool_tip_timer_;
};

// While it lives, nothing of the window is painted; then everything that was invalidated is, once.
class WindowPaintLock {
 public:
  explicit WindowPaintLock(Window* window, bool discard = false);
  ~WindowPaintLock();
  WindowPaintLock(const WindowPaintLock&) = delete;

 private:
  WeakReference<Window> window_;
  const bool discard_;
};

}  // namespace ui
