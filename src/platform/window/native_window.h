#pragma once

#include <cstdint>
#include <optional>
#include <type_traits>
#include <utility>

#include "platform/window/placement.h"
#include "platform/window/window.h"

namespace platform {

// The widget of one window: turns Qt's events into calls of the client. Qt's classes come with the precompiled header.
//
// Any call may destroy the window, also from a loop inside it. So the widget only loses its client then, and is freed
// when the last call has returned.
class NativeWindow final : public QWidget {
 public:
  static WindowId Make(WindowClient* client, const WindowOptions& options);
  static NativeWindow* Get(WindowId id);  // null
  static std::vector<WindowId> GetAll();
  static NativeWindow* Of(const QWidget* widget);  // the window itself, not what lies in it; null
  static bool IsTool(uint32_t native);             // the display's number
  static void WatchApplication();                  // once: focus and scale
  static void DeleteDestroyed();
  static void DeleteAll();
  static int GetDpi();
  static void SetDpi(int dpi);  // in place of the desktop's

  void Destroy();
  void Show(platform::Show how);
  void Activate();
  void Enable(bool on);
  void Name(const QString& title);
  static void NameAll(const QString& title);  // "": each has its own again
  void Mark(const QIcon& icon);
  void Place(const Rect& rect);
  void LimitSize(Size least, Size most);
  void RoundCorners(Size ellipse);
  void Spoil(const Rect& rect);  // to be painted anew
  void EndHeldButton();          // somebody else gets the release: the client hears OnCaptureLost
  void ShowCursor(Cursor cursor);
  void PlaceCaret(const Rect& rect);

  WindowId id() const { return id_; }
  WindowId owner() const { return owner_; }
  bool enabled() const { return enabled_; }
  WindowState state() const;
  Rect screen_rect() const;
  Rect normal_rect() const;
  ChosenPlace chosen_place() const;
  static WindowId active();
  static WindowId focused();
  struct Input {
    Point pointer;
    int64_t ticks = 0;
  };
  static const Input& last_input();  // of any of our windows

 private:
  NativeWindow(WindowClient* client, const WindowOptions& options);
  ~NativeWindow() override;

  // Keeps the widget as long as calls run, and frees it after the last when it has no client any more.
  struct Calling {
    explicit Calling(NativeWindow* window) : window(window) { ++window->calls_; }
    ~Calling() {
      if (--window->calls_ == 0 && !window->client_) window->deleteLater();
    }
    NativeWindow* const window;
  };
  template <class F>
  auto Tell(F call) {
    using Result = std::invoke_result_t<F, WindowClient&>;
    if (!client_ || ending_) return Result();
    const Calling calling(this);
    return call(*client_);
  }

  // native_window.cpp
  static void UpdateFocus();
  static void FollowDrag();
  // What the window manager moves or sizes for the user while it has taken the keys to itself: for its client it stays
  // the active one. 0: none.
  static WindowId dragged();
  static void UpdateScale();
  void PassActivationOn();
  void FitOutNativeHalf();
  void ShowTitle();
  void TakeNormalPlace();
  void KeepChosenPlace();  // whatever moves the window until FitToScreens
  static void FitToScreens();
  Rect FindPlace() const;
  void TellScale();
  void TellGeometry();
  void ClipCorners();
  bool MayPaintDirectly() const;
  void PaintDirectly(const QRegion& region);
  void paintEvent(QPaintEvent* event) override;
  void moveEvent(QMoveEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void changeEvent(QEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

  // window_input.cpp
  bool eventFilter(QObject* object, QEvent* event) override;
  bool event(QEvent* event) override;
  void childEvent(QChildEvent* event) override;
  bool focusNextPrevChild(bool next) override { return false; }
  void timerEvent(QTimerEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void keyReleaseEvent(QKeyEvent* event) override;
  void inputMethodEvent(QInputMethodEvent* event) override;
  QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dragMoveEvent(QDragMoveEvent* event) override;
  void dragLeaveEvent(QDragLeaveEvent* event) override;
  void dropEvent(QDropEvent* event) override;
  bool IsForWindowAbove(const QMouseEvent& press);
  bool IsForChild(const QPoint& position) const;
  HitArea AskArea(const QPoint& position);
  bool SendPointer(PointerEvent::Type type, const QMouseEvent& event, HitArea area);
  void SendPress(PointerEvent::Type type, const QMouseEvent& event);
  void MoveFrame(const QMouseEvent& event);
  void UpdateCursor(HitArea area);
  bool Touch(const QTouchEvent& event);
  void TouchAsMouse(QEvent::Type type, const QPointF& position);

  WindowClient* client_;
  WindowId id_ = 0;
  const WindowId owner_;
  const WindowOptions::Kind kind_;
  const bool takes_focus_;
  int calls_ = 0;           // that run now
  bool ending_ = false;     // Destroy has begun: only OnDestroy follows
  bool leaves_ = false;     // another window gets its activation
  WindowId came_from_ = 0;  // the one that was active before it; 0: another program's
  bool enabled_ = true;

  QImage buffer_;  // what was painted below a view; given back when nothing has changed for a while
  QBasicTimer buffer_idle_;
  QSize kept_;  // in which Qt keeps all that was painted directly
  Rect spoilt_;
  Size corners_;

  // What the client knows.
  bool told_active_ = false, told_focused_ = false;
  QPoint told_position_;
  QPoint placed_;                      // the top left corner that was asked for last
  std::optional<QRect> hidden_place_;  // that was asked for since it was hidden
  int64_t shown_at_ = 0;               // ticks
  bool shows_maximized_ = false;       // until its first size has come
  QSize told_size_ = {-1, -1};
  WindowState told_state_ = WindowState::kNormal;
  int told_dpi_ = 96;
  QRect normal_;
  // Of the last change of scale or monitors. While the window is not a normal one, its client cannot follow it with the
  // place.
  ChosenPlace chosen_;
  int64_t hidden_pixels_ = 0;  // of it, since the user had put the window over the edge
  QRect scaled_;
  bool scales_later_ = false;
  bool keeps_place_ = false;

  // Qt makes a new native half when a page is painted by the graphics card, and gives it neither.
  QPointer<QWindow> native_;
  QString title_;
  QIcon icon_;

  bool pressed_ = false;  // a button went down here, so its release comes here
  bool pointer_in_ = false;
  Cursor cursor_ = Cursor::kArrow;
  // A press on the frame that the client left to us.
  HitArea frame_ = HitArea::kClient;
  QPoint frame_press_;
  QRect frame_start_;
  bool frame_moving_ = false;               // by us, where no window manager does it
  static inline WindowId handed_over_ = 0;  // to the window manager
  enum { kTouched, kPanning, kAsMouse } touch_ = kTouched;
  QPointF touch_point_;
  QRect caret_;
  bool composing_ = false;
};

}  // namespace platform
