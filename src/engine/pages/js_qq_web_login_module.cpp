/*
 * Checks that the parameters of "eventHandler" are a JSON object, then hands them on unparsed with
 * the query, which the callback has to answer.
 */
#include "engine/pages/js_qq_web_login_module.h"

#include "shared/json.h"

namespace qx {

JsQQWebLoginModule::JsQQWebLoginModule(JsUIModule::EventCallback handler) : JsModule("qq") {
  RegisterMethod("eventHandler", [handler = std::move(handler)](const std::string& params, const JsQueryPtr& query) {
    if (!shared::JsonRead(params).IsObject()) return query->Failure(-1, "get param failed.");
    if (handler) handler(params, query);
  });
}

}  // namespace qx
