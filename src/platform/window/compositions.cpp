#include "platform/window/compositions.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <utility>

namespace platform {
namespace {

bool is_shown = false;

// The page of a view is no widget: its events pass the application alone.
class Watch final : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject* target, QEvent* event) override {
    // An input method's own list is no widget.
    if (event->type() == QEvent::MouseButtonPress && target->isWidgetType()) FinishComposition();
    if (event->type() != QEvent::InputMethod) return false;
    const auto& input = *static_cast<QInputMethodEvent*>(event);
    const bool was_shown = std::exchange(is_shown, !input.preeditString().isEmpty());
    if (was_shown && !is_shown && input.commitString().isEmpty()) {
      QMetaObject::invokeMethod(QGuiApplication::inputMethod(), &QInputMethod::reset, Qt::QueuedConnection);
    }
    return false;
  }
};

}  // namespace

void WatchCompositions() {
  qApp->installEventFilter(new Watch(qApp));
}

void FinishComposition() {
  if (!std::exchange(is_shown, false)) return;
  // IBus makes it text at the first, Fcitx at the second.
  QGuiApplication::inputMethod()->commit();
  QGuiApplication::inputMethod()->reset();
}

}  // namespace platform
