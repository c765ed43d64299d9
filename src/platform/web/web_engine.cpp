#include "platform/web/web_engine.h"

#include <QCoreApplication>

#include "platform/base/log.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/library.h"
#include "platform/web/browser_module.h"

namespace platform::web {
namespace {

internal::BrowserModule* module = nullptr;  // null: not loaded

bool LoadModule() {
  if (module) return true;
  auto* make = &internal::QXMakeBrowserModule;
  if (!make) {
    const std::string path = JoinPath(GetKnownFolder(KnownFolder::kLibrary), "libquorvane_web.so");
    make = reinterpret_cast<decltype(make)>(LoadFunction(path, "QXMakeBrowserModule"));
  }
  if (make) module = make();
  return module != nullptr;
}

}  // namespace

internal::Settings& internal::GetSettings() {
  static auto* settings = new Settings;
  return *settings;
}

void RegisterScheme(const std::string& scheme) {
  internal::GetSettings().scheme = scheme;
  QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
}

void SetSchemeHandler(std::function<void(const SchemeRequestPtr&)> handler) {
  internal::GetSettings().scheme_handler = std::move(handler);
}

bool SetProxy(const WebProxy& proxy) {
  internal::GetSettings().proxy = proxy;
  if (module) module->ApplyProxy();
  if (proxy.kind != WebProxy::kSocks4) return true;
  LOG(WARNING) << "Web pages cannot use a SOCKS 4 proxy";
  return false;
}

bool StartEngine(const EngineOptions& options) {
  return LoadModule() && module->Start(options);
}

void StopEngine() {
  if (module) module->Stop();
}

std::string PlainUserAgent() {
  return LoadModule() ? module->GetPlainUserAgent() : "";
}

std::shared_ptr<WebProfile> WebProfile::Own() {
  return module ? module->GetOwnProfile() : nullptr;
}

std::shared_ptr<WebProfile> WebProfile::MakePrivate(const std::string& user_agent) {
  return Own() ? module->MakePrivateProfile(user_agent) : nullptr;
}

std::unique_ptr<WebView> WebView::Create(WindowId parent, WebViewClient* client, const WebViewOptions& options) {
  return LoadModule() ? module->MakeView(parent, client, options) : nullptr;
}

}  // namespace platform::web
