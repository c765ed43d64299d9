#include "ui/webview/page_script.h"

#include "shared/json.h"

namespace ui {

std::string JsonText(std::string_view text) {
  return shared::JsonWrite(shared::Json(text));
}

std::string WebUICall(std::string_view name, std::string_view argument) {
  std::string call = "webui(" + JsonText(name);
  if (!argument.empty()) call.append(",").append(argument);
  return call + ')';
}

std::string PageCall(std::string_view function, std::initializer_list<std::string> arguments) {
  std::string call = "window." + std::string(function) + '(';
  for (const std::string& argument : arguments) {
    if (!call.ends_with('(')) call += ',';
    call += argument;
  }
  return call + ')';
}

std::string WebAppCall(std::string_view method, std::string_view param) {
  return "{\"method\":" + JsonText(method) + ",\"param\":" + std::string(param.empty() ? "{}" : param) + '}';
}

}  // namespace ui
