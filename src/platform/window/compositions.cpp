#include "platform/window/compositions.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <utility>

namespace platform {
namespace {

bool is_shown = false;
bool is_hidden = false;  // it was shown, and has become no text yet

// A key that the input method leaves to the client; it may go on composing after others.
bool IsOwnKey(const QEvent& event) {
  if (event.type() != QEvent::KeyPress) return false;
  const int key = static_cast<const QKeyEvent&>(event).key();
  return key != Qt::Key_AltGr && (key < Qt::Key_Shift || key > Qt::Key_ScrollLock);
}

// The page of a view is no widget: its events pass the application alone.
class Watch final : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject* target, QEvent* event) override {
    // A window hears of a click before it moves the focus. An input method's own list is another kind of window.
    const bool is_click = event->type() == QEvent::MouseButtonPress && target->inherits("QWidgetWindow");
    if (is_click || event->type() == QEvent::FocusAboutToChange || (is_hidden && IsOwnKey(*event))) FinishComposition();
    if (event->type() != QEvent::InputMethod) return false;
    const auto& input = *static_cast<QInputMethodEvent*>(event);
    const bool was_shown = std::exchange(is_shown, !input.preeditString().isEmpty());
    is_hidden = !is_shown && input.commitString().isEmpty() && (was_shown || is_hidden);
    return false;
  }
};

}  // namespace

void WatchCompositions() {
  qApp->installEventFilter(new Watch(qApp));
}

void FinishComposition() {
  const bool was_shown = std::exchange(is_shown, false);
  if (!std::exchange(is_hidden, false) && !was_shown) return;
  // IBus makes it text at the first, Fcitx at the second.
  if (was_shown) QGuiApplication::inputMethod()->commit();
  QGuiApplication::inputMethod()->reset();
}

}  // namespace platform
