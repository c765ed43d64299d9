/*
 * Builds the texts of the scripts sent to a page and fills in the page's own text. Names passed to
 * webui and web-app methods are quoted by JsonText, while arguments are pasted in as they come, so
 * the caller has to hand over finished JSON.
 */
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

std::string FillPageMacros(const std::string& page, const PageMacros& macros) {
  std::string filled;
  for (size_t at = 0;;) {
    const size_t begin = page.find("#MACRO_", at);
    const size_t end = begin == std::string::npos ? begin : page.find('#', begin + 1);
    // A name without its closing # is no macro: the rest of the page is copied as it stands.
    if (end == std::string::npos) return filled += page.substr(at);
    const std::string_view name = std::string_view(page).substr(begin, end + 1 - begin);
    const auto macro = macros.find(name);
    // The keys carry both # signs. With "#MACRO_X#" mapped to "1", "a#MACRO_X#b" becomes "a1b"; an
    // unknown name stays in the text.
    filled.append(page, at, begin - at).append(macro == macros.end() ? name : macro->second);
    at = end + 1;
  }
}

}  // namespace ui
