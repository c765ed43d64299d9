#pragma once

#include <functional>
#include <string>

#include "ui/webview/cef_web_view.h"

namespace ui {

// Stands in the place of a mail while none is chosen, and shows one thing that can be done, another one each time. It
// is a view of its own, so that the page for mails stays ready. UI thread.
class GuideView final : public CefWebView {
 public:
  void Start(std::function<bool(const platform::KeyEvent&)> on_key);  // once, in a window that has been created
  void ShowGuidePage();                                               // hidden: there is nothing to show

 private:
  void RunAction(const std::string& request, const qx::JsQueryPtr& query);
};

}  // namespace ui
