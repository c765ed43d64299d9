#include "platform/window/native_window.h"

#include <map>
#include <set>

#include "platform/base/time.h"
#include "platform/window/dialogs.h"
#include "platform/window/qt_window.h"
#include "platform/window/screen.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

std::map<WindowId, NativeWindow*> windows;
std::set<NativeWindow*> waiting;  // destroyed, not yet freed
WindowId last_id = 0;
WindowId activation_asked_for = 0;  // the desktop has not answered yet
int dpi_for_tests = 0;
std::vector<Monitor> settled_monitors;  // on which the windows were put
QString replaced_title;                 // all windows have it instead of their own

Rect FromQRect(const QRect& rect) {
  return {rect.x(), rect.y(), rect.x() + rect.width(), rect.y() + rect.height()};
}

QRect ToQRect(const Rect& rect) {
  return {rect.left, rect.top, rect.width(), rect.height()};
}

int64_t CountHiddenPixels(const Rect& rect, const std::vector<Monitor>& monitors) {
  int64_t hidden = int64_t{rect.width()} * rect.height();
  for (const Monitor& monitor : monitors) {
    const Rect shown = Intersect(monitor.rect, rect);
    hidden -= int64_t{shown.width()} * shown.height();
  }
  return std::max<int64_t>(hidden, 0);
}

Qt::WindowFlags GetFlags(const WindowOptions& options) {
  Qt::WindowFlags flags = Qt::FramelessWindowHint;
  if (options.kind == WindowOptions::kMain) {
    flags |= options.owner ? Qt::Dialog : Qt::Window;
    flags |= Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint | Qt::WindowSystemMenuHint;
  } else if (options.kind == WindowOptions::kTool && options.takes_focus) {
    flags |= Qt::Tool;
  } else {
    flags |= Qt::ToolTip | Qt::WindowDoesNotAcceptFocus;  // the window manager cannot give it the focus
  }
  if (!options.takes_focus) flags |= Qt::WindowDoesNotAcceptFocus;
  if (!options.takes_pointer || options.kind == WindowOptions::kTip) flags |= Qt::WindowTransparentForInput;
  if (options.topmost) flags |= Qt::WindowStaysOnTopHint;
  return flags;
}

// Newer versions of Qt advise activateWindow() instead, which only asks the display, and that may have nothing to
// answer.
void SetActiveWindow(QWidget* window) {
  QT_WARNING_PUSH
  QT_WARNING_DISABLE_DEPRECATED
  QApplication::setActiveWindow(window);
  QT_WARNING_POP
}

}  // namespace

QWidget* GetWidget(WindowId id) {
  return NativeWindow::Get(id);
}

void DeleteDestroyedWindows() {
  NativeWindow::DeleteDestroyed();
}

NativeWindow::NativeWindow(WindowClient* client, const WindowOptions& options)
    : QWidget(nullptr, GetFlags(options)),
      client_(client),
      owner_(options.owner),
      kind_(options.kind),
      takes_focus_(options.takes_focus && options.kind != WindowOptions::kTip),
      told_dpi_(GetDpi()) {
  setAttribute(Qt::WA_QuitOnClose, false);
  setAttribute(Qt::WA_TranslucentBackground, options.translucent);
  setAttribute(Qt::WA_OpaquePaintEvent, !options.translucent);
  setAttribute(Qt::WA_NoSystemBackground);
  setAttribute(Qt::WA_AcceptTouchEvents);
  setMouseTracking(true);
  if (takes_focus_) {
    setFocusPolicy(Qt::TabFocus);  // the client says which press brings it the keys
    setFocus();                    // or a view in it would get the focus with the first activation
  }
  setGeometry(ToQRect(options.rect));
  told_position_ = pos();
  normal_ = geometry();
  title_ = QString::fromStdString(options.title);
  winId();  // makes the native half
}

NativeWindow::~NativeWindow() {
  waiting.erase(this);
}

WindowId NativeWindow::Make(WindowClient* client, const WindowOptions& options) {
  auto* window = new NativeWindow(client, options);
  window->id_ = ++last_id;
  windows[window->id_] = window;
  return window->id_;
}

NativeWindow* NativeWindow::Get(WindowId id) {
  const auto found = windows.find(id);
  return found == windows.end() ? nullptr : found->second;
}

std::vector<WindowId> NativeWindow::GetAll() {
  std::vector<WindowId> ids;
  for (const auto& [id, window] : windows) ids.push_back(id);
  return ids;
}

NativeWindow* NativeWindow::Of(const QWidget* widget) {
  for (const auto& [id, window] : windows) {
    if (window == widget) return window;
  }
  return nullptr;
}

bool NativeWindow::IsTool(uint32_t native) {
  return std::ranges::any_of(windows, [&](const auto& entry) {
    return entry.second->kind_ != WindowOptions::kMain && entry.second->winId() == native;
  });
}

void NativeWindow::DeleteDestroyed() {
  for (NativeWindow* window : std::set<NativeWindow*>(waiting)) {
    if (window->calls_ == 0) delete window;
  }
}

void NativeWindow::DeleteAll() {
  for (const auto& [id, window] : std::exchange(windows, {})) {
    window->client_ = nullptr;
    waiting.insert(window);
  }
  DeleteDestroyed();
}

void NativeWindow::Destroy() {
  const Calling calling(this);
  CloseDialogs(id_);
  for (bool found = true; found;) {
    found = false;
    for (const auto& [id, window] : windows) {
      if (window->owner_ != id_ || window->ending_) continue;
      window->Destroy();
      found = true;
      break;
    }
  }
  if (!client_) return;
  if (!std::exchange(ending_, true)) {
    PassActivationOn();
    hide();
  }
  // Others were called meanwhile. One of them may have deleted the client, which then came through here by itself.
  if (!client_) return;
  windows.erase(id_);
  waiting.insert(this);
  std::exchange(client_, nullptr)->OnDestroy();
}

void NativeWindow::WatchApplication() {
  // Queued: Qt is not done with the windows yet, and a client may open a loop in which they are freed.
  QObject::connect(qApp, &QApplication::focusChanged, qApp, &NativeWindow::UpdateFocus, Qt::QueuedConnection);
  QObject::connect(qApp, &QGuiApplication::focusWindowChanged, qApp, &NativeWindow::UpdateFocus, Qt::QueuedConnection);
  settled_monitors = GetMonitors();
  // A window manager moves the windows first, one after the other.
  constexpr int kSettleMs = 300;
  auto* const settle = new QTimer(qApp);
  settle->setSingleShot(true);
  settle->setInterval(kSettleMs);
  QObject::connect(settle, &QTimer::timeout, qApp, &NativeWindow::FitToScreens);
  const auto change = [settle] {
    for (const auto& [id, window] : windows) window->KeepChosenPlace();
    settle->start();
  };
  const auto watch = [change](QScreen* screen) {
    QObject::connect(screen, &QScreen::logicalDotsPerInchChanged, qApp, &NativeWindow::UpdateScale);
    QObject::connect(screen, &QScreen::geometryChanged, qApp, change);
  };
  for (QScreen* screen : QGuiApplication::screens()) watch(screen);
  QObject::connect(qApp, &QGuiApplication::screenAdded, qApp, watch);
  QObject::connect(qApp, &QGuiApplication::screenAdded, qApp, change);
  QObject::connect(qApp, &QGuiApplication::screenRemoved, qApp, change);
}

WindowId NativeWindow::active() {
  const NativeWindow* window = Of(QApplication::activeWindow());
  return window ? window->id_ : dragged();
}

WindowId NativeWindow::dragged() {
  return QApplication::activeWindow() ? 0 : handed_over_;
}

// Some window managers say only at the end where they have dragged a window. What lies beside it must follow.
void NativeWindow::FollowDrag() {
  constexpr int kFrameMs = 16;
  const NativeWindow* const window = Get(handed_over_);
  if (window && IsHeld(Button::kLeft)) {
    x11::TellPlace(window->winId(), {window->x(), window->y()});
    return QTimer::singleShot(kFrameMs, qApp, &NativeWindow::FollowDrag);
  }
  handed_over_ = 0;
  UpdateFocus();
}

WindowId NativeWindow::focused() {
  const NativeWindow* window = Of(QApplication::focusWidget());
  return window ? window->id_ : 0;
}

// One call at a time, and the state is read again after each: any of them may change it, or open a loop that does.
void NativeWindow::UpdateFocus() {
  if (dragged()) return;  // FollowDrag comes back
  for (;;) {
    NativeWindow* active = Of(QApplication::activeWindow());
    if (active && !active->enabled_) {
      // The desktop does not know that the window is disabled: its dialog stays active, or that dialog's own.
      const auto is_above = [active](const NativeWindow* window) {
        while (window && window->owner_ != active->id_) window = Get(window->owner_);
        return window != nullptr;
      };
      for (auto it = windows.rbegin(); it != windows.rend(); ++it) {
        NativeWindow* dialog = it->second;
        if (!dialog->isVisible() || !dialog->enabled_ || !dialog->takes_focus_ || dialog->leaves_) continue;
        if (!is_above(dialog)) continue;
        return dialog->Activate();
      }
    }
    NativeWindow* focused = Of(QApplication::focusWidget());
    const auto find = [](bool NativeWindow::*told, NativeWindow* but) {
      for (const auto& [id, window] : windows) {
        if (window->*told && window != but) return window;
      }
      return static_cast<NativeWindow*>(nullptr);
    };
    if (active && !active->told_active_) {
      const NativeWindow* const left = find(&NativeWindow::told_active_, active);
      if (!left || !left->leaves_) active->came_from_ = left ? left->id_ : 0;
      active->told_active_ = true;
      activation_asked_for = 0;
      active->Tell([](WindowClient& client) { client.OnActivate(true); });
      continue;
    }
    if (NativeWindow* window = find(&NativeWindow::told_active_, active)) {
      window->told_active_ = false;
      window->Tell([](WindowClient& client) { client.OnActivate(false); });
    } else if (NativeWindow* window = find(&NativeWindow::told_focused_, focused)) {
      window->told_focused_ = false;
      window->Tell([](WindowClient& client) { client.OnFocus(false); });
    } else if (focused && !focused->told_focused_) {
      focused->told_focused_ = true;
      focused->Tell([](WindowClient& client) { client.OnFocus(true); });
    } else {
      return;
    }
  }
}

void NativeWindow::Activate() {
  if (isMinimized()) setWindowState(windowState() & ~Qt::WindowMinimized);
  // What goes past the window manager would also get above a screen saver.
  const bool unmanaged = windowHandle()->flags().testFlag(Qt::X11BypassWindowManagerHint);
  if (!unmanaged || !takes_focus_) raise();
  if (!takes_focus_) return;
  activation_asked_for = id_;
  activateWindow();
  if (unmanaged) x11::Focus(winId());
  // Some displays say nothing when the focused window hides, and so nothing new when it comes back.
  if (!QApplication::activeWindow() && QGuiApplication::focusWindow() == windowHandle()) {
    SetActiveWindow(this);
    UpdateFocus();
  }
}

// Without a window manager nobody else does it, and with one it may choose another program's window. Who was writing
// when a box came above the main window goes on with that, or his next letters would be commands there.
void NativeWindow::PassActivationOn() {
  if (QApplication::activeWindow() != this) return;
  // What a menu's item has just brought forward must not end up behind the menu's owner.
  if (const NativeWindow* next = Get(activation_asked_for); next && next != this && next->isVisible()) return;
  const auto takes = [](const NativeWindow* window) {
    return window->isVisible() && !window->isMinimized() && window->takes_focus_;
  };
  NativeWindow* next = Get(owner_);
  while (next && !takes(next)) next = Get(next->owner_);
  if (!next) return;
  NativeWindow* const earlier = Get(came_from_);
  if (earlier && earlier->kind_ == WindowOptions::kMain && earlier->enabled_ && takes(earlier)) next = earlier;
  next->activateWindow();
  SetActiveWindow(next);
  leaves_ = true;  // no disabled owner gives it back to this one
  UpdateFocus();
  leaves_ = false;
}

void NativeWindow::FitOutNativeHalf() {
  QWindow* const native = windowHandle();
  if (!native || native == native_) return;
  native_ = native;
  native->installEventFilter(this);
  ShowTitle();
  // Qt is not done yet, and would take it away again.
  if (!icon_.isNull()) QTimer::singleShot(0, this, [this] { Mark(icon_); });
  if (const NativeWindow* owner = Get(owner_)) native->setTransientParent(owner->windowHandle());
  for (const auto& [id, window] : windows) {
    if (id_ && window->owner_ == id_ && window->windowHandle()) window->windowHandle()->setTransientParent(native);
  }
}

// Both go past the widget, which reads marks in a title and would ask the icon of every child.
void NativeWindow::Name(const QString& title) {
  title_ = title;
  ShowTitle();
}

void NativeWindow::NameAll(const QString& title) {
  replaced_title = title;
  for (const auto& [id, window] : windows) window->ShowTitle();
}

// A title may be the subject of a mail, which is as long as its sender likes: above 16 MB the display ends the program.
void NativeWindow::ShowTitle() {
  constexpr qsizetype kLongest = 300;
  windowHandle()->setTitle((replaced_title.isEmpty() ? title_ : replaced_title).left(kLongest));
}

void NativeWindow::Mark(const QIcon& icon) {
  icon_ = icon;
  windowHandle()->setIcon(icon);
}

void NativeWindow::Enable(bool on) {
  if (enabled_ == on) return;
  enabled_ = on;
  if (!on) EndHeldButton();
}

void NativeWindow::Show(platform::Show how) {
  const Calling calling(this);
  const Qt::WindowStates states = windowState();
  switch (how) {
    case platform::Show::kHide:
      if (!isVisible()) return;
      PassActivationOn();
      return hide();
    case platform::Show::kNormal:
    case platform::Show::kNoActivate:
      setWindowState(states & ~Qt::WindowMinimized);
      break;
    case platform::Show::kMaximized:
      setWindowState((states & ~Qt::WindowMinimized) | Qt::WindowMaximized);
      break;
    case platform::Show::kMinimized:
      setWindowState(states | Qt::WindowMinimized);
      break;
    case platform::Show::kRestore:
      setWindowState(states & ~(states & Qt::WindowMinimized ? Qt::WindowMinimized : Qt::WindowMaximized));
      break;
  }
  const bool activate = takes_focus_ && how != platform::Show::kNoActivate && how != platform::Show::kMinimized;
  if (!isVisible()) {
    // While it was hidden, the display may have told late of a size that it had before the last one.
    if (hidden_place_ && geometry() != *hidden_place_) Place(FromQRect(*hidden_place_));
    // A window manager keeps tool windows inside the work area; what covers a whole monitor goes past it.
    const bool covers = kind_ == WindowOptions::kTool && geometry().contains(screen()->geometry());
    windowHandle()->setFlag(Qt::X11BypassWindowManagerHint, covers);
    setAttribute(Qt::WA_ShowWithoutActivating, !activate);
    windowHandle()->setProperty("_q_showWithoutActivating", !activate);  // Qt does that for a new native half only
    show();
    if (covers) raise();
  }
  if (activate && client_) Activate();
}

WindowState NativeWindow::state() const {
  if (isMinimized()) return WindowState::kMinimized;
  return isMaximized() ? WindowState::kMaximized : WindowState::kNormal;
}

Rect NativeWindow::screen_rect() const {
  return FromQRect(geometry());
}

Rect NativeWindow::normal_rect() const {
  return FromQRect(normal_);
}

// While the desktop puts a new window into its frame, it may tell of another place. Whoever has read that, and only
// changes the size, does not mean it.
void NativeWindow::Place(const Rect& rect) {
  constexpr int64_t kSettleMs = 500;
  QRect place = ToQRect(rect);
  const bool settles = isVisible() && TicksMs() - shown_at_ < kSettleMs;
  if (settles && place.topLeft() == geometry().topLeft()) place.moveTopLeft(placed_);
  placed_ = place.topLeft();
  setGeometry(place);
  // The widget would tell its native half only when it shows: too late for the place to which it is restored.
  if (!isVisible()) {
    windowHandle()->setGeometry(geometry());
    hidden_place_ = geometry();
  }
  TakeNormalPlace();
  TellGeometry();  // a hidden window hears it from us only
}

void NativeWindow::LimitSize(Size least, Size most) {
  const Calling calling(this);
  setMinimumSize(least.width, least.height);
  setMaximumSize(most.width > 0 ? most.width : QWIDGETSIZE_MAX, most.height > 0 ? most.height : QWIDGETSIZE_MAX);
  TellGeometry();
}

void NativeWindow::TellGeometry() {
  const Calling calling(this);
  const WindowState state = this->state();
  // The new size can come before the news that the window is maximised, and the place apart from the size.
  const QWindow* const native = windowHandle();
  const bool whole = !isVisible() || !native || native->geometry() == geometry();
  if (whole && state == WindowState::kNormal && !geometry().contains(screen()->availableGeometry())) {
    normal_ = geometry();
  }
  if (pos() != told_position_) {
    told_position_ = pos();
    Tell([this](WindowClient& client) { client.OnMove({told_position_.x(), told_position_.y()}); });
  }
  if (size() != told_size_ || state != told_state_) {
    told_size_ = size();
    told_state_ = state;
    ClipCorners();
    Tell([&](WindowClient& client) { client.OnSize({told_size_.width(), told_size_.height()}, state); });
  }
  if (scales_later_ && this->state() == WindowState::kNormal) {
    QMetaObject::invokeMethod(this, &NativeWindow::TellScale, Qt::QueuedConnection);  // once the old size is back
  }
}

void NativeWindow::RoundCorners(Size ellipse) {
  corners_ = ellipse;
  ClipCorners();
}

void NativeWindow::ClipCorners() {
  if (corners_.width <= 0 || corners_.height <= 0 || isMaximized()) {
    if (!mask().isEmpty()) clearMask();
    return;
  }
  QPainterPath path;
  path.addRoundedRect(rect(), corners_.width / 2.0, corners_.height / 2.0);
  setMask(QRegion(path.toFillPolygon().toPolygon()));
}

int NativeWindow::GetDpi() {
  if (dpi_for_tests > 0) return dpi_for_tests;
  const QScreen* screen = QGuiApplication::primaryScreen();
  return screen ? qRound(screen->logicalDotsPerInch()) : 96;
}

void NativeWindow::SetDpi(int dpi) {
  dpi_for_tests = dpi;
  UpdateScale();
}

void NativeWindow::UpdateScale() {
  for (const auto& [id, unused] : std::map<WindowId, NativeWindow*>(windows)) {
    NativeWindow* window = Get(id);
    if (!window || window->told_dpi_ == GetDpi()) continue;
    const Calling calling(window);
    window->TakeNormalPlace();
    window->chosen_ = window->chosen_place();
    window->told_dpi_ = GetDpi();
    window->TellScale();
  }
}

ChosenPlace NativeWindow::chosen_place() const {
  if (scales_later_ || keeps_place_ || normal_ == scaled_) return chosen_;
  if (normal_.size() != scaled_.size()) return {normal_rect(), told_dpi_};
  const Rect& old = chosen_.rect;  // it was only moved
  return {Offset(old, normal_.left() - old.left, normal_.top() - old.top), chosen_.dpi};
}

// TellGeometry passes over what fills the screen, since it may be about to be maximised.
void NativeWindow::TakeNormalPlace() {
  if (state() == WindowState::kNormal) normal_ = geometry();
}

void NativeWindow::KeepChosenPlace() {
  TakeNormalPlace();
  const ChosenPlace place = chosen_place();
  if (place.rect != chosen_.rect) hidden_pixels_ = CountHiddenPixels(place.rect, settled_monitors);
  chosen_ = place;
  keeps_place_ = true;
}

void NativeWindow::FitToScreens() {
  for (const auto& [id, unused] : std::map<WindowId, NativeWindow*>(windows)) {
    NativeWindow* const window = Get(id);
    if (window && std::exchange(window->keeps_place_, false)) window->TellScale();
  }
  settled_monitors = GetMonitors();
}

// Back to where it was put, or as near as the monitors have room for it.
Rect NativeWindow::FindPlace() const {
  const QRect chosen = ToQRect(chosen_.rect);
  const Rect place = FromQRect({chosen.topLeft(), chosen.size() * told_dpi_ / chosen_.dpi});
  if (CountHiddenPixels(place, GetMonitors()) <= hidden_pixels_) return place;
  const Rect here = Offset(place, normal_.x() - place.left, normal_.y() - place.top);
  return MoveInto(GetMonitorAt(normal_rect()).work_area, here);
}

void NativeWindow::TellScale() {
  const Calling calling(this);
  scales_later_ = state() != WindowState::kNormal;
  scaled_ = normal_;
  const Rect proposed = FindPlace();
  Tell([&](WindowClient& client) { client.OnScale(told_dpi_, proposed); });
  TakeNormalPlace();
  scaled_ = normal_;
}

void NativeWindow::moveEvent(QMoveEvent*) {
  TellGeometry();
}

void NativeWindow::resizeEvent(QResizeEvent*) {
  // A window that is maximised when it shows hears only of its size: menus would open beside their buttons.
  const QWindow* const native = windowHandle();
  if (std::exchange(shows_maximized_, false) && isMaximized() && native && native->position() != pos()) {
    QMoveEvent move(native->position(), pos());
    QCoreApplication::sendEvent(windowHandle(), &move);
  }
  TellGeometry();
}

void NativeWindow::changeEvent(QEvent* event) {
  if (event->type() == QEvent::WindowStateChange) TellGeometry();
}

// Minimising hides and shows, too, but only for the desktop: those events are spontaneous.
void NativeWindow::showEvent(QShowEvent* event) {
  const Calling calling(this);
  kept_ = {};
  if (!event->spontaneous()) {
    placed_ = geometry().topLeft();
    hidden_place_.reset();
    shown_at_ = TicksMs();
    shows_maximized_ = isMaximized();
    Tell([](WindowClient& client) { client.OnShow(true); });
  }
  TellGeometry();
}

void NativeWindow::hideEvent(QHideEvent* event) {
  const Calling calling(this);
  EndHeldButton();
  if (!event->spontaneous()) Tell([](WindowClient& client) { client.OnShow(false); });
}

void NativeWindow::closeEvent(QCloseEvent* event) {
  event->ignore();
  Tell([](WindowClient& client) { client.OnClose(); });
}

void NativeWindow::Spoil(const Rect& rect) {
  spoilt_ = Unite(spoilt_, Intersect(rect, {0, 0, width(), height()}));
  update(ToQRect(rect));
}

void NativeWindow::timerEvent(QTimerEvent* event) {
  if (event->timerId() != buffer_idle_.timerId()) return QWidget::timerEvent(event);
  buffer_idle_.stop();
  buffer_ = {};
}

// What a view in the window may uncover has to be kept apart from what Qt keeps, which has the view in its place.
bool NativeWindow::MayPaintDirectly() const {
  QPoint offset;
  QBackingStore* const store = backingStore();
  return buffer_.isNull() && !testAttribute(Qt::WA_TranslucentBackground) && store &&
         redirected(&offset) == store->paintDevice() &&  // else somebody takes a picture
         std::ranges::none_of(children(), [](QObject* child) {
           return child->isWidgetType() && static_cast<QWidget*>(child)->isVisible();
         });
}

void NativeWindow::PaintDirectly(const QRegion& region) {
  const Rect spoilt = std::exchange(spoilt_, {});
  const Rect dirty = kept_ == size() ? spoilt : FromQRect(region.boundingRect());
  if (QRegion(rect()).subtracted(region).isEmpty()) kept_ = size();
  if (dirty.empty()) return;
  Canvas canvas(static_cast<QImage*>(nullptr));
  QPainter* const painter = canvas.painter();
  painter->begin(this);
  painter->setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
  painter->fillRect(ToQRect(dirty), Qt::white);
  canvas.PushClip(dirty);
  Tell([&](WindowClient& client) { client.OnPaint(&canvas, dirty); });
  canvas.PopClip();
}

// When a view lies in the window, the client paints into a picture that is kept, and only what was spoilt; what the
// view uncovers is copied.
void NativeWindow::paintEvent(QPaintEvent* event) {
  constexpr int kBufferIdleMs = 2000;
  const Calling calling(this);
  if (MayPaintDirectly()) return PaintDirectly(event->region());
  kept_ = {};
  if (buffer_.size() != size()) {
    buffer_ = QImage(size(), testAttribute(Qt::WA_TranslucentBackground) ? QImage::Format_ARGB32_Premultiplied
                                                                         : QImage::Format_RGB32);
    buffer_.fill(Qt::white);
    spoilt_ = {0, 0, width(), height()};
  }
  if (const Rect dirty = std::exchange(spoilt_, {}); !dirty.empty()) {
    if (buffer_.hasAlphaChannel()) {
      QPainter painter(&buffer_);
      painter.setCompositionMode(QPainter::CompositionMode_Clear);
      painter.fillRect(ToQRect(dirty), Qt::transparent);
    }
    Canvas canvas(&buffer_);
    canvas.PushClip(dirty);
    Tell([&](WindowClient& client) { client.OnPaint(&canvas, dirty); });
    canvas.PopClip();
  }
  if (!client_) return;
  buffer_idle_.start(kBufferIdleMs, Qt::CoarseTimer, this);
  QPainter painter(this);
  if (buffer_.hasAlphaChannel()) painter.setCompositionMode(QPainter::CompositionMode_Source);
  for (const QRect& rect : event->region()) painter.drawImage(rect, buffer_, rect);
}

}  // namespace platform
