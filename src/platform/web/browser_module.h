#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/web/scheme_request.h"
#include "platform/web/web_engine.h"
#include "platform/web/web_view.h"

// Where this folder meets browser/. Loading the browser engine's libraries takes as long as the rest of a start, so
// all that knows them is libquorvane_web.so, which comes with the first page.
namespace platform::web::internal {

// What was set, perhaps before the module was loaded.
struct Settings {
  std::string scheme;
  WebProxy proxy;
  std::function<void(const SchemeRequestPtr&)> scheme_handler;
};
Settings& GetSettings();

class BrowserModule {
 public:
  virtual void Start(const EngineOptions& options) = 0;  // nothing while it runs
  virtual void Stop() = 0;
  virtual void ApplyProxy() = 0;
  virtual std::string GetPlainUserAgent() const = 0;
  virtual std::shared_ptr<WebProfile> GetOwnProfile() const = 0;
  virtual std::shared_ptr<WebProfile> GetMailProfile() = 0;
  virtual std::shared_ptr<WebProfile> MakePrivateProfile(const std::string& user_agent) = 0;
  virtual std::unique_ptr<WebView> MakeView(WindowId parent, WebViewClient* client, const WebViewOptions& options) = 0;

 protected:
  ~BrowserModule() = default;  // it stays until the process ends
};

// The module's one entry. Weak: in the client nobody defines it, a test of pages has browser/ linked in.
extern "C" __attribute__((weak, visibility("default"))) BrowserModule* QXMakeBrowserModule();

}  // namespace platform::web::internal
