/*
 * Turns Qt's input events into calls on the window's client. The event filter comes first: it
 * notes time and pointer, and stops what a disabled window must not get or what was meant for a
 * window just closed. The handlers then translate the rest and hand it over through Tell. Between
 * events the window remembers a held button, a drag of its frame, a touch and a composition, and
 * each handler relies on the others to keep these in step. A touch that does not pan is sent back
 * in as mouse events, so it follows the same path.
 */
#include "platform/base/time.h"
#include "platform/window/keys.h"
#include "platform/window/native_window.h"
#include "platform/window/offered_data.h"
#include "platform/window/x11.h"

namespace platform {
namespace {

// One record for all windows, filled by the event filter.
NativeWindow::Input input;

// A display repeats a held key as one that is let go and pressed at the same time. Where the second half comes a moment
// late, Qt takes it for another press.
struct Release {
  // A zero in either member means unknown, and keyPressEvent then compares nothing.
  quint32 code = 0;
  quint64 time = 0;
  bool operator==(const Release&) const = default;
} last_release;

Release ToRelease(const QKeyEvent& event) {
  return {event.nativeScanCode(), event.timestamp()};
}

// Rounds down, not towards zero: -0.5 becomes -1, so a point just outside the left edge does not
// count as inside.
Point ToPoint(const QPointF& point) {
  return {int(std::floor(point.x())), int(std::floor(point.y()))};
}

// Further buttons become kNone, by which the press and release handlers leave them out.
Button ToButton(Qt::MouseButton button) {
  switch (button) {
    case Qt::LeftButton:
      return Button::kLeft;
    case Qt::RightButton:
      return Button::kRight;
    case Qt::MiddleButton:
      return Button::kMiddle;
    default:
      return Button::kNone;
  }
}

// No edges means that the window is moved and not resized; MoveFrame relies on this for the
// caption.
Qt::Edges GetEdges(HitArea area) {
  switch (area) {
    case HitArea::kLeft:
      return Qt::LeftEdge;
    case HitArea::kRight:
      return Qt::RightEdge;
    case HitArea::kTop:
      return Qt::TopEdge;
    case HitArea::kTopLeft:
      return Qt::TopEdge | Qt::LeftEdge;
    case HitArea::kTopRight:
      return Qt::TopEdge | Qt::RightEdge;
    case HitArea::kBottom:
      return Qt::BottomEdge;
    case HitArea::kBottomLeft:
      return Qt::BottomEdge | Qt::LeftEdge;
    case HitArea::kBottomRight:
      return Qt::BottomEdge | Qt::RightEdge;
    default:
      return {};
  }
}

// The shapes stand in the order of the Cursor enum, which is the index: kSizeNWSE is 8 and finds
// SizeFDiagCursor. A new cursor needs its shape at the same place.
Qt::CursorShape GetShape(Cursor cursor) {
  constexpr Qt::CursorShape kShapes[] = {
      Qt::ArrowCursor,   Qt::PointingHandCursor, Qt::IBeamCursor,   Qt::CrossCursor,     Qt::ForbiddenCursor,
      Qt::SizeAllCursor, Qt::SizeHorCursor,      Qt::SizeVerCursor, Qt::SizeFDiagCursor, Qt::SizeBDiagCursor};
  return kShapes[int(cursor)];
}

Cursor GetFrameCursor(HitArea area, Cursor otherwise) {
  switch (area) {
    case HitArea::kLeft:
    case HitArea::kRight:
      return Cursor::kSizeWE;
    case HitArea::kTop:
    case HitArea::kBottom:
      return Cursor::kSizeNS;
    case HitArea::kTopLeft:
    case HitArea::kBottomRight:
      return Cursor::kSizeNWSE;
    case HitArea::kTopRight:
    case HitArea::kBottomLeft:
      return Cursor::kSizeNESW;
    default:
      return otherwise;
  }
}

// A move needs both the client's wish and the source's permission; otherwise a wish to move
// becomes a copy.
Qt::DropAction ToAction(DropEffect effect, Qt::DropActions possible) {
  if (effect == DropEffect::kNone) return Qt::IgnoreAction;
  return effect == DropEffect::kMove && possible & Qt::MoveAction ? Qt::MoveAction : Qt::CopyAction;
}

}  // namespace

const NativeWindow::Input& NativeWindow::last_input() {
  return input;
}

// Who clicks twice on what closes its window at the first click does not mean what comes to light behind it. Who goes
// on clicking does, so the time counts from the first.
bool NativeWindow::IsForWindowAbove(const QMouseEvent& press) {
  // Shared by all windows, because the two presses to compare fall on different ones.
  static struct {
    WindowId window = 0;
    quint64 time = 0;
    QPointF place;
  } last;
  const QStyleHints* const hints = QGuiApplication::styleHints();
  // The times are unsigned: a press stamped earlier than the last one gives a huge difference and
  // so does not count as a repetition.
  const bool again = press.timestamp() - last.time < quint64(hints->mouseDoubleClickInterval()) &&
                     (press.globalPosition() - last.place).manhattanLength() <= hints->mouseDoubleClickDistance();
  const NativeWindow* const pressed = Get(last.window);
  const bool is_gone = !pressed || !pressed->isVisible() || pressed->isMinimized();
  // A press on the same window is an ordinary double click and passes. So does one where the
  // window pressed before can still be seen.
  const bool is_for_it = again && last.window != 0 && last.window != id_ && is_gone;
  // A swallowed press leaves the record alone. With an interval of 400 ms and a first press at 0,
  // those at 150 and 300 are swallowed and one at 450 passes. If the record moved along, the one
  // at 300 would already pass, as a second press on this window.
  if (!is_for_it) last = {id_, press.timestamp(), press.globalPosition()};
  return is_for_it;
}

bool NativeWindow::eventFilter(QObject* object, QEvent* event) {
  // Besides the native window, the filter watches the child widgets that childEvent gives it.
  // Their events are only looked at and go on to them.
  if (object != windowHandle()) {
    if (event->type() == QEvent::Enter) leaveEvent(event);  // into a view in the window
    if (event->type() == QEvent::Show) kept_ = {};
    return false;
  }
  if (event->isInputEvent()) {
    // Noted before anything can stop the event, so input to a disabled window counts too.
    input.ticks = TicksMs();
    UpdateFocus();  // which may still wait, but comes first
  }
  if (event->isSinglePointEvent()) {
    input.pointer = ToPoint(static_cast<QSinglePointEvent*>(event)->globalPosition());
  }
  const bool is_press = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
  // The second press may come as either type. Its release still passes, but mouseReleaseEvent
  // drops it, as no press has set pressed_.
  if (is_press && IsForWindowAbove(*static_cast<QMouseEvent*>(event))) return true;
  if (enabled_) return false;
  // Ignored as well as stopped, so that something dragged over a disabled window is refused.
  switch (event->type()) {
    case QEvent::MouseButtonPress:  // not the release, without which Qt takes the button for held
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::Wheel:
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
    case QEvent::ContextMenu:
    case QEvent::TouchBegin:
    case QEvent::TouchUpdate:
    case QEvent::TouchEnd:
    case QEvent::NativeGesture:
    case QEvent::DragEnter:
    case QEvent::DragMove:
    case QEvent::Drop:
      event->ignore();
      return true;
    default:
      return false;
  }
}

void NativeWindow::childEvent(QChildEvent* event) {
  // The child may still be under construction here, so nothing is asked but whether it is a
  // widget.
  if (event->added() && event->child()->isWidgetType()) event->child()->installEventFilter(this);
}

bool NativeWindow::event(QEvent* event) {
  // This event deletes the object inside QWidget::event, and a Calling made from it would outlive
  // it on the stack.
  if (event->type() == QEvent::DeferredDelete) return QWidget::event(event);
  const Calling calling(this);
  switch (event->type()) {
    // The widget has another native window now, so whatever hangs on that one must be fitted out
    // again.
    case QEvent::WinIdChange:
      kept_ = {};
      FitOutNativeHalf();
      return QWidget::event(event);
    case QEvent::TouchBegin:
    case QEvent::TouchUpdate:
    case QEvent::TouchEnd:
    case QEvent::TouchCancel:
      return Touch(*static_cast<QTouchEvent*>(event));
    default:
      return QWidget::event(event);
  }
}

// What a view in the window leaves over comes to us once more; it is not for us.
bool NativeWindow::IsForChild(const QPoint& position) const {
  // While a button is held the pointer belongs to this window, even above a view.
  return !pressed_ && childAt(position);
}

HitArea NativeWindow::AskArea(const QPoint& position) {
  return Tell([&](WindowClient& client) { return client.HitTest({position.x(), position.y()}); });
}

// The held buttons are those after the event: the release of the left button comes with left_held
// false. The result tells whether the client took it.
bool NativeWindow::SendPointer(PointerEvent::Type type, const QMouseEvent& event, HitArea area) {
  PointerEvent sent;
  sent.type = type;
  sent.button = type == PointerEvent::kMove ? Button::kNone : ToButton(event.button());
  sent.left_held = event.buttons() & Qt::LeftButton;
  sent.right_held = event.buttons() & Qt::RightButton;
  sent.position = ToPoint(event.position());
  sent.screen = ToPoint(event.globalPosition());
  sent.modifiers = ToModifiers(event.modifiers());
  sent.area = area;
  return Tell([&](WindowClient& client) { return client.OnPointer(sent); });
}

void NativeWindow::SendPress(PointerEvent::Type type, const QMouseEvent& event) {
  if (IsForChild(event.pos()) || ToButton(event.button()) == Button::kNone) return;
  // Set before the client is called, so that it can learn of a lost capture even while it handles
  // the press.
  pressed_ = true;
  pointer_in_ = true;
  const HitArea area = AskArea(event.pos());
  // The client may destroy the window while it handles the press, hence the look at client_ before
  // going on.
  if (SendPointer(type, event, area) || !client_) return;
  if (area == HitArea::kClient || event.button() != Qt::LeftButton) return;
  // The first press only remembers where pointer and window were; MoveFrame works from these when
  // the pointer moves.
  if (type == PointerEvent::kDown) {
    frame_ = area;
    frame_press_ = event.globalPosition().toPoint();
    frame_start_ = geometry();
  } else if (area == HitArea::kCaption && minimumSize() != maximumSize()) {
    // A double click on the caption switches between maximised and normal, but not where the least
    // and the most size are equal and the window cannot grow.
    Show(state() == WindowState::kMaximized ? platform::Show::kRestore : platform::Show::kMaximized);
  }
}

void NativeWindow::mousePressEvent(QMouseEvent* event) {
  SendPress(PointerEvent::kDown, *event);
}

void NativeWindow::mouseDoubleClickEvent(QMouseEvent* event) {
  SendPress(PointerEvent::kDoubleClick, *event);
}

void NativeWindow::mouseReleaseEvent(QMouseEvent* event) {
  // No press of ours, or its hold has ended already: the client gets no kUp without a held button.
  if (!pressed_) return;
  // Stays set while another button is down.
  if (event->buttons() == Qt::NoButton) pressed_ = false;
  // Letting go of the left button ends the frame drag in any case. The client misses the kUp only
  // if the window was really moved here; a mere click on the frame still gets it.
  if (event->button() == Qt::LeftButton && std::exchange(frame_, HitArea::kClient) != HitArea::kClient &&
      std::exchange(frame_moving_, false)) {
    return;
  }
  if (ToButton(event->button()) != Button::kNone) SendPointer(PointerEvent::kUp, *event, HitArea::kClient);
}

void NativeWindow::mouseMoveEvent(QMouseEvent* event) {
  // During a frame drag the client hears of no movement.
  if (frame_ != HitArea::kClient) return MoveFrame(*event);
  if (IsForChild(event->pos())) return;
  pointer_in_ = true;
  // With a button held the client is not asked, so the cursor does not turn into a resize arrow
  // when a drag crosses the border.
  const HitArea area = pressed_ ? HitArea::kClient : AskArea(event->pos());
  UpdateCursor(area);
  SendPointer(PointerEvent::kMove, *event, area);
}

void NativeWindow::MoveFrame(const QMouseEvent& event) {
  // Measured from the press and not from the last move, so limits and roundings do not add up on
  // the way.
  const QPoint way = event.globalPosition().toPoint() - frame_press_;
  const Qt::Edges edges = GetEdges(frame_);
  if (!frame_moving_) {
    // Moving waits for the drag distance, so that a slightly shaky click on the caption stays a
    // click. Resizing begins at once.
    if (!edges && way.manhattanLength() < QApplication::startDragDistance()) return;
    // The window manager is asked first. Once it takes over, the release may not come here, so the
    // held button is forgotten now. If it refuses, frame_moving_ is set and the window is placed
    // by hand with each move.
    if (edges ? windowHandle()->startSystemResize(edges) : windowHandle()->startSystemMove()) {
      frame_ = HitArea::kClient;
      pressed_ = false;
      handed_over_ = id_;
      return FollowDrag();
    }
    frame_moving_ = true;
  }
  if (!edges)
    return Place({frame_start_.x() + way.x(), frame_start_.y() + way.y(), frame_start_.x() + way.x() + width(),
                  frame_start_.y() + way.y() + height()});
  // Dragging the left edge 30 to the right turns a width of 400 into 370, and a least width of 380
  // makes that 380. The least size is applied last and wins over the most.
  const QSize size = (frame_start_.size() + QSize(edges & Qt::RightEdge  ? way.x()
                                                  : edges & Qt::LeftEdge ? -way.x()
                                                                         : 0,
                                                  edges & Qt::BottomEdge ? way.y()
                                                  : edges & Qt::TopEdge  ? -way.y()
                                                                         : 0))
                         .boundedTo(maximumSize())
                         .expandedTo(minimumSize());
  // Computed from the limited size so that the opposite edge stands still: from left 100 and width
  // 400, a new width of 380 gives left 120, and the right edge stays at 500.
  const int left = edges & Qt::LeftEdge ? frame_start_.x() + frame_start_.width() - size.width() : frame_start_.x();
  const int top = edges & Qt::TopEdge ? frame_start_.y() + frame_start_.height() - size.height() : frame_start_.y();
  Place({left, top, left + size.width(), top + size.height()});
}

void NativeWindow::leaveEvent(QEvent*) {
  // The filter calls this too when the pointer enters a view, so the flag keeps the client from
  // being told twice.
  if (!std::exchange(pointer_in_, false)) return;
  PointerEvent left;
  left.type = PointerEvent::kLeave;
  Tell([&](WindowClient& client) { return client.OnPointer(left); });
}

void NativeWindow::wheelEvent(QWheelEvent* event) {
  const int delta = event->angleDelta().y();
  // Purely horizontal turning has no vertical part and is dropped.
  if (delta == 0 || IsForChild(event->position().toPoint())) return;
  const WheelEvent sent = {delta, ToPoint(event->position()), ToPoint(event->globalPosition()),
                           ToModifiers(event->modifiers())};
  Tell([&](WindowClient& client) { return client.OnWheel(sent); });
}

void NativeWindow::EndHeldButton() {
  frame_ = HitArea::kClient;
  frame_moving_ = false;
  // The state is cleared before the client hears of it, so a release that still comes is not sent
  // as well.
  if (std::exchange(pressed_, false)) Tell([](WindowClient& client) { client.OnCaptureLost(); });
}

void NativeWindow::ShowCursor(Cursor cursor) {
  // Remembered apart from what is shown: over the frame a resize arrow takes its place, and later
  // moves bring it back.
  cursor_ = cursor;
  UpdateCursor(HitArea::kClient);
}

void NativeWindow::UpdateCursor(HitArea area) {
  const Qt::CursorShape shape = GetShape(GetFrameCursor(area, cursor_));
  // Runs with each move, so Qt is only bothered when the shape changes.
  if (this->cursor().shape() != shape) setCursor(shape);
}

void NativeWindow::keyPressEvent(QKeyEvent* event) {
  if (!hasFocus()) return;  // left over by a view in the window
  KeyEvent key = ToKeyEvent(*event, true);
  // A press with the key and the time of the last release is the second half of a repetition, even
  // where Qt did not notice.
  key.repeated |= last_release.code != 0 && last_release.time != 0 && ToRelease(*event) == last_release;
  if (Tell([&](WindowClient& client) { return client.OnKey(key); })) return;
  const QString text = event->text();
  // Enter, Tab, Backspace and Delete carry a control character as their text; the client knows
  // them from OnKey only.
  if (text.isEmpty() || text[0] < QLatin1Char(' ') || text[0] == QChar(0x7F)) return;
  // With these modifiers a key is a command, not typing.
  if (event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) return;
  Tell([&](WindowClient& client) { return client.OnText({text.toStdString()}); });
}

void NativeWindow::keyReleaseEvent(QKeyEvent* event) {
  if (!hasFocus() || event->isAutoRepeat()) return;
  // Noted before the next test can return, because just the release that is held back there must
  // be known to the press that follows.
  last_release = ToRelease(*event);
  // If the display still has the key down, this release is half of a repetition. A held key thus
  // gives many presses and one release.
  if (x11::IsKeyDown(last_release.code)) return;
  const KeyEvent key = ToKeyEvent(*event, false);
  Tell([&](WindowClient& client) { return client.OnKey(key); });
}

void NativeWindow::inputMethodEvent(QInputMethodEvent* event) {
  const QString shown = event->preeditString(), result = event->commitString();
  // Without a cursor attribute the caret stands behind the composed text.
  int caret = shown.size();
  for (const QInputMethodEvent::Attribute& attribute : event->attributes()) {
    if (attribute.type == QInputMethodEvent::Cursor) caret = attribute.start;
  }
  // Stands for the key that the input method has used. A result without any composition comes
  // without it.
  if (composing_ || !shown.isEmpty()) {
    Tell([](WindowClient& client) { return client.OnKey({true, kKeyProcess}); });
  }
  // A result ends the old composition even when new composed text comes along, so the client
  // removes the one before it inserts the other. With result "ab" and new text "c" it gets the
  // empty composition, then "ab", then "c".
  if (composing_ && (shown.isEmpty() || !result.isEmpty())) {
    composing_ = false;
    Tell([](WindowClient& client) { return client.OnComposition({}); });
  }
  // An empty result with a replacement length still goes out: it deletes text around the caret.
  if (!result.isEmpty() || event->replacementLength() > 0) {
    const TextEvent typed = {result.toStdString(), event->replacementStart(), event->replacementLength()};
    Tell([&](WindowClient& client) { return client.OnText(typed); });
  }
  if (!shown.isEmpty()) {
    composing_ = true;
    Tell([&](WindowClient& client) { return client.OnComposition({shown.toStdString(), caret}); });
  }
}

QVariant NativeWindow::inputMethodQuery(Qt::InputMethodQuery query) const {
  if (query == Qt::ImEnabled) return testAttribute(Qt::WA_InputMethodEnabled);
  if (query == Qt::ImCursorRectangle) return caret_;
  if (query != Qt::ImSurroundingText && query != Qt::ImCursorPosition && query != Qt::ImAnchorPosition) {
    return QWidget::inputMethodQuery(query);
  }
  // A window that is ending does not ask its client any more and answers with empty text.
  const TextAround text = client_ && !ending_ ? client_->GetTextAround() : TextAround();
  const QString before = QString::fromStdString(text.before), selected = QString::fromStdString(text.selected);
  // Counted in UTF-16 units of the text returned below. With "ab" before, "cd" selected and "e"
  // behind, the cursor is at 2, the anchor at 4 and the text is "abcde".
  if (query == Qt::ImCursorPosition) return before.size();
  if (query == Qt::ImAnchorPosition) return before.size() + selected.size();
  return before + selected + QString::fromStdString(text.behind);
}

void NativeWindow::PlaceCaret(const Rect& rect) {
  caret_ = {rect.left, rect.top, rect.width(), rect.height()};
  // Only the window with the focus is served by the input method; another one keeps the rectangle
  // until it is asked.
  if (hasFocus()) QGuiApplication::inputMethod()->update(Qt::ImQueryInput);
}

// A finger pans the content when the client has something to pan, and else is a mouse.
bool NativeWindow::Touch(const QTouchEvent& event) {
  if (event.points().isEmpty()) return true;
  // Further fingers are not looked at.
  const QPointF position = event.points().first().position();
  const auto pan = [&](const QPointF& movement) {
    return Tell([&](WindowClient& client) { return client.OnPan({ToPoint(position), ToPoint(movement)}); });
  };
  if (event.type() == QEvent::TouchBegin) {
    // Refused here, so that the view under the finger can have it.
    if (childAt(position.toPoint())) return false;
    // Still undecided: the client hears nothing until the finger moves far enough or lifts.
    touch_ = kTouched;
    touch_point_ = position;
    return true;
  }
  if (event.type() == QEvent::TouchUpdate) {
    const QPointF movement = position - touch_point_;
    if (touch_ == kTouched) {
      if (movement.manhattanLength() < QApplication::startDragDistance()) return true;
      // A pan by nothing is the question whether the client pans at all. If not, the press is made
      // up for where the finger first touched, so a drag starts at the right thing.
      touch_ = pan({}) ? kPanning : kAsMouse;
      if (touch_ == kAsMouse) TouchAsMouse(QEvent::MouseButtonPress, touch_point_);
    }
    if (touch_ == kPanning) {
      // Whole pixels only; the rest counts the next time.
      const QPoint whole = movement.toPoint();
      // Of a movement of 2.4 the client gets 2 and the point moves by 2, which leaves 0.4 for the
      // next event.
      touch_point_ += whole;
      if (!whole.isNull()) pan(whole);
    } else {
      TouchAsMouse(QEvent::MouseMove, position);
    }
  } else if (touch_ != kPanning) {
    // A finger lifted before any decision is a click, press and release at one place. After a
    // cancelled touch the release comes alone, and mouseReleaseEvent drops it if nothing was
    // pressed.
    if (touch_ == kTouched && event.type() == QEvent::TouchEnd) TouchAsMouse(QEvent::MouseButtonPress, position);
    TouchAsMouse(QEvent::MouseButtonRelease, position);
  }
  return true;
}

void NativeWindow::TouchAsMouse(QEvent::Type type, const QPointF& position) {
  // Filled as Qt does it: a move names no button, and a release no longer counts its own as held.
  const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
  const Qt::MouseButtons held = type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton;
  QMouseEvent event(type, position, position, mapToGlobal(position), button, held,
                    QGuiApplication::keyboardModifiers());
  // Sent straight to the widget, so it passes the mouse handlers before this returns but not the
  // filter on the native window.
  QCoreApplication::sendEvent(this, &event);
}

void NativeWindow::dragEnterEvent(QDragEnterEvent* event) {
  event->accept();  // a move follows at once, and decides
}

void NativeWindow::dragMoveEvent(QDragMoveEvent* event) {
  // Lives only during this call, so the client must not keep the pointer it gets in the event.
  const OfferedData data(event->mimeData());
  const DragEvent drag = {&data, ToPoint(event->position()), ToPoint(mapToGlobal(event->position())),
                          ToModifiers(event->modifiers())};
  const DropEffect effect = Tell([&](WindowClient& client) { return client.OnDragOver(drag); });
  event->setDropAction(ToAction(effect, event->possibleActions()));
  // Asked anew with each move, so one place in the window can accept what another refuses.
  event->setAccepted(effect != DropEffect::kNone);
}

void NativeWindow::dragLeaveEvent(QDragLeaveEvent*) {
  Tell([](WindowClient& client) { client.OnDragLeave(); });
}

void NativeWindow::dropEvent(QDropEvent* event) {
  const OfferedData data(event->mimeData());
  const DragEvent drag = {&data, ToPoint(event->position()), ToPoint(mapToGlobal(event->position())),
                          ToModifiers(event->modifiers())};
  const DropEffect effect = Tell([&](WindowClient& client) { return client.OnDrop(drag); });
  // The source learns from this action what became of its data, so it must reflect the answer to
  // the drop itself and not to the last move.
  event->setDropAction(ToAction(effect, event->possibleActions()));
  event->setAccepted(effect != DropEffect::kNone);
}

}  // namespace platform
