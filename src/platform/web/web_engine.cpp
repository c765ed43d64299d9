#include "platform/web/web_engine.h"

#include <unistd.h>

#include <QCoreApplication>
#include <QFileInfo>
#include <QLibraryInfo>
#include <QNetworkProxy>
#include <QQuickWindow>
#include <QWebEngineUrlScheme>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/web/engine.h"
#include "platform/web/save_page.h"
#include "platform/window/qt_window.h"

namespace platform::web {

namespace {

constexpr char kFlags[] = "QTWEBENGINE_CHROMIUM_FLAGS";

// The engine ends the whole process when it cannot start. What it stumbles over is looked at before.
bool CanStart() {
  QString program = qEnvironmentVariable("QTWEBENGINEPROCESS_PATH");
  if (program.isEmpty()) {
    program = QLibraryInfo::path(QLibraryInfo::LibraryExecutablesPath) + QStringLiteral("/QtWebEngineProcess");
  }
  if (!QFileInfo(program).isExecutable()) {
    LOG(ERROR) << "No browser: " << program.toStdString() << " is missing";
    return false;
  }
  if (geteuid() == 0 && !qEnvironmentVariableIntValue("QTWEBENGINE_DISABLE_SANDBOX")) {
    LOG(ERROR) << "No browser: it does not run as root";
    return false;
  }
  return true;
}

}  // namespace

internal::Engine& internal::GetEngine() {
  static auto* engine = new Engine;
  return *engine;
}

void RegisterScheme(const std::string& scheme) {
  internal::GetEngine().scheme = scheme;
  QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
  // Neither secure nor local: pages of such schemes may not show pictures that a mail takes from http.
  QWebEngineUrlScheme registered(QByteArray::fromStdString(scheme));
  registered.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  registered.setFlags(QWebEngineUrlScheme::CorsEnabled);
  QWebEngineUrlScheme::registerScheme(registered);
}

bool StartEngine(const EngineOptions& options) {
  internal::Engine& engine = internal::GetEngine();
  if (engine.own_profile) return true;
  if (!CanStart()) return false;
  engine.options = options;
  SetProxy(engine.proxy);
  if (!options.dictionary_folder.empty()) {
    qputenv("QTWEBENGINE_DICTIONARIES_PATH", QByteArray::fromStdString(options.dictionary_folder));
  }

  const QByteArray user_flags = qgetenv(kFlags);
  QByteArray flags = user_flags;
  if (!CommandLine::ForProcess().Has("no-render-process-limit")) flags += " --renderer-process-limit=1";
  if (!options.gpu) {
    flags += " --disable-gpu";
    // Else every window that holds a view is painted through OpenGL.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
  }
  // Read when the first profile is made. Programs that we start later must not inherit them.
  qputenv(kFlags, flags);
  engine.own_profile = internal::MakeOwnProfile();
  if (user_flags.isNull()) {
    qunsetenv(kFlags);
  } else {
    qputenv(kFlags, user_flags);
  }
  return true;
}

void StopEngine() {
  if (!internal::GetEngine().own_profile) return;
  DeleteDestroyedWindows();
  internal::CloseViews();
  internal::EndPrints();
  internal::GetEngine().own_profile.reset();
  internal::DeleteProfiles();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // what the engine left for the loop
}

bool SetProxy(const WebProxy& proxy) {
  internal::GetEngine().proxy = proxy;
  if (proxy.kind == WebProxy::kNone) {
    QNetworkProxyFactory::setUseSystemConfiguration(true);
    return true;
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
  if (!known) LOG(WARNING) << "Web pages cannot use a SOCKS 4 proxy";
  return known;
}

std::string PlainUserAgent() {
  return std::string("Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/") +
         qWebEngineChromiumVersion() + " Safari/537.36";
}

}  // namespace platform::web
