#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "platform/web/web_view.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class CefWebView;

inline constexpr char kDefaultWebReadyKey[] = "DefaultKeysOfWebready";

// Base of everything that drives a page. A script waits under a key until the page reports it. UI thread.
class WebViewControllerBase : public virtual SupportWeakCallback {
 public:
  explicit WebViewControllerBase(CefWebView* view);
  ~WebViewControllerBase() override;  // waiting scripts are dropped; waiting results get "failed"
  // The page's report: opens the key of its ids, or the default one. Not an object: ignored.
  virtual void OnWebReady(const std::string& params);

  void ExecuteScript(const std::string& script, const std::string& key);
  void ExecuteScriptWithCallback(const std::string& script, std::function<void()> done, const std::string& key);
  // A web-app call of page_script.h; `result` always comes. (false, ""): the page could not answer, which never means
  // that it is empty.
  void ExecuteScriptWithResultCallback(const std::string& call, platform::web::WebView::ScriptResult result,
                                       const std::string& key);
  // The page has reported itself before: somebody has loaded it again, and what it was told is gone. As when its
  // renderer dies, its owner has to bring it back; until then the page takes no calls.
  virtual void OnPageAgain();
  bool IsWebReady(const std::string& key) const { return ready_.contains(key); }
  void SetWebReady(const std::string& key);  // runs what waits under it, in order
  void ResetWebReady();                      // before every load of a page

  // "DefaultKeysOfWebready" for (0, 0), else "%lld+%lld".
  static std::string MakeWebReadyKey(int64_t account, int64_t mail);

 protected:
  CefWebView* web_view() const { return view_.get(); }  // null: gone

 private:
  struct Waiting {
    std::string script;
    platform::web::WebView::ScriptResult result;  // empty: nobody waits
  };
  void Run(Waiting waiting, const std::string& key);

  const WeakReference<CefWebView> view_;
  std::set<std::string> ready_;
  std::map<std::string, std::vector<Waiting>> waiting_;
};

template <class View>
class WebViewController : public WebViewControllerBase {
 public:
  explicit WebViewController(View* view) : WebViewControllerBase(view), own_view_(view) {}
  View* view() const { return own_view_.get(); }  // null: gone

 private:
  const WeakReference<View> own_view_;
};

}  // namespace ui
