/*
 * Watches the application's input method events and resets the input method when the text being
 * composed vanishes without a commit.
 */
#include "platform/window/cancelled_compositions.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <utility>

namespace platform {
namespace {

// The page of a view is no widget: its events pass the application alone.
class Watch final : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::InputMethod) return false;
    const auto& input = *static_cast<QInputMethodEvent*>(event);
    // Shown "ka", then an empty preedit: with an empty commit string that is a cancel, with "か" it
    // is ordinary input.
    const bool was_shown = std::exchange(is_shown_, !input.preeditString().isEmpty());
    if (was_shown && !is_shown_ && input.commitString().isEmpty()) {
      // Queued, so the reset comes after the field has handled this event, which the filter lets
      // pass.
      QMetaObject::invokeMethod(QGuiApplication::inputMethod(), &QInputMethod::reset, Qt::QueuedConnection);
    }
    return false;
  }

  bool is_shown_ = false;
};

}  // namespace

void ForgetCancelledCompositions() {
  qApp->installEventFilter(new Watch(qApp));
}

}  // namespace platform
