/*
 * Gives the rest of the program windows by number, so that nobody outside holds a NativeWindow. A
 * function that takes a number looks its object up anew on each call and then passes the work on
 * to it; a number without a window leads to no action or to an empty answer. Showing windows also
 * depends on one shared gate, which can refuse. Task progress alone leaves the window objects
 * aside and goes out on the session bus.
 */
#include "platform/window/window.h"

#include "platform/base/log.h"
#include "platform/window/compositions.h"
#include "platform/window/native_window.h"
#include "platform/window/qt_canvas.h"
#include "platform/window/show_gate.h"

#include <QtDBus>

namespace platform {
namespace {

// Not owned: who sets a gate keeps it alive until another one or null is set. Null lets everything
// pass.
ShowGate* show_gate = nullptr;

}  // namespace

// A widget needs the application object first, hence the test of qApp. When both are missing, the
// log names the missing client.
WindowId CreateWindow(WindowClient* client, const WindowOptions& options) {
  if (!client || !qApp) {
    LOG(ERROR) << "No window: there is " << (client ? "no desktop loop" : "nobody to tell");
    return 0;
  }
  return NativeWindow::Make(client, options);
}

void DestroyWindow(WindowId id) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->Destroy();
}

bool IsWindow(WindowId id) {
  return NativeWindow::Get(id);
}

// The window may still hold the number of an owner that is gone, so the number is checked before
// it is given out.
WindowId GetOwner(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window && IsWindow(window->owner()) ? window->owner() : 0;
}

std::vector<WindowId> GetWindows() {
  return NativeWindow::GetAll();
}

void SetShowGate(ShowGate* gate) {
  show_gate = gate;
}

bool MayShowDialog() {
  return !show_gate || show_gate->LetsDialogsPass();
}

// The gate is asked for hiding too, since `how` goes to it unchanged. What it refuses is dropped
// here, not kept for later.
void ShowWindow(WindowId id, Show how) {
  NativeWindow* window = NativeWindow::Get(id);
  if (window && (!show_gate || show_gate->LetsPass(id, how))) window->Show(how);
}

bool IsVisible(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window && window->isVisible();
}

WindowState GetState(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window ? window->state() : WindowState::kNormal;
}

void ActivateWindow(WindowId id) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->Activate();
}

WindowId GetActiveWindow() {
  return NativeWindow::active();
}

// The focus is set before the activation: an inactive window only remembers it, and would
// otherwise wake with the keys in a web view.
void FocusWindow(WindowId id) {
  NativeWindow* window = NativeWindow::Get(id);
  if (!window) return;
  window->setFocus();
  if (!window->isActiveWindow()) window->Activate();
}

WindowId GetFocusedWindow() {
  return NativeWindow::focused();
}

// Qt remembers the focus widget of an inactive window as well, so this also answers for the next
// activation.
bool IsViewFocused(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  const QWidget* focus = window ? window->focusWidget() : nullptr;
  return focus && focus != window;
}

void SetEnabled(WindowId id, bool enabled) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->Enable(enabled);
}

bool IsEnabled(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window && window->enabled();
}

Rect GetRect(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window ? window->screen_rect() : Rect();
}

Rect GetNormalRect(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window ? window->normal_rect() : Rect();
}

ChosenPlace GetChosenPlace(WindowId id) {
  const NativeWindow* window = NativeWindow::Get(id);
  return window ? window->chosen_place() : ChosenPlace();
}

void SetRect(WindowId id, const Rect& rect) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->Place(rect);
}

void SetSizeLimits(WindowId id, Size least, Size most) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->LimitSize(least, most);
}

// With the window's left edge at 100, x = 5 becomes 105; ToWindow takes the same 100 off again.
Point ToScreen(WindowId id, Point position) {
  const Rect rect = GetRect(id);
  return {position.x + rect.left, position.y + rect.top};
}

Point ToWindow(WindowId id, Point screen) {
  const Rect rect = GetRect(id);
  return {screen.x - rect.left, screen.y - rect.top};
}

void SetTitle(WindowId id, const std::string& title) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->Name(QString::fromStdString(title));
}

void ReplaceTitles(const std::string& title) {
  NativeWindow::NameAll(QString::fromStdString(title));
}

void SetIcon(WindowId id, const ImagePtr& icon) {
  NativeWindow* window = NativeWindow::Get(id);
  if (!window) return;
  window->Mark(icon ? QIcon(QPixmap::fromImage(ToQImage(*icon))) : QIcon());
}

void SetRoundCorners(WindowId id, Size ellipse) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->RoundCorners(ellipse);
}

void Invalidate(WindowId id, const Rect& rect) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->Spoil(rect);
}

// Divided as a floating number: 255 gives 1.0 and 51 gives 0.2, where whole numbers would give 0
// for all below 255.
void SetAlpha(WindowId id, int alpha) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->setWindowOpacity(alpha / 255.0);
}

void SetCursor(WindowId id, Cursor cursor) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->ShowCursor(cursor);
}

// Without a change nothing happens, so a repeated call does not break off a composition.
void SetInputMethod(WindowId id, bool on) {
  NativeWindow* window = NativeWindow::Get(id);
  if (!window || window->testAttribute(Qt::WA_InputMethodEnabled) == on) return;
  // Before the attribute goes, because inputMethodQuery answers from it whether text is accepted
  // here.
  if (!on && window->hasFocus()) FinishComposition();
  window->setAttribute(Qt::WA_InputMethodEnabled, on);
  // Input methods look only when the focus moves whether somebody can write there.
  if (on && window->hasFocus()) Q_EMIT window->windowHandle()->focusObjectChanged(window);
}

void SetCaretRect(WindowId id, const Rect& rect) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->PlaceCaret(rect);
}

void SetAcceptsDrops(WindowId id, bool on) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->setAcceptDrops(on);
}

void FlashWindow(WindowId id) {
  if (NativeWindow* window = NativeWindow::Get(id)) QApplication::alert(window);
}

// The protocol of the docks that show progress; a task bar without it ignores the signal.
void SetTaskProgress(WindowId id, int percent) {
  // The signal names the application and not the window, so the number only decides whether
  // anything is sent, and windows share one progress.
  if (!IsWindow(id)) return;
  const QString application = QStringLiteral("application://%1.desktop").arg(QGuiApplication::desktopFileName());
  QDBusMessage update =
      QDBusMessage::createSignal(QStringLiteral("/com/canonical/unity/launcherentry/quorvane"),
                                 QStringLiteral("com.canonical.Unity.LauncherEntry"), QStringLiteral("Update"));
  // 40 is sent as 0.4 and visible. With -1 the visible flag is false, which takes the progress
  // away.
  update << application
         << QVariantMap{{QStringLiteral("progress"), percent / 100.0},
                        {QStringLiteral("progress-visible"), percent >= 0}};
  QDBusConnection::sessionBus().send(update);
}

}  // namespace platform
