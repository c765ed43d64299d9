#include <QApplication>
#include <QPointer>
#include <QTimer>
#include <QWebEngineHistory>
#include <QWebEngineLoadingInfo>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineView>

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/weak.h"
#include "platform/web/browser/engine.h"
#include "platform/web/browser/page.h"
#include "platform/web/browser/page_view.h"
#include "platform/web/browser/renderer_watch.h"
#include "platform/web/browser/save_page.h"
#include "platform/web/browser/script_channel.h"
#include "platform/window/qt_window.h"

namespace platform::web {

namespace {

constexpr int kAborted = -3;  // the net error of a load that was stopped or led nowhere

std::string ToText(const QUrl& url) {
  return url.toString(QUrl::FullyEncoded).toStdString();
}

// How each view closes that is still open.
std::map<const void*, std::function<void()>>& GetOpenViews() {
  static auto* views = new std::map<const void*, std::function<void()>>;
  return *views;
}

class View final : public WebView {
 public:
  View(WindowId parent, WebViewClient* client, const WebViewOptions& options);
  ~View() override;

  void Load(const std::string& url) override;
  void Reload() override;
  void Stop() override;
  bool CanGoBack() const override;
  void GoBack() override;
  void RunScript(const std::string& script, ScriptResult done) override;
  void SetRect(const Rect& rect) override;
  Rect ScreenRect() const override;
  void SetVisible(bool visible) override;
  void SetInputEnabled(bool enabled) override;
  void HoldKeys(bool hold) override;
  void SetCovered(bool covered) override;
  void Focus() override;
  void SetZoom(double factor) override;
  void Edit(EditCommand command) override;
  void ReplaceMisspelling(const std::string& word) override;
  void Print(std::function<bool()> may_print, std::function<void(bool)> done) override;
  void PrintToPdf(const std::string& path, std::function<void(bool)> done) override;
  void Download(const std::string& url, const std::string& path, std::function<void(bool)> done) override;

 private:
  // Null: no engine runs, or the view has closed. The widget goes with the window.
  QWebEnginePage* page() const { return view_ ? view_->page().get() : nullptr; }
  QWebEngineView* widget() const { return view_ ? view_->widget() : nullptr; }

  // Makes of `done` what the engine may call late or never: when the view closes or the source of the result dies, it
  // has got its "failed".
  enum Source { kScript, kRenderer, kNetwork };
  std::function<void(bool)> Expect(Source source, std::function<void(bool)> done);
  std::function<void(bool)> ExpectPaper(std::function<void(bool)> done);

  struct Pending {
    Source source;
    int64_t load;  // that was the last one
    ScriptResult done;
  };

  void Close();
  // The engine does not always tell of the load that brings a new renderer.
  bool HasFailed(Source source) const {
    return !page() || (source != kNetwork && renderer_gone_ && page()->renderProcessPid() == 0);
  }
  int64_t Add(Source source, ScriptResult done);
  void Finish(int64_t id, bool ok, const std::string& text);
  void Fail(const std::function<bool(const Pending&)>& which);

  void OnLoading(const QWebEngineLoadingInfo& info);
  void FailScriptsBefore(int64_t load);
  void RepairChannel();
  void Watch(QWebEnginePage* page);
  void ReplacePage();
  void RememberFocus();
  void OnRendererGone();

  const unsigned world_;
  const bool has_channel_;
  WebViewOptions options_;
  internal::Listener listener_;
  internal::PageViewPtr view_;
  std::map<int64_t, Pending> pending_;
  int64_t last_id_ = 0, load_ = 0;
  double zoom_ = 1;
  std::string asked_;  // address of the load that has not ended; "": none
  bool asked_began_ = false;
  int repairs_ = 0;
  bool renderer_gone_ = false, closed_ = false;
  QPointer<QWidget> focus_elsewhere_;  // when the renderer was lost
  std::optional<internal::RendererWatch> watch_;
  WeakBinder weak_;
};

View::View(WindowId parent, WebViewClient* client, const WebViewOptions& options)
    : world_(internal::GetScriptWorld(options.channel)),
      has_channel_(options.channel == WebViewOptions::kPage),
      options_(options),
      listener_(client) {
  GetOpenViews()[this] = [this] { Close(); };
  QWidget* window = GetWidget(parent);
  // While the engine ends there is no own profile, and the others are about to go.
  const std::shared_ptr<WebProfile> own = WebProfile::Own();
  const internal::PagePtr page = internal::MakePage(own && options.profile ? options.profile : own, listener_, options);
  if (!page || !window) {
    LOG(ERROR) << "No web view without " << (window ? "the engine" : "a window");
    return;
  }
  view_ = std::make_shared<internal::PageView>(window, page, listener_);
  Watch(page.get());
}

void View::Watch(QWebEnginePage* page) {
  // What is written is worth waiting for; a mail can be read as text. But one with a table of many thousand rows takes
  // three seconds, and twice as long where other programs fill the processor's caches.
  const bool shows_mails = options_.profile && options_.profile == internal::GetEngine().mail_profile;
  watch_.emplace(page, world_, shows_mails ? 8 : 10);
  QObject::connect(page, &QWebEnginePage::loadingChanged, page,
                   weak_.Bind([this](const QWebEngineLoadingInfo& info) { OnLoading(info); }));
  QObject::connect(page, &QWebEnginePage::renderProcessTerminated, page,
                   weak_.Bind([this](auto...) { OnRendererGone(); }));
}

View::~View() {
  Close();
  GetOpenViews().erase(this);
}

void View::Close() {
  closed_ = true;
  weak_.Invalidate();
  Fail([](const Pending&) { return true; });  // who hears of it may ask the page again
  watch_.reset();
  listener_.Close();
  if (view_.use_count() > 1) view_->LeaveWindow();  // it is being printed
  view_.reset();
  options_.profile.reset();  // the engine may end before this
}

int64_t View::Add(Source source, ScriptResult done) {
  if (closed_) {  // asked for by a result that closing has just answered
    TaskRunner::Current()->Post([done = std::move(done)] { done(false, {}); });
    return 0;
  }
  const int64_t id = ++last_id_;
  pending_.emplace(id, Pending{source, load_, std::move(done)});
  if (HasFailed(source)) TaskRunner::Current()->Post(weak_.Bind([this, id] { Finish(id, false, {}); }));
  return id;
}

void View::Finish(int64_t id, bool ok, const std::string& text) {
  if (auto node = pending_.extract(id)) node.mapped().done(ok, text);
}

void View::Fail(const std::function<bool(const Pending&)>& which) {
  std::vector<int64_t> ids;
  for (const auto& [id, pending] : pending_) {
    if (which(pending)) ids.push_back(id);
  }
  for (int64_t id : ids) Finish(id, false, {});
}

std::function<void(bool)> View::Expect(Source source, std::function<void(bool)> done) {
  const int64_t id = Add(source, [done = std::move(done)](bool ok, const std::string&) {
    if (done) done(ok);
  });
  return weak_.Bind([this, id](bool ok) { Finish(id, ok, {}); });
}

// The renderer lays out all sheets at once.
std::function<void(bool)> View::ExpectPaper(std::function<void(bool)> done) {
  return Expect(kRenderer, [done = std::move(done), busy = std::make_shared<internal::BusyRenderers>()](bool ok) {
    if (done) done(ok);
  });
}

void View::RunScript(const std::string& script, ScriptResult done) {
  const int64_t id = Add(
      kScript, done ? std::move(done) : [](bool, const std::string&) {});
  if (HasFailed(kScript)) return;
  watch_->Attend();
  page()->runJavaScript(QString::fromStdString(script), world_, weak_.Bind([this, id](const QVariant& value) {
    const bool is_text = value.typeId() == QMetaType::QString;
    Finish(id, is_text, is_text ? value.toString().toStdString() : std::string());
  }));
}

void View::SetZoom(double factor) {
  zoom_ = factor;
  if (page()) page()->setZoomFactor(factor);
}

void View::OnLoading(const QWebEngineLoadingInfo& info) {
  const std::string url = ToText(info.url());
  if (info.status() == QWebEngineLoadingInfo::LoadStartedStatus) {
    ++load_;
    asked_began_ = true;
    renderer_gone_ = false;
    listener_->OnLoadStart(url);
    return;
  }
  if (asked_began_ || url == asked_) asked_.clear();
  SetZoom(zoom_);  // each renderer begins with its own
  if (info.status() == QWebEngineLoadingInfo::LoadStoppedStatus || info.errorCode() == kAborted) {
    // A link that was refused leads nowhere, and the scripts of the document go on. Those of one that has gone are
    // known by a later script that is answered before them.
    page()->runJavaScript(QStringLiteral("0"), world_,
                          weak_.Bind([this, load = load_](const QVariant&) { FailScriptsBefore(load); }));
  } else {
    FailScriptsBefore(load_);
  }
  if (info.status() == QWebEngineLoadingInfo::LoadStoppedStatus) {
    listener_->OnLoadError(url, kAborted, info.errorString().toStdString());
  } else if (info.status() == QWebEngineLoadingInfo::LoadFailedStatus &&
             info.errorDomain() != QWebEngineLoadingInfo::HttpStatusCodeDomain) {
    listener_->OnLoadError(url, info.errorCode(), info.errorString().toStdString());
  } else {
    // A new renderer takes the keys from where the user is.
    if (QWidget* const focused = std::exchange(focus_elsewhere_, nullptr)) {
      if (widget() && widget()->isActiveWindow()) focused->activateWindow();  // such as the find bar
      focused->setFocus();
    }
    RepairChannel();
    listener_->OnLoadEnd(url, info.errorCode());
  }
}

// A renderer that starts while the machine is busy may never get the script of the channel, without which its pages are
// deaf.
void View::RepairChannel() {
  constexpr int kQuickRepairs = 2, kMostRepairs = 8, kPauseMs = 500;
  if (!has_channel_) return;
  // This can reach the next document already, which gets its channel a moment after it has begun, and is asked itself
  // at its end.
  const QString is_deaf = QStringLiteral(
                              "document.readyState === 'complete' && location.protocol === '%1:' && "
                              "!window.appHostRequest")
                              .arg(QString::fromStdString(internal::GetSettings().scheme));
  page()->runJavaScript(is_deaf, world_, weak_.Bind([this, load = load_](const QVariant& deaf) {
    if (load != load_) return;
    if (!deaf.toBool()) {
      repairs_ = 0;
    } else if (++repairs_ <= kMostRepairs) {
      LOG(WARNING) << "A page has no channel and is loaded again";
      QWebEngineScriptCollection& scripts = page()->scripts();
      const QList<QWebEngineScript> known = scripts.toList();
      scripts.clear();
      scripts.insert(known);  // sends them
      if (repairs_ <= kQuickRepairs) return Reload();
      QTimer::singleShot(repairs_ == kQuickRepairs + 1 ? 0 : kPauseMs, widget(), weak_.Bind([this, load] {
        if (load == load_) ReplacePage();
      }));
    }
  }));
}

// The engine knows frames by their addresses, and may go on sending the scripts of a new one to a dead one that lay
// there. The next page lies elsewhere.
void View::ReplacePage() {
  const std::shared_ptr<WebProfile> own = WebProfile::Own();
  const internal::PagePtr next =
      internal::MakePage(own && options_.profile ? options_.profile : own, listener_, options_);
  if (!next || !page()) return;
  const std::string url = asked_.empty() ? ToText(page()->url()) : asked_;
  Fail([](const Pending& pending) { return pending.source != kNetwork; });
  if (!page()) return;  // closed by one who has heard of it
  watch_.reset();
  RememberFocus();
  view_->SetPage(next);
  Watch(next.get());
  Load(url);
}

// A script of a document before is answered by now, or its frame went without an answer.
void View::FailScriptsBefore(int64_t load) {
  Fail([load](const Pending& pending) { return pending.source == kScript && pending.load < load; });
}

// In a web view it is in a widget that lives as long as the renderer, which may be the one that has ended.
void View::RememberFocus() {
  QWidget* focused = QApplication::focusWidget();
  for (QWidget* above = focused; above; above = above->parentWidget()) {
    if (qobject_cast<QWebEngineView*>(above)) focused = above;
  }
  focus_elsewhere_ = focused != widget() ? focused : nullptr;
}

void View::OnRendererGone() {
  renderer_gone_ = true;
  RememberFocus();
  LOG(ERROR) << "The renderer of a web view has ended";
  Fail([](const Pending& pending) { return pending.source != kNetwork; });
  listener_->OnRendererGone(watch_->HasEndedRenderer());
}

void View::Load(const std::string& url) {
  if (!page()) return;
  // A load that was under way when the renderer died has not ended for the engine, and would hide the start of this.
  if (renderer_gone_) page()->triggerAction(QWebEnginePage::Stop);
  asked_ = url;
  asked_began_ = false;
  watch_->Attend();
  page()->load(QUrl(QString::fromStdString(url)));
}

// While a page is on its way, the engine would give it up and load the one before again.
void View::Reload() {
  if (!asked_.empty()) return Load(std::string(asked_));
  if (page()) page()->triggerAction(QWebEnginePage::Reload);
}

void View::Stop() {
  if (page()) page()->triggerAction(QWebEnginePage::Stop);
}

bool View::CanGoBack() const {
  return page() && page()->history()->canGoBack();
}

void View::GoBack() {
  if (page()) page()->triggerAction(QWebEnginePage::Back);
}

void View::SetRect(const Rect& rect) {
  if (widget()) widget()->setGeometry(rect.left, rect.top, rect.width(), rect.height());
}

Rect View::ScreenRect() const {
  if (!widget()) return {};
  const QPoint corner = widget()->mapToGlobal(QPoint());
  return {corner.x(), corner.y(), corner.x() + widget()->width(), corner.y() + widget()->height()};
}

void View::SetVisible(bool visible) {
  if (widget()) widget()->setVisible(visible);
}

void View::SetInputEnabled(bool enabled) {
  if (view_) view_->SetInputEnabled(enabled);
}

void View::HoldKeys(bool hold) {
  if (view_) view_->HoldKeys(hold);
}

void View::SetCovered(bool covered) {
  if (view_) view_->SetCovered(covered, QColor(QRgb(options_.background)));
}

void View::Focus() {
  if (widget()) widget()->setFocus();
}

void View::Edit(EditCommand command) {
  if (!page()) return;
  static const std::map<EditCommand, QWebEnginePage::WebAction> actions = {
      {EditCommand::kCopy, QWebEnginePage::Copy},
      {EditCommand::kCut, QWebEnginePage::Cut},
      {EditCommand::kPaste, QWebEnginePage::Paste},
      {EditCommand::kPastePlain, QWebEnginePage::PasteAndMatchStyle},
      {EditCommand::kSelectAll, QWebEnginePage::SelectAll},
      {EditCommand::kUndo, QWebEnginePage::Undo},
      {EditCommand::kRedo, QWebEnginePage::Redo},
      {EditCommand::kCopyLink, QWebEnginePage::CopyLinkToClipboard},
      {EditCommand::kCopyImage, QWebEnginePage::CopyImageToClipboard}};
  if (command == EditCommand::kDelete) {
    RunScript("document.execCommand('delete')", {});  // the engine has no command for it
  } else {
    page()->triggerAction(actions.at(command));
  }
}

void View::ReplaceMisspelling(const std::string& word) {
  if (page()) page()->replaceMisspelledWord(QString::fromStdString(word));
}

void View::Print(std::function<bool()> may_print, std::function<void(bool)> done) {
  const auto busy = std::make_shared<std::optional<internal::BusyRenderers>>();  // not while a printer is chosen
  auto finish = Expect(kRenderer, [this, busy, done = std::move(done)](bool ok) {
    const bool has_begun = busy->has_value();
    busy->reset();
    if (has_begun && renderer_gone_) listener_->OnPrintFailed();
    if (done) done(ok);
  });
  const std::function<void()> attend = weak_.Bind([this] {
    if (watch_) watch_->Attend();
  });
  const auto begin = [busy, attend, may_print = std::move(may_print)] {
    if (!may_print()) return false;
    busy->emplace();
    attend();
    return true;
  };
  if (widget()) internal::PrintPage(view_, begin, weak_.Bind([this] { listener_->OnPrintFailed(); }), finish);
}

void View::PrintToPdf(const std::string& path, std::function<void(bool)> done) {
  auto finish = ExpectPaper(std::move(done));
  if (page()) internal::SavePageAsPdf(view_->page(), path, finish);
}

void View::Download(const std::string& url, const std::string& path, std::function<void(bool)> done) {
  auto finish = Expect(kNetwork, std::move(done));
  if (page()) internal::DownloadTo(page(), url, path, finish);
}

}  // namespace

std::unique_ptr<WebView> internal::MakeView(WindowId parent, WebViewClient* client, const WebViewOptions& options) {
  return std::make_unique<View>(parent, client, options);
}

void internal::CloseViews() {
  for (const auto& [view, close] : std::map(GetOpenViews())) {
    if (!GetOpenViews().contains(view)) continue;  // closing one may delete others
    LOG(ERROR) << "A web view was left open";
    close();
  }
}

}  // namespace platform::web
