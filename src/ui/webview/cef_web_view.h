#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/pages/app_host.h"
#include "platform/web/web_view.h"
#include "ui/framework/control.h"
#include "ui/webview/cef_handlers.h"

namespace qx {
class PageText;
}

namespace ui {

// The control that shows a page: one of our own, which may call its app host and never goes elsewhere, or a foreign
// one. Scripts and loads asked for before the browser exists wait for it. A page whose renderer has died is not
// restored here: only its owner knows what was in it.
class CefWebView : public Control, private platform::web::WebViewClient {
 public:
  struct Params {
    uint32_t background = 0xFFFFFF;
    std::string url = "about:blank";
    std::shared_ptr<qx::AppHost> app_host;                      // the view then shows only the product's own pages
    std::shared_ptr<CefHandlerHub> handler_hub;                 // none: the view's, a DefaultCefHandlerHub(true, true)
    std::shared_ptr<platform::web::WebProfile> profile;         // none: the own one
    bool shows_mails = false;                                   // of strangers: they share a renderer of their own
    std::string isolated_script;                                // foreign pages: app_host serves this script alone
    std::function<bool(const platform::KeyEvent&)> on_key;      // true: taken, the page does not get it
    std::function<bool(const platform::WheelEvent&)> on_wheel;  // likewise
    std::function<bool(bool forward)> on_tab_out;               // true: taken, else the keys go to the next control
    std::function<bool(const std::vector<std::string>& paths)> on_files;  // dropped files; true: taken
    std::function<void(bool created)> on_created;
  };
  CefWebView();
  ~CefWebView() override;

  void CreateBrowser(const Params& params);     // once, in a window that has been created
  virtual void OnBrowserCreated(bool created);  // once, in a task after CreateBrowser
  bool IsBrowserCreated() const { return browser_ != nullptr; }
  bool IsBrowserLost() const { return lost_; }  // the renderer has died; the next load starts a new one
  bool HasHung() const { return hung_; }        // the last renderer that was lost: it no longer answered

  void LoadURL(const std::string& url);
  void LoadString(const std::string& html, const std::string& url);  // nothing when one is empty
  void ExecuteJavaScript(const std::string& script);                 // main frame, at once
  void ExecuteJavaScript(const std::string& script, std::function<void()> done);
  void ExecuteJavaScript(const std::string& script, platform::web::WebView::ScriptResult result);  // it always comes

  void EnableBrowserWindow(bool enabled);  // false: no pointer, no keys
  void HoldKeys(bool hold);                // what is typed reaches the page when it is false again
  void CoverBrowser(bool covered);         // the page goes on unseen
  bool IsBrowserVisible() const;
  void SetFocusToBrowser();
  void SetZoom(double zoom);         // by the user. 1: as large as the window's other texts
  double GetPixelsPerPoint() const;  // of the page's own unit
  Rect PageToScreen(const Rect& css_pixels) const;
  platform::web::WebView* GetBrowser() const { return browser_.get(); }       // null before creation
  CefHandlerHub* GetHandlerHub() const { return params_.handler_hub.get(); }  // never null
  const std::shared_ptr<qx::AppHost>& GetAppHost() const { return params_.app_host; }
  const Params& GetParams() const { return params_; }

  void SetPos(const Rect& rect) override;
  void SetVisible(bool visible) override;
  void SetInternVisible(bool visible) override;
  void HandleMessage(const EventArgs& args) override;
  bool HandsKeysOn() const override { return true; }

 protected:
  bool IsTabStop() const override { return true; }

 private:
  // From the browser, which must not be destroyed in here.
  bool AllowNavigation(const platform::web::Navigation& navigation) override;
  void OnNewWindow(const std::string& url) override;
  void OnAddressChange(const std::string& url) override;
  void OnLoadStart(const std::string& url) override;
  void OnLoadEnd(const std::string& url, int http_status) override;
  void OnLoadError(const std::string& url, int code, const std::string& text) override;
  void OnLoadProgress(int percent) override;
  void OnScriptQuery(const std::string& page, const std::string& text,
                     const platform::web::ScriptQueryPtr& query) override;
  void OnContextMenu(const platform::web::ContextMenuInfo& click) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnWheel(const platform::WheelEvent& event) override;
  void OnTabOut(bool forward) override;
  bool OnFiles(const std::vector<std::string>& paths) override;
  void OnPrintFailed() override;
  void OnRendererGone(bool hung) override;

  bool HasOwnPages() const { return params_.app_host && params_.isolated_script.empty(); }
  void DoCreateBrowser();
  bool MayShow(const platform::web::Navigation& navigation) const;
  void Load(const std::string& url);
  void FollowLink(const std::string& url);
  void RunWaitingScripts();
  void FinishWaitingScripts();  // they get "failed"
  void UpdatePlace();

  struct WaitingScript {
    std::string script;
    platform::web::WebView::ScriptResult result;
  };

  Params params_;
  std::unique_ptr<qx::PageText> text_;          // of the page that is shown
  std::string waiting_url_;                     // asked for before the browser was there
  std::vector<WaitingScript> waiting_scripts_;  // for the first page: until it asks for something, or is loaded whole
  std::unique_ptr<platform::web::WebView> browser_;
  double zoom_ = 1, applied_zoom_ = 0;
  bool asked_ = false, takes_scripts_ = false, lost_ = false, hung_ = false, input_enabled_ = true,
       browser_visible_ = true;
};

}  // namespace ui
