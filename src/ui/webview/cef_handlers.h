#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/web/web_engine.h"
#include "platform/web/web_view.h"
#include "ui/webview/web_proxy.h"

// What a view tells its owner, and asks it. UI thread.
namespace ui {

class MailContextMenuHandler;

class DefaultCefLoadHandler {  // main frame; the defaults do nothing
 public:
  virtual ~DefaultCefLoadHandler() = default;
  virtual void OnAddressChange(const std::string& url) {}  // of the page that is shown, which a load may leave on
  virtual void OnLoadStart(const std::string& url) {}
  virtual void OnLoadEnd(const std::string& url, int http_status) {}
  virtual void OnLoadError(int code, const std::string& text, const std::string& url) {}
  virtual void OnLoadingStateChange(bool loading, bool can_go_back) {}
  virtual void OnLoadProgress(int percent) {}
};

class QXCefRequestHandler {
 public:
  virtual ~QXCefRequestHandler() = default;
  void SetBlockForms(bool block) { block_forms_ = block; }          // true after construction
  void SetBlockRedirects(bool block) { block_redirects_ = block; }  // of sub-frames; false after construction
  virtual bool AllowNavigation(const platform::web::Navigation& navigation);
  virtual void OnRefused(const platform::web::Navigation& navigation) {}  // by the view, which did not ask

 private:
  bool block_forms_ = true, block_redirects_ = false;
};

// Sets the process's proxy while it lives; afterwards the user's own counts again.
class ProxyRequestHandler : public QXCefRequestHandler {
 public:
  ProxyRequestHandler();  // follows the user's custom proxy
  explicit ProxyRequestHandler(const platform::web::WebProxy& fixed);

 private:
  std::optional<WebProxyOverride> override_;
};

// One of our own pages finds by itself, with its call "find" (common/finder.ts).
class DefaultCefFindHandler {
 public:
  void Find(platform::web::WebView* browser, const std::string& text);  // a new search, forward, any case
  void FindNext(platform::web::WebView* browser, bool forward);         // of the same text
  void StopFinding(platform::web::WebView* browser, bool clear_selection);
  void SetFindResultCallback(std::function<void(int active, int count)> callback);
  void OnFindResult(const std::string& text, int active, int count);  // from the page
  const std::string& text() const { return text_; }

 private:
  void Ask(platform::web::WebView* browser, int step) const;

  std::string text_;
  std::function<void(int active, int count)> found_;
};

class CefHandlerHub {
 public:
  virtual ~CefHandlerHub() = default;

  // Null: nobody.
  void SetLoadHandler(std::shared_ptr<DefaultCefLoadHandler> handler) { load_handler_ = std::move(handler); }
  void SetRequestHandler(std::shared_ptr<QXCefRequestHandler> handler) { request_handler_ = std::move(handler); }
  void SetContextMenuHandler(std::shared_ptr<MailContextMenuHandler> handler) { menu_handler_ = std::move(handler); }
  void SetRenderCrashCallback(std::function<void()> callback) { render_crash_ = std::move(callback); }
  DefaultCefFindHandler* GetFindHandler() { return &find_handler_; }

  const std::shared_ptr<DefaultCefLoadHandler>& GetLoadHandler() const { return load_handler_; }
  const std::shared_ptr<QXCefRequestHandler>& GetRequestHandler() const { return request_handler_; }
  const std::shared_ptr<MailContextMenuHandler>& GetContextMenuHandler() const { return menu_handler_; }
  const std::function<void()>& GetRenderCrashCallback() const { return render_crash_; }

 private:
  std::shared_ptr<DefaultCefLoadHandler> load_handler_;
  std::shared_ptr<QXCefRequestHandler> request_handler_;
  std::shared_ptr<MailContextMenuHandler> menu_handler_;
  std::function<void()> render_crash_;
  DefaultCefFindHandler find_handler_;
};

class DefaultCefHandlerHub : public CefHandlerHub {
 public:
  DefaultCefHandlerHub(bool block_forms, bool block_redirects, std::function<void()> on_render_crash = {});
};

}  // namespace ui
