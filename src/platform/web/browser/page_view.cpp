#include "platform/web/browser/page_view.h"

#include <QAbstractEventDispatcher>
#include <QDragEnterEvent>
#include <QGuiApplication>
#include <QInputMethod>
#include <QMimeData>
#include <QPointer>
#include <QWebEngineContextMenuRequest>
#include <QWebEnginePage>
#include <QWebEngineView>
#include <algorithm>

#include "platform/window/keys.h"

namespace platform::web::internal {

namespace {

constexpr qsizetype kMostSuggestions = 5;

bool IsInput(QEvent::Type type) {
  switch (type) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::HoverEnter:
    case QEvent::HoverMove:
    case QEvent::Wheel:
    case QEvent::TouchBegin:
    case QEvent::TouchUpdate:
    case QEvent::TouchEnd:
    case QEvent::NativeGesture:
    case QEvent::ContextMenu:
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
    case QEvent::InputMethod:
      return true;
    default:
      return false;
  }
}

WheelEvent ToWheelEvent(const QWheelEvent& event) {
  const QPoint position = event.position().toPoint(), screen = event.globalPosition().toPoint();
  return {
      event.angleDelta().y(), {position.x(), position.y()}, {screen.x(), screen.y()}, ToModifiers(event.modifiers())};
}

std::vector<std::string> GetLocalFiles(const QMimeData* data) {
  std::vector<std::string> paths;
  for (const QUrl& url : data->urls()) {
    if (url.isLocalFile()) paths.push_back(url.toLocalFile().toStdString());
  }
  return paths;
}

}  // namespace

class PageView::Widget : public QWebEngineView {
 public:
  Widget(QWidget* parent, QWebEnginePage* page, const Listener& listener)
      : QWebEngineView(page, parent), listener_(listener) {
    WatchInput();
    connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, this, &Widget::DrawAtOnce);
    connect(qApp, &QGuiApplication::focusWindowChanged, this, &Widget::TakeFocusAgain);
  }

  void set_input_enabled(bool enabled) { input_enabled_ = enabled; }

  // The engine may tell an input method that the page takes text only a moment after the keys are let go. One that asks
  // before, as some do with each key, must not hear no: it would end its word, and the next keys would overtake that.
  void HoldKeys(bool hold) {
    holds_keys_ = hold;
    awaits_text_ |= hold;
    if (hold) return QGuiApplication::inputMethod()->update(Qt::ImEnabled);
    for (const std::unique_ptr<QEvent>& held : std::exchange(held_keys_, {})) {
      if (input_ && held->type() == QEvent::KeyPress) AnnounceKey(static_cast<const QKeyEvent&>(*held));
      if (input_) static_cast<QObject*>(input_)->event(held.get());  // past this filter
    }
  }

  // A page that is hidden in another way would lose the keys, and draw nothing until it is seen.
  void SetCovered(bool covered, const QColor& color) {
    if (!covered) return delete cover_;
    if (cover_) return;
    cover_ = new QWidget(this);
    cover_->setAutoFillBackground(true);
    cover_->setPalette(color);
    cover_->setGeometry(rect());
    cover_->show();
  }

 protected:
  // The engine makes a new widget for its input whenever it changes the renderer.
  bool event(QEvent* event) override {
    const bool is_key = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    if (!input_ && is_key && holds_keys_ && TakesKey(*static_cast<QKeyEvent*>(event))) return true;
    const bool taken = QWebEngineView::event(event);
    WatchInput();
    // A title of a stranger may be endless, and Qt lays out all of it.
    constexpr qsizetype kMostOfTip = 2000;
    if (event->type() == QEvent::ToolTipChange && toolTip().size() > kMostOfTip) setToolTip(toolTip().left(kMostOfTip));
    return taken;
  }

  bool eventFilter(QObject* object, QEvent* event) override {
    if (object != input_) return false;
    if (IsInput(event->type()) && !input_enabled_) {
      event->accept();
      return true;
    }
    switch (event->type()) {
      // Comes before each key. From this alone the engine learns that one cuts, copies, pastes or moves the caret, and
      // it does so with the next key that it gets, whichever that is. So it hears of it when the key is not the
      // client's.
      case QEvent::ShortcutOverride:
        event->accept();
        return true;
      case QEvent::KeyPress:
      case QEvent::KeyRelease: {
        const QKeyEvent& key = *static_cast<QKeyEvent*>(event);
        if (TakesKey(key)) return true;
        if (input_ && key.type() == QEvent::KeyPress) AnnounceKey(key);
        return false;
      }
      // An input method leaves the keys alone where there is no text, and there is none yet.
      case QEvent::InputMethodQuery:
        awaits_text_ &= holds_keys_ || !input_->testAttribute(Qt::WA_InputMethodEnabled);
        if (!awaits_text_) return false;
        static_cast<QObject*>(input_)->event(event);
        static_cast<QInputMethodQueryEvent*>(event)->setValue(Qt::ImEnabled, true);
        return true;
      case QEvent::InputMethod:
        return Holds(*event);
      case QEvent::Wheel:
        return listener_->OnWheel(ToWheelEvent(*static_cast<QWheelEvent*>(event)));
      case QEvent::FocusIn:
      case QEvent::FocusOut:
        listener_->OnFocus(event->type() == QEvent::FocusIn);
        return false;
      default:
        return false;
    }
  }

  void resizeEvent(QResizeEvent* event) override {
    QWebEngineView::resizeEvent(event);
    if (cover_) cover_->setGeometry(rect());
  }

  // Qt would lead it to the window, and where there is by chance the focus. A view that is hidden gives it up, too.
  bool focusNextPrevChild(bool next) override {
    if (!isVisible()) return QWebEngineView::focusNextPrevChild(next);
    listener_->OnTabOut(next);
    return true;
  }

  void contextMenuEvent(QContextMenuEvent*) override {
    const QWebEngineContextMenuRequest* request = lastContextMenuRequest();
    if (!request) return;
    const QPoint position = mapToGlobal(request->position());
    ContextMenuInfo info;
    info.x = position.x();
    info.y = position.y();
    info.selected_text = request->selectedText().toStdString();
    info.link_url = request->linkUrl().toString(QUrl::FullyEncoded).toStdString();
    info.link_text = request->linkText().toStdString();
    if (request->mediaType() == QWebEngineContextMenuRequest::MediaTypeImage) {
      info.image_url = request->mediaUrl().toString(QUrl::FullyEncoded).toStdString();
    }
    info.misspelled_word = request->misspelledWord().toStdString();
    for (const QString& suggestion : request->spellCheckerSuggestions().first(
             std::min(kMostSuggestions, request->spellCheckerSuggestions().size()))) {
      info.suggestions.push_back(suggestion.toStdString());
    }
    info.editable = request->isContentEditable();
    listener_->OnContextMenu(info);
  }

  // Files go to the client and never to the page, everything else to the page alone: also a picture that is moved
  // within it, to which the engine adds a file.
  void dragEnterEvent(QDragEnterEvent* event) override {
    if (!input_enabled_) return event->ignore();
    has_files_ = event->source() != this && !GetLocalFiles(event->mimeData()).empty();
    if (has_files_) return event->acceptProposedAction();
    QWebEngineView::dragEnterEvent(event);
  }
  void dragMoveEvent(QDragMoveEvent* event) override {
    if (has_files_) return event->acceptProposedAction();
    QWebEngineView::dragMoveEvent(event);
  }
  void dragLeaveEvent(QDragLeaveEvent* event) override {
    if (!has_files_) QWebEngineView::dragLeaveEvent(event);
  }
  void dropEvent(QDropEvent* event) override {
    if (!has_files_) return QWebEngineView::dropEvent(event);
    if (listener_->OnFiles(GetLocalFiles(event->mimeData()))) {
      event->acceptProposedAction();
    } else {
      event->ignore();
    }
  }

 private:
  void WatchInput() {
    if (input_ == focusProxy()) return;
    if (input_) input_->removeEventFilter(this);
    input_ = focusProxy();
    if (input_) input_->installEventFilter(this);
  }

  // The client comes first; what it leaves may have to wait for the page.
  bool TakesKey(const QKeyEvent& key) {
    return listener_->OnKey(ToKeyEvent(key, key.type() == QEvent::KeyPress)) || Holds(key);
  }

  bool Holds(const QEvent& event) {
    if (holds_keys_) held_keys_.emplace_back(event.clone());
    return holds_keys_;
  }

  void AnnounceKey(const QKeyEvent& key) {
    QKeyEvent announced(QEvent::ShortcutOverride, key.key(), key.modifiers(), key.nativeScanCode(),
                        key.nativeVirtualKey(), key.nativeModifiers(), key.text(), key.isAutoRepeat(), key.count());
    static_cast<QObject*>(input_)->event(&announced);  // past this filter
  }

  // The page takes the focus only while the desktop has given it to this window, which may hear of that a moment after
  // its widgets: when a dialog has handed it back.
  void TakeFocusAgain(const QWindow* focused) {
    if (!input_ || !input_->hasFocus() || !focused || focused != window()->windowHandle()) return;
    QFocusEvent event(QEvent::FocusIn, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(input_, &event);
  }

  // Each frame of the page waits a little for further changes. When the loop has nothing else to do, none will come.
  void DrawAtOnce() {
    constexpr int kWaitMs = 5;
    if (!input_) return;
    const auto timers = QAbstractEventDispatcher::instance()->registeredTimers(input_);
    const auto waiting = std::ranges::find(timers, kWaitMs, &QAbstractEventDispatcher::TimerInfo::interval);
    if (waiting == timers.end()) return;
    QTimerEvent event(waiting->timerId);
    QCoreApplication::sendEvent(input_, &event);
  }

  const Listener listener_;
  QPointer<QWidget> input_, cover_;
  std::vector<std::unique_ptr<QEvent>> held_keys_;
  bool input_enabled_ = true, has_files_ = false, holds_keys_ = false, awaits_text_ = false;
};

struct PageView::Held {
  QPointer<Widget> widget;
};

PageView::PageView(QWidget* window, const PagePtr& page, const Listener& listener)
    : page_(page), held_(std::make_unique<Held>(new Widget(window, page.get(), listener))) {}

PageView::~PageView() {
  delete held_->widget;
}

QWebEngineView* PageView::widget() const {
  return held_->widget;
}

void PageView::SetPage(const PagePtr& page) {
  if (held_->widget) held_->widget->setPage(page.get());
  page_ = page;
}

void PageView::SetInputEnabled(bool enabled) {
  if (held_->widget) held_->widget->set_input_enabled(enabled);
}

void PageView::HoldKeys(bool hold) {
  if (held_->widget) held_->widget->HoldKeys(hold);
}

void PageView::SetCovered(bool covered, const QColor& color) {
  if (held_->widget) held_->widget->SetCovered(covered, color);
}

void PageView::LeaveWindow() {
  if (held_->widget) held_->widget->setParent(nullptr);
}

}  // namespace platform::web::internal
