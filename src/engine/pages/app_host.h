#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/pages/js_module.h"
#include "platform/base/weak.h"

namespace qx {

// The root "appHost" of one page's bridge. A request is {"method": "ui.writer.previewAttachment", "params": {…}}: the
// names before the last lead through the modules.
class AppHost : public JsModule, public std::enable_shared_from_this<AppHost> {
 public:
  AppHost();

  using WebReadyCallback = std::function<void(const std::string& params)>;
  void SetWebReadyCallback(WebReadyCallback callback);  // the page's "onWebReady"; replaces the earlier one
  // Finds the method and runs it in a task of its own, in the order of arrival.
  void OnQuery(const std::string& request, const JsQueryPtr& query);
  void DropQueries();  // the page has gone: what waits is not run

  platform::WindowId owner = 0;  // window for dialogs; set by the view

 protected:
  platform::WindowId GetOwnerWindow() const override { return owner; }

 private:
  WebReadyCallback web_ready_;
  platform::WeakBinder queries_;
};

}  // namespace qx
