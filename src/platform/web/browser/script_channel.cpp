/*
 * Carries questions from a page's scripts to native code and the answers back, over a QWebChannel.
 * A script put into each new document numbers a query and calls the host object, which notes page
 * and id as open and hands the handler a query to answer. The answer returns to the host's thread
 * and goes out as a signal, which the script matches to its callbacks. Both sides forget an id at
 * its first answer or when it is cancelled, so whatever comes later is dropped.
 */
#include "platform/web/browser/script_channel.h"

#include <QFile>
#include <QUrlQuery>
#include <QWebChannel>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <set>

#include "platform/base/task_runner.h"
#include "platform/web/browser/engine.h"

namespace platform::web {

namespace {

// Runs before every script of a document, in a function of its own after the text of QWebChannel. Ids begin anywhere,
// those of QWebChannel as well as ours, so that an answer for the document before does not fit one of this.
constexpr char16_t kBridge[] =
    uR"(
  const page = location.protocol === scheme + ':' ? new URLSearchParams(location.search).get('view') || '' : '';
  const asked = new Map();
  let last = Math.floor(Math.random() * 0x40000000);
  let waiting = [];
  let host = null;
  const send = call => host ? call() : waiting.push(call);
  window.appHostRequest = query => {
    const id = ++last;
    asked.set(id, query);
    send(() => host.request(page, id, String(query.request)));
    return id;
  };
  window.appHostRequestCancel = id => {
    if (asked.delete(id)) send(() => host.cancel(page, id));
  };
  const transport = new QWebChannel(qt.webChannelTransport, channel => {
    host = channel.objects.appHost;
    host.answer.connect((to, id, state, code, text) => {
      const query = to === page && asked.get(id);
      if (!query) return;
      asked.delete(id);
      if (state === 1) {
        if (query.onFailure) query.onFailure(code, text);
      } else if (query.onSuccess) {
        query.onSuccess(text);
      }
    });
    for (const call of waiting) call();
    waiting = null;
  });
  transport.execId = Math.floor(Math.random() * 0x40000000);
  const answer = transport.handleResponse;
  transport.handleResponse = message => {
    if (transport.execCallbacks[message.id]) answer(message);
  };
)";

// The object "appHost" of the channel. Its slots are what scripts can call.
class ScriptHost : public QObject {
  Q_OBJECT

 public:
  ScriptHost(QWebEnginePage* page, internal::ScriptQueryHandler handler)
      : QObject(page), page_(page), handler_(std::move(handler)) {}

 public Q_SLOTS:
  void request(const QString& page, int id, const QString& text) {
    if (page != GetPageId()) return;  // of a document that has gone
    // Noted before the handler is called, because that may answer within the same call.
    open_.emplace(page, id);
    // May be called from another thread and after the host has ended. So it takes the host's
    // thread along, and looks at the guarded pointer only there.
    auto send = [this, self = QPointer(this), home = TaskRunner::Current(), page, id](int state, int code,
                                                                                      const std::string& answer) {
      auto task = [this, self, page, id, state, code, answer = QString::fromStdString(answer)] {
        // Erasing gives 1 just once: if id 41 is cancelled and then answered, it gives 0 and no
        // signal is sent.
        if (self && open_.erase({page, id})) Q_EMIT this->answer(page, id, state, code, answer);
      };
      if (home->IsCurrent()) {
        task();
      } else {
        home->Post(std::move(task));
      }
    };
    handler_(page.toStdString(), text.toStdString(), std::make_shared<ScriptQuery>(std::move(send)));
  }
  // The handler is not told; its answer merely finds nothing open.
  void cancel(const QString& page, int id) { open_.erase({page, id}); }

 Q_SIGNALS:
  // State 1 calls the script's onFailure with code and text, any other state its onSuccess with
  // the text alone.
  void answer(const QString& page, int id, int state, int code, const QString& text);

 private:
  // Native code gives each of its pages a number; foreign ones have none.
  QString GetPageId() const {
    // Must agree with what the script works out from its own location, or its requests are
    // ignored. With the program's scheme, an address ending in "?view=7" gives "7" on both sides;
    // with another scheme both have the empty text.
    const QUrl url = page_->url();
    if (url.scheme().toStdString() != internal::GetSettings().scheme) return QStringLiteral("");
    return QUrlQuery(url).queryItemValue(QStringLiteral("view"), QUrl::FullyDecoded);
  }

  QWebEnginePage* const page_;
  const internal::ScriptQueryHandler handler_;
  std::set<std::pair<QString, int>> open_;
};

// The order matters: the scheme comes first because the bridge reads it, then the library, then
// the bridge that uses its QWebChannel. One function encloses them, so their names stay out of the
// page's globals.
QString MakeScript(const WebViewOptions& options) {
  QFile library(QStringLiteral(":/qtwebchannel/qwebchannel.js"));
  if (!library.open(QIODevice::ReadOnly)) return {};
  const QString scheme = QString::fromStdString(internal::GetSettings().scheme);
  QString script = QStringLiteral("(() => {\nconst scheme = '") + scheme + QStringLiteral("';\n");
  // The page's own scripts would share the functions with a foreign site.
  if (options.channel == WebViewOptions::kPage) {
    // Leaves the enclosing function, so a foreign document gets neither the library nor the
    // request functions.
    script += QStringLiteral("if (location.protocol !== scheme + ':') return;\n");
  }
  script += QString::fromUtf8(library.readAll()) + QString::fromUtf16(kBridge) + QStringLiteral("})();\n");
  // Stands after the enclosing function and may send requests at once: the bridge queues them
  // until the channel is connected.
  if (options.channel == WebViewOptions::kIsolated) script += QString::fromStdString(options.isolated_script);
  return script;
}

}  // namespace

// Channel and script must both use this world, as the bridge finds the channel's transport only
// where the channel was set.
unsigned internal::GetScriptWorld(WebViewOptions::Channel channel) {
  return channel == WebViewOptions::kIsolated ? QWebEngineScript::ApplicationWorld : QWebEngineScript::MainWorld;
}

void internal::AddScriptChannel(QWebEnginePage* page, const WebViewOptions& options, ScriptQueryHandler handler) {
  if (options.channel == WebViewOptions::kNone) return;
  auto* channel = new QWebChannel(page);
  // The bridge looks the host up under this very name.
  channel->registerObject(QStringLiteral("appHost"), new ScriptHost(page, std::move(handler)));
  page->setWebChannel(channel, GetScriptWorld(options.channel));

  QWebEngineScript script;
  script.setName(QStringLiteral("appHost"));
  // Later would be too late for scripts that ask while the document is still loading.
  script.setInjectionPoint(QWebEngineScript::DocumentCreation);
  script.setWorldId(GetScriptWorld(options.channel));
  script.setSourceCode(MakeScript(options));
  page->scripts().insert(script);
}

}  // namespace platform::web

#include "script_channel.moc"
