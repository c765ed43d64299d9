/*
 * Makes pages of the web engine that answer to a listener. MakePage takes the engine's profile out
 * of the shared one, puts a Page on it and adds the script channel; from then on the engine calls
 * the overrides of Page, which ask or tell the listener. Its copies in the page and in the
 * channel's callback share one client pointer, so a single Close silences them together. Console
 * errors go to the log instead, shortened and without addresses.
 */
#include "platform/web/browser/page.h"

#include <QRegularExpression>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>

#include "platform/base/log.h"
#include "platform/web/browser/engine.h"
#include "platform/web/browser/script_channel.h"

namespace platform::web {

namespace {

// Counted in QString's UTF-16 units over the whole entry, file name and line number included.
constexpr int kLogLength = 200;

// Qt also reports an address that the program itself loads as typed, hence kNative.
Navigation::Cause GetCause(QWebEnginePage::NavigationType type) {
  switch (type) {
    case QWebEnginePage::NavigationTypeLinkClicked:
      return Navigation::kLink;
    case QWebEnginePage::NavigationTypeTyped:
      return Navigation::kNative;
    case QWebEnginePage::NavigationTypeFormSubmitted:
      return Navigation::kForm;
    case QWebEnginePage::NavigationTypeBackForward:
      return Navigation::kBackForward;
    case QWebEnginePage::NavigationTypeReload:
      return Navigation::kReload;
    case QWebEnginePage::NavigationTypeRedirect:
      return Navigation::kRedirect;
    case QWebEnginePage::NavigationTypeOther:
      break;
  }
  return Navigation::kOther;
}

std::string ToText(const QUrl& url) {
  return url.toString(QUrl::FullyEncoded).toStdString();
}

// The log goes along with feedback, and what mails load is nobody's business.
QString RemoveAddresses(QString message) {
  // Needs a character right after the colon: "Refused cid:part1 now" becomes "Refused … now",
  // while "TypeError: x" stays as it is.
  static const QRegularExpression address(QStringLiteral(R"(\b[a-z][a-z0-9+.-]*:[^\s"'<>]+)"),
                                          QRegularExpression::CaseInsensitiveOption);
  return message.replace(address, QStringLiteral("…"));
}

class Page : public QWebEnginePage {
 public:
  Page(QWebEngineProfile* profile, const internal::Listener& listener, WebViewOptions::Channel channel)
      : QWebEnginePage(profile), listener_(listener), channel_(channel) {
    // The request is only reported. As nobody gives it a page to open in, no window comes of it.
    connect(this, &QWebEnginePage::newWindowRequested, this,
            [this](QWebEngineNewWindowRequest& request) { listener_->OnNewWindow(ToText(request.requestedUrl())); });
    connect(this, &QWebEnginePage::urlChanged, this,
            [this](const QUrl& url) { listener_->OnAddressChange(ToText(url)); });
    connect(this, &QWebEnginePage::loadProgress, this, [this](int percent) { listener_->OnLoadProgress(percent); });
  }

 protected:
  bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool main_frame) override {
    // Asked before the scheme is looked at, so the listener also hears of navigations that are
    // then refused: with kPage, a main frame bound for a foreign address stays where it is even
    // after a yes.
    const bool allowed = listener_->AllowNavigation({GetCause(type), ToText(url), main_frame});
    // A foreign site must never meet the channel.
    const bool foreign =
        url.scheme().toStdString() != internal::GetSettings().scheme && url != QUrl(QStringLiteral("about:blank"));
    return allowed && !(channel_ == WebViewOptions::kPage && main_frame && foreign);
  }

  // The engine's boxes stand outside of the page, so what is asked there seems to be asked by the client, and a page
  // that opens them without end holds it.
  void javaScriptAlert(const QUrl&, const QString&) override {}
  bool javaScriptPrompt(const QUrl&, const QString&, const QString&, QString*) override { return false; }
  // Page has no Q_OBJECT, so tr() looks in the context of QWebEnginePage and the comparison also
  // holds where the engine's question is translated.
  bool javaScriptConfirm(const QUrl&, const QString& message) override {
    // The engine's own question comes this way, too. A page keeps nobody.
    return message == tr("Are you sure you want to leave this page? Changes that you made may not be saved.");
  }

  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                const QString& source) override {
    if (level != ErrorMessageLevel) return;
    const QString file = QUrl(source).fileName();  // queries of login pages hold secrets
    const QString text = QStringLiteral("%1(%2) %3").arg(file).arg(line).arg(RemoveAddresses(message));
    WriteWebLog(text.left(kLogLength).toStdString());
  }

 private:
  const internal::Listener listener_;
  const WebViewOptions::Channel channel_;
};

}  // namespace

internal::PagePtr internal::MakePage(const std::shared_ptr<WebProfile>& profile, const Listener& listener,
                                     const WebViewOptions& options) {
  QWebEngineProfile* engine_profile = profile ? GetProfile(*profile) : nullptr;
  if (!engine_profile) return nullptr;
  // The deleter keeps the WebProfile until the page is deleted. DeleteProfiles empties that object
  // all the same, so pages must be gone before it runs.
  const PagePtr page(new Page(engine_profile, listener, options.channel),
                     [profile](QWebEnginePage* ended) { delete ended; });
  page->setBackgroundColor(QColor::fromRgb(options.background));
  AddScriptChannel(page.get(), options,
                   [listener](const std::string& id, const std::string& text, const ScriptQueryPtr& query) {
                     listener->OnScriptQuery(id, text, query);
                   });
  return page;
}

}  // namespace platform::web
