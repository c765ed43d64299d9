#include "platform/web/browser/engine.h"

#include <QCoreApplication>
#include <QNetworkProxy>
#include <QQuickWindow>
#include <QWebEngineUrlScheme>

#include "platform/base/command_line.h"
#include "platform/web/browser/save_page.h"
#include "platform/window/qt_window.h"

namespace platform::web {

namespace {

constexpr char kFlags[] = "QTWEBENGINE_CHROMIUM_FLAGS";

class Module final : public internal::BrowserModule {
 public:
  Module();
  void Start(const EngineOptions& options) override;
  void Stop() override;
  void ApplyProxy() override;
  std::string GetPlainUserAgent() const override;
  std::shared_ptr<WebProfile> GetOwnProfile() const override { return internal::GetEngine().own_profile; }
  std::shared_ptr<WebProfile> GetMailProfile() override;
  std::shared_ptr<WebProfile> MakePrivateProfile(const std::string& user_agent) override {
    return internal::MakePrivateProfile(user_agent);
  }
  std::unique_ptr<WebView> MakeView(WindowId parent, WebViewClient* client, const WebViewOptions& options) override {
    return internal::MakeView(parent, client, options);
  }
};

Module::Module() {
  const std::string& scheme = internal::GetSettings().scheme;
  if (scheme.empty()) return;
  // Neither secure nor local: pages of such schemes may not show pictures that a mail takes from http.
  QWebEngineUrlScheme registered(QByteArray::fromStdString(scheme));
  registered.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  registered.setFlags(QWebEngineUrlScheme::CorsEnabled);
  QWebEngineUrlScheme::registerScheme(registered);
}

void Module::Start(const EngineOptions& options) {
  internal::Engine& engine = internal::GetEngine();
  if (engine.own_profile) return;
  engine.options = options;
  ApplyProxy();
  if (!options.dictionary_folder.empty()) {
    qputenv("QTWEBENGINE_DICTIONARIES_PATH", QByteArray::fromStdString(options.dictionary_folder));
  }

  const QByteArray user_flags = qgetenv(kFlags);
  QByteArray flags = user_flags;
  if (!CommandLine::ForProcess().Has("no-render-process-limit")) flags += " --renderer-process-limit=1";
  flags += " --js-flags=--expose-gc-as=collectGarbage";  // for pages of ours that have left much behind
  if (!options.gpu) {
    flags += " --disable-gpu";
    // Else every window that holds a view is painted through OpenGL.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
  }
  // Read when the first profile is made. Programs that we start later must not inherit them.
  qputenv(kFlags, flags);
  engine.own_profile = internal::MakeOwnProfile("own");
  if (user_flags.isNull()) {
    qunsetenv(kFlags);
  } else {
    qputenv(kFlags, user_flags);
  }
}

std::shared_ptr<WebProfile> Module::GetMailProfile() {
  std::shared_ptr<WebProfile>& profile = internal::GetEngine().mail_profile;
  if (!profile && internal::GetEngine().own_profile) profile = internal::MakeOwnProfile("mails");
  return profile;
}

void Module::Stop() {
  if (!internal::GetEngine().own_profile) return;
  DeleteDestroyedWindows();
  internal::CloseViews();
  internal::EndPrints();
  internal::GetEngine().own_profile.reset();
  internal::GetEngine().mail_profile.reset();
  internal::DeleteProfiles();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // what the engine left for the loop
}

void Module::ApplyProxy() {
  const WebProxy& proxy = internal::GetSettings().proxy;
  if (proxy.kind == WebProxy::kNone) {
    QNetworkProxyFactory::setUseSystemConfiguration(true);
    return;
  }
  const bool known = proxy.kind != WebProxy::kSocks4;
  QNetworkProxyFactory::setUseSystemConfiguration(false);
  QNetworkProxy chosen(proxy.kind == WebProxy::kHttp ? QNetworkProxy::HttpProxy : QNetworkProxy::Socks5Proxy);
  // No name ends in "invalid": nothing gets out past a proxy that the engine cannot use.
  chosen.setHostName(known ? QString::fromStdString(proxy.host) : QStringLiteral("proxy.invalid"));
  chosen.setPort(known ? proxy.port : 1);
  chosen.setUser(QString::fromStdString(proxy.user));
  chosen.setPassword(QString::fromStdString(proxy.password));
  QNetworkProxy::setApplicationProxy(chosen);
}

std::string Module::GetPlainUserAgent() const {
  return std::string("Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/") +
         qWebEngineChromiumVersion() + " Safari/537.36";
}

}  // namespace

internal::Engine& internal::GetEngine() {
  static auto* engine = new Engine;
  return *engine;
}

internal::BrowserModule* internal::QXMakeBrowserModule() {
  return new Module;
}

}  // namespace platform::web
