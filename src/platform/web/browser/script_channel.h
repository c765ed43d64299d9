#pragma once

#include <functional>
#include <string>

#include "platform/web/web_view.h"

class QWebEnginePage;

namespace platform::web::internal {

using ScriptQueryHandler =
    std::function<void(const std::string& page, const std::string& text, const ScriptQueryPtr& query)>;

// Lets the scripts of a page ask native code. Belongs to the page and ends with it.
//   appHostRequest({request, onSuccess(text), onFailure(code, text)}) gives an id for appHostRequestCancel(id).
// No answer from native code is onSuccess("").
void AddScriptChannel(QWebEnginePage* page, const WebViewOptions& options, ScriptQueryHandler handler);

// Where the scripts of native code run.
unsigned GetScriptWorld(WebViewOptions::Channel channel);

}  // namespace platform::web::internal
