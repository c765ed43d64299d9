#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/web/scheme_request.h"
#include "platform/web/web_view.h"
#include "platform/window/window.h"
#include "tests/support/test_support.h"

namespace test {

// Pages of the own scheme, below "quorvane://webui/". What is not here is not found.
std::map<std::string, std::function<void(const platform::web::SchemeRequestPtr&)>>& Pages();
void AddPage(const std::string& path, const std::string& html);
std::string PageUrl(const std::string& path);

const std::string& EngineFolder();  // where the log of web pages and the dictionaries lie

// A view in a window of 600 x 400 that remembers what it is told.
class Browser : public platform::web::WebViewClient {
 public:
  explicit Browser(const platform::web::WebViewOptions& options = {});
  ~Browser() override;

  const std::vector<int>& window_keys() const { return window_client_.keys; }  // that the view left over

  // Waits until the load has ended in one way or the other.
  bool Open(const std::string& url);
  // The text that the script gives; "failed" when it gives none.
  std::string Eval(const std::string& script);
  // Until the script gives that text.
  bool WaitFor(const std::string& script, const std::string& text);

  platform::WindowId window = 0;
  std::unique_ptr<platform::web::WebView> view;

  std::function<bool(const platform::web::Navigation&)> allow = [](auto&) { return true; };
  std::function<void(const std::string& text, const platform::web::ScriptQueryPtr&)> answer;
  bool take_keys = false;

  int loads = 0, status = 0, error = 0, focused = -1, renderers_gone = 0, renderers_hung = 0, failed_prints = 0;
  std::string ended_url;
  std::vector<std::string> queries, new_windows;
  std::vector<int> keys;
  std::vector<platform::web::ContextMenuInfo> menus;

 private:
  bool AllowNavigation(const platform::web::Navigation& navigation) override { return allow(navigation); }
  void OnNewWindow(const std::string& url) override { new_windows.push_back(url); }
  void OnLoadEnd(const std::string& url, int http_status) override;
  void OnLoadError(const std::string& url, int code, const std::string& text) override;
  void OnScriptQuery(const std::string& page, const std::string& text,
                     const platform::web::ScriptQueryPtr& query) override;
  void OnContextMenu(const platform::web::ContextMenuInfo& info) override { menus.push_back(info); }
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool has_focus) override { focused = has_focus; }
  void OnPrintFailed() override { ++failed_prints; }
  void OnRendererGone(bool hung) override {
    ++renderers_gone;
    renderers_hung += hung;
  }

  struct Window : platform::WindowClient {
    void OnPaint(platform::Canvas* canvas, const platform::Rect& dirty) override {}
    bool OnKey(const platform::KeyEvent& event) override {
      keys.push_back(event.key);
      return false;
    }
    std::vector<int> keys;
  } window_client_;
};

}  // namespace test
