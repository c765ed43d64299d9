/*
 * Receives a page's JSON requests, finds the method by its path and answers unknown ones at once
 * with a failure. Known methods run later as posted tasks, bound so that DropQueries can cancel
 * those still waiting.
 */
#include "engine/pages/app_host.h"

#include "platform/base/task_runner.h"
#include "shared/json.h"

namespace qx {

AppHost::AppHost() : JsModule("appHost") {
  RegisterMethod("onWebReady", [this](const std::string& params, const JsQueryPtr& query) {
    query->Success();
    // Called through a copy, since the callback may set another one while it runs.
    if (const WebReadyCallback ready = web_ready_) ready(params);
  });
}

void AppHost::SetWebReadyCallback(WebReadyCallback callback) {
  web_ready_ = std::move(callback);
}

void AppHost::OnQuery(const std::string& request, const JsQueryPtr& query) {
  const shared::Json json = shared::JsonRead(request);
  const std::string path = json.Get("method", std::string());
  const std::shared_ptr<JsMethodHandler> method = FindMethod(path);
  if (!method) return query->Failure(-1, "Unknown method: " + path);
  const shared::Json* given = json.Find("params");
  // Missing or null parameters reach the method as an empty object.
  std::string params = given && !given->IsNull() ? shared::JsonWrite(*given) : "{}";
  platform::TaskRunner::Current()->Post(queries_.Bind([this, method, params = std::move(params), query] {
    const std::shared_ptr<AppHost> alive = weak_from_this().lock();  // the method may close the page
    method->HandleMethod(params, query);
  }));
}

void AppHost::DropQueries() {
  queries_.Invalidate();
}

}  // namespace qx
