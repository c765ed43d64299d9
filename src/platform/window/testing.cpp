/*
 * Plays input into the program's windows and lets the loop settle after each event, so that the
 * result is complete when a call returns. Mouse, key and touch input enters through Qt's handlers
 * for tests, while wheel, drag, input method and leave events are sent straight to a window or to
 * the object with the focus. Windows are looked up by id again before each event, since handling
 * the last one may have closed them. The pointer calls share a clock and the window last entered,
 * and build on one another: a triple click begins with a double click, that with a click, and that
 * with a move.
 */
#include "platform/window/testing.h"

#include <QtGui/qtestsupport_gui.h>

#include "platform/window/keys.h"
#include "platform/window/native_window.h"
#include "platform/window/qt_canvas.h"
#include "platform/window/qt_loop.h"

// Qt's own entrance for tests: from there on events go as if they came from the display.
QT_BEGIN_NAMESPACE
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow* window, const QPointF& local, const QPointF& global,
                                      Qt::MouseButtons state, Qt::MouseButton button, QEvent::Type type,
                                      Qt::KeyboardModifiers modifiers, int timestamp);
// These signatures must match those in the Qt library exactly: a difference shows itself only when
// the program is linked.
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow* window, QEvent::Type type, int key, Qt::KeyboardModifiers modifiers,
                                    const QString& text, bool repeated, ushort count);
Q_GUI_EXPORT bool qt_sendShortcutOverrideEvent(QObject* window, ulong timestamp, int key,
                                               Qt::KeyboardModifiers modifiers, const QString& text, bool repeated,
                                               ushort count);
QT_END_NAMESPACE

namespace platform::testing {
namespace {

// The clock of mouse events, in milliseconds. It only goes forward: Qt compares the times of two
// presses to tell a double click.
int event_time = 0;
WindowId last_window = 0;  // under the pointer

Qt::KeyboardModifiers ToQt(const Modifiers& modifiers) {
  Qt::KeyboardModifiers result;
  result.setFlag(Qt::ControlModifier, modifiers.ctrl);
  result.setFlag(Qt::ShiftModifier, modifiers.shift);
  result.setFlag(Qt::AltModifier, modifiers.alt);
  return result;
}

// A button event, or a move when `type` says so. The window may be gone.
void SendMouse(WindowId id, Point position, QEvent::Type type, Qt::MouseButton button, Qt::MouseButtons held,
               const Modifiers& modifiers = {}) {
  NativeWindow* window = NativeWindow::Get(id);
  if (!window) return;
  const QPoint local(position.x, position.y);
  // `held` is the state after the event, as Qt wants it: a press already has its button in there,
  // a release no longer does.
  qt_handleMouseEvent(window->windowHandle(), local, window->mapToGlobal(local), held, button, type, ToQt(modifiers),
                      ++event_time);
  Settle();
}

void SendKey(int key, const Modifiers& modifiers, const QString& text) {
  for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    // Asked again for the release, because the press may have closed the window or moved the
    // focus. The release then goes to whoever has the focus now.
    QWindow* window = QGuiApplication::focusWindow();
    if (!window) return;
    // As displays do: whoever has the focus may keep the key from being a shortcut.
    if (type == QEvent::KeyPress) qt_sendShortcutOverrideEvent(window, 0, key, ToQt(modifiers), text, false, 1);
    qt_handleKeyEvent(window, type, key, ToQt(modifiers), text, false, 1);
    Settle();
  }
}

DropEffect SendDrag(WindowId id, Point position, const DataObject& data, bool drop) {
  // The events only point to this data, so it has to outlive all of them.
  const std::unique_ptr<QMimeData> offered = ToMimeData(data);
  const QPoint place(position.x, position.y);
  QDragEnterEvent enter(place, Qt::CopyAction | Qt::MoveAction, offered.get(), Qt::LeftButton, Qt::NoModifier);
  QDragMoveEvent move(place, Qt::CopyAction | Qt::MoveAction, offered.get(), Qt::LeftButton, Qt::NoModifier);
  QDropEvent end(place, Qt::CopyAction | Qt::MoveAction, offered.get(), Qt::LeftButton, Qt::NoModifier);
  QDragLeaveEvent leave;
  // A target expects the whole sequence: enter, move, then either the drop or the leave that ends
  // it.
  for (QEvent* event : {static_cast<QEvent*>(&enter), static_cast<QEvent*>(&move),
                        drop ? static_cast<QEvent*>(&end) : static_cast<QEvent*>(&leave)}) {
    NativeWindow* window = NativeWindow::Get(id);
    if (!window) return DropEffect::kNone;
    QCoreApplication::sendEvent(window->windowHandle(), event);
    Settle();
  }
  // Reads the answer the target left in the drop event, which is why the events live outside the
  // loop. Whatever is accepted and is not a move counts as a copy.
  if (!drop || !end.isAccepted()) return DropEffect::kNone;
  return end.dropAction() == Qt::MoveAction ? DropEffect::kMove : DropEffect::kCopy;
}

}  // namespace

void Settle() {
  // Without a loop there is nothing to wait for, and the call does nothing.
  if (QtLoop* loop = QtLoop::Get()) loop->Settle();
}

void Move(WindowId id, Point position) {
  // Displays tell the window that the pointer leaves.
  if (NativeWindow* last = NativeWindow::Get(last_window); last && last_window != id) {
    // Sent only when the window changes; a move inside one window must not look like leaving it.
    QEvent left(QEvent::Leave);
    QCoreApplication::sendEvent(last->windowHandle(), &left);
  }
  last_window = id;
  SendMouse(id, position, QEvent::MouseMove, Qt::NoButton, Qt::NoButton);
}

void Click(WindowId id, Point position, Button button, Modifiers modifiers) {
  const Qt::MouseButton qt_button = button == Button::kRight    ? Qt::RightButton
                                    : button == Button::kMiddle ? Qt::MiddleButton
                                                                : Qt::LeftButton;
  // The pointer arrives first, so that the press finds a window that was already entered.
  Move(id, position);
  event_time += 10000;  // no double click with the one before
  SendMouse(id, position, QEvent::MouseButtonPress, qt_button, qt_button, modifiers);
  SendMouse(id, position, QEvent::MouseButtonRelease, qt_button, Qt::NoButton, modifiers);
}

void DoubleClick(WindowId id, Point position) {
  Click(id, position);
  // The clock does not jump here, so Qt itself makes a double click of this press. Starting at 0,
  // the move has time 1, the first press 10002, its release 10003 and this press 10004, only 2 ms
  // after the first.
  SendMouse(id, position, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton);
  SendMouse(id, position, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton);
}

void TripleClick(WindowId id, Point position) {
  DoubleClick(id, position);
  // Qt has no event for a triple click. This press merely follows as closely as the second one
  // did.
  SendMouse(id, position, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton);
  SendMouse(id, position, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton);
}

void Hold(WindowId id, Point position, const std::function<void()>& meanwhile) {
  Move(id, position);
  event_time += 10000;  // no double click with the one before
  SendMouse(id, position, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton);
  // Runs with the button down and may close the window; the release then finds no window and is
  // dropped.
  meanwhile();
  SendMouse(id, position, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton);
}

void Drag(WindowId id, Point from, Point to) {
  constexpr int kSteps = 4;
  Move(id, from);
  event_time += 10000;
  SendMouse(id, from, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton);
  // Positions are those of the start: the window itself may be what moves.
  const NativeWindow* window = NativeWindow::Get(id);
  const QPoint origin = window ? window->pos() : QPoint();
  // Four moves, then the release at the place of the last one, as `step` stays at 4.
  for (int i = 1; i <= kSteps + 1; ++i) {
    window = NativeWindow::Get(id);
    if (!window) return;
    // Subtracts how far the window has come. From x 10 to 50 the second step is at 30; if the
    // window has followed by 10, that place is 20 inside it, the same spot on the screen.
    const QPoint moved = window->pos() - origin;
    const int step = std::min(i, kSteps);
    const Point position = {from.x + (to.x - from.x) * step / kSteps - moved.x(),
                            from.y + (to.y - from.y) * step / kSteps - moved.y()};
    if (i <= kSteps) {
      SendMouse(id, position, QEvent::MouseMove, Qt::NoButton, Qt::LeftButton);
    } else {
      SendMouse(id, position, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton);
    }
  }
}

void Pan(WindowId id, Point from, Point to) {
  // Made once and kept, as Qt has to see the same device in all events of a touch.
  static const QPointingDevice* const screen = QTest::createTouchDevice();
  constexpr int kSteps = 4;
  // Step 0 puts the finger down at `from`, steps 1 to 4 move it, and step 5 lifts it at `to`. The
  // point has id 0 throughout, which makes it one finger.
  for (int i = 0; i <= kSteps + 1; ++i) {
    NativeWindow* window = NativeWindow::Get(id);
    if (!window) return;
    const int step = std::min(i, kSteps);
    const QPointF local(from.x + (to.x - from.x) * step / kSteps, from.y + (to.y - from.y) * step / kSteps);
    const QEventPoint::State state = i == 0        ? QEventPoint::Pressed
                                     : i <= kSteps ? QEventPoint::Updated
                                                   : QEventPoint::Released;
    qt_handleTouchEvent(window->windowHandle(), screen, {QEventPoint(0, state, local, window->mapToGlobal(local))}, {});
    Settle();
  }
}

void DragOver(WindowId id, Point position, const DataObject& data) {
  SendDrag(id, position, data, false);
}

DropEffect Drop(WindowId id, Point position, const DataObject& data) {
  return SendDrag(id, position, data, true);
}

// `delta` is in Qt's unit of an eighth of a degree, where a notch of a usual wheel is 120. No move
// comes before it, so the window last entered stays what it was.
void Wheel(WindowId id, Point position, int delta) {
  NativeWindow* window = NativeWindow::Get(id);
  if (!window) return;
  const QPoint local(position.x, position.y);
  ::QWheelEvent event(local, window->mapToGlobal(local), {}, {0, delta}, Qt::NoButton, Qt::NoModifier,
                      Qt::NoScrollPhase, false);
  QCoreApplication::sendEvent(window->windowHandle(), &event);
  Settle();
}

void Press(int key, Modifiers modifiers) {
  QString text;
  // Letter keys are named by their capitals, so without shift 'A' gives the text "a": 65 - 65 + 97
  // = 97. Keys other than letters, digits and space carry no text.
  if (key >= 'A' && key <= 'Z') text = QChar(modifiers.shift ? key : key - 'A' + 'a');
  if ((key >= '0' && key <= '9') || key == kKeySpace) text = QChar(key);
  SendKey(ToQtKey(key), modifiers, text);
}

void Type(const std::string& text) {
  // Goes by whole code points, so that a character made of two UTF-16 units is one key press and
  // not two halves.
  for (const char32_t character : QString::fromStdString(text).toUcs4()) {
    const bool small = character >= 'a' && character <= 'z';
    // Qt names letter keys by capitals too: "b" is sent as key 'B' with the text "b". Shift is not
    // reported, even for capitals.
    SendKey(small ? character - 'a' + 'A' : character, {}, QString::fromUcs4(&character, 1));
  }
}

void Compose(const std::string& steps, const std::string& result) {
  const QString shown = QString::fromStdString(steps);
  // For steps "ni" the target sees "n", then "ni", then an empty preview together with the
  // committed result: one event more than there are characters.
  for (int i = 1; i <= shown.size() + 1; ++i) {
    QObject* target = QGuiApplication::focusObject();
    if (!target) return;
    QInputMethodEvent event(i <= shown.size() ? shown.left(i) : QString(), {});
    if (i > shown.size()) event.setCommitString(QString::fromStdString(result));
    QCoreApplication::sendEvent(target, &event);
    Settle();
  }
}

bool TakesCompositions() {
  QInputMethodQueryEvent query(Qt::ImEnabled);
  if (QObject* target = QGuiApplication::focusObject()) QCoreApplication::sendEvent(target, &query);
  // Without a focus, or without an answer, the value is empty and counts as false.
  return query.value(Qt::ImEnabled).toBool();
}

int CountRefusals(const std::function<void()>& meanwhile) {
  struct Questions : QObject {
    bool eventFilter(QObject*, QEvent* event) override {
      // The question asked below is itself such a query and comes through this filter again. While
      // `asks` is set it passes uncounted; otherwise this would never end.
      if (event->type() != QEvent::InputMethodQuery || std::exchange(asks, true)) return false;
      refusals += !TakesCompositions();
      // Clears the mark and returns false, so the query still reaches its target.
      return asks = false;
    }
    bool asks = false;
    int refusals = 0;
  } questions;
  qApp->installEventFilter(&questions);
  meanwhile();
  // The filter goes with `questions`: Qt drops a destroyed object from the list of filters.
  return questions.refusals;
}

void Correct(int from, int length, const std::string& text) {
  QObject* target = QGuiApplication::focusObject();
  if (!target) return;
  QInputMethodEvent event;
  // `from` counts from the caret: with the caret behind "teh", -3 and 3 replace the whole word.
  event.setCommitString(QString::fromStdString(text), from, length);
  QCoreApplication::sendEvent(target, &event);
  Settle();
}

void Close(WindowId id) {
  if (NativeWindow* window = NativeWindow::Get(id)) window->windowHandle()->close();
  Settle();
}

ImagePtr Grab(WindowId id) {
  // Tasks that are still waiting may change what the window shows, so they run before the picture
  // is taken.
  Settle();
  NativeWindow* window = NativeWindow::Get(id);
  return window ? FromQImage(window->grab().toImage()) : nullptr;
}

void SetDpi(int dpi) {
  NativeWindow::SetDpi(dpi);
  Settle();
}

}  // namespace platform::testing
