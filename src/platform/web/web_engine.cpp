/*
 * Loads the browser library when it is first needed and passes calls on to it. StartEngine only
 * checks and remembers the options; asking for a profile goes through RunEngine, which loads the
 * module and starts it with them. Scheme, proxy and handler wait in Settings, so they can be set
 * before the module is there. After StopEngine profiles are null again, though the module stays
 * loaded.
 */
#include "platform/web/web_engine.h"

#include <unistd.h>

#include <QCoreApplication>
#include <QFileInfo>
#include <QLibraryInfo>
#include <optional>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/library.h"
#include "platform/web/browser_module.h"

namespace platform::web {
namespace {

internal::BrowserModule* module = nullptr;  // null: not loaded
std::optional<EngineOptions> started;       // from StartEngine until StopEngine

std::string GetModuleFile() {
  return JoinPath(GetKnownFolder(KnownFolder::kLibrary), "libquorvane_web.so");
}

// The engine ends the whole process when it cannot start. What it stumbles over is looked at before.
bool CanStart() {
  // The address of the weak function is null unless the module is linked in, and only then is the
  // file needed.
  if (!&internal::QXMakeBrowserModule && !PathExists(GetModuleFile())) {
    LOG(ERROR) << "No browser: " << GetModuleFile() << " is missing";
    return false;
  }
  QString program = qEnvironmentVariable("QTWEBENGINEPROCESS_PATH");
  if (program.isEmpty()) {
    program = QLibraryInfo::path(QLibraryInfo::LibraryExecutablesPath) + QStringLiteral("/QtWebEngineProcess");
  }
  if (!QFileInfo(program).isExecutable()) {
    LOG(ERROR) << "No browser: " << program.toStdString() << " is missing";
    return false;
  }
  if (IsRefusedToRoot()) {
    LOG(ERROR) << "No browser: it does not run as root";
    return false;
  }
  return true;
}

bool LoadModule() {
  if (module) return true;
  auto* make = &internal::QXMakeBrowserModule;
  // When loading fails `module` stays null, so the next call tries again.
  if (!make) make = reinterpret_cast<decltype(make)>(LoadFunction(GetModuleFile(), "QXMakeBrowserModule"));
  if (make) module = make();
  return module != nullptr;
}

// False: no engine runs. Its start holds this thread up for some tenths of a second, so what a click has changed is
// painted before.
bool RunEngine() {
  if (!started) return false;
  // Only update requests are sent early; other posted events keep their turn.
  if (!module) QCoreApplication::sendPostedEvents(nullptr, QEvent::UpdateRequest);
  if (!LoadModule()) return false;
  // Reached for each profile that is asked for, and relies on Start doing nothing while the engine
  // runs.
  module->Start(*started);
  return true;
}

}  // namespace

internal::Settings& internal::GetSettings() {
  static auto* settings = new Settings;
  return *settings;
}

void RegisterScheme(const std::string& scheme) {
  internal::GetSettings().scheme = scheme;
  // Qt WebEngine needs shared contexts, and Qt wants this set before the application object is
  // made.
  QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
}

void SetSchemeHandler(std::function<void(const SchemeRequestPtr&)> handler) {
  internal::GetSettings().scheme_handler = std::move(handler);
}

bool SetProxy(const WebProxy& proxy) {
  internal::GetSettings().proxy = proxy;
  // Without a module the stored value is enough for now. A SOCKS 4 proxy is stored and applied,
  // too, before false is returned.
  if (module) module->ApplyProxy();
  if (proxy.kind != WebProxy::kSocks4) return true;
  LOG(WARNING) << "Web pages cannot use a SOCKS 4 proxy";
  return false;
}

bool IsRefusedToRoot() {
  // A variable that is unset or no number counts as 0: "1" lifts the refusal, "yes" does not.
  return geteuid() == 0 && !qEnvironmentVariableIntValue("QTWEBENGINE_DISABLE_SANDBOX");
}

bool StartEngine(const EngineOptions& options) {
  // The first options stay until StopEngine: a second call with others returns true and changes
  // nothing.
  if (!started && CanStart()) started = options;
  return started.has_value();
}

void StopEngine() {
  // Cleared before Stop, so a profile asked for meanwhile is null and does not start the engine
  // again.
  started.reset();
  if (module) module->Stop();
}

std::string PlainUserAgent() {
  // Needs the library but no running engine, so it also works before StartEngine.
  return LoadModule() ? module->GetPlainUserAgent() : "";
}

std::shared_ptr<WebProfile> WebProfile::Own() {
  return RunEngine() ? module->GetOwnProfile() : nullptr;
}

std::shared_ptr<WebProfile> WebProfile::Mails() {
  return RunEngine() ? module->GetMailProfile() : nullptr;
}

std::shared_ptr<WebProfile> WebProfile::MakePrivate(const std::string& user_agent) {
  // Own is called to get the engine running; its profile is not used further.
  return Own() ? module->MakePrivateProfile(user_agent) : nullptr;
}

std::unique_ptr<WebView> WebView::Create(WindowId parent, WebViewClient* client, const WebViewOptions& options) {
  return LoadModule() ? module->MakeView(parent, client, options) : nullptr;
}

}  // namespace platform::web
