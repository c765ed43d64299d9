#pragma once

#include <initializer_list>
#include <map>
#include <string>
#include <string_view>

// The only way to write scripts for a page. Arguments are JSON; JsonText makes a text one.
namespace ui {

std::string JsonText(std::string_view text);
std::string WebUICall(std::string_view name, std::string_view argument = {});  // webui("name",argument)
// window.function(a,b)
std::string PageCall(std::string_view function, std::initializer_list<std::string> arguments = {});
std::string WebAppCall(std::string_view method, std::string_view param);  // {"method":…,"param":…}

// Texts by the names that stand for them in a page, "#MACRO_…#". All in one pass: what replaces one may hold the name
// of another.
using PageMacros = std::map<std::string, std::string, std::less<>>;
std::string FillPageMacros(const std::string& page, const PageMacros& macros);

}  // namespace ui
