#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

// The only way to write scripts for a page. Arguments are JSON; JsonText makes a text one.
namespace ui {

std::string JsonText(std::string_view text);
std::string WebUICall(std::string_view name, std::string_view argument = {});  // webui("name",argument)
// window.function(a,b)
std::string PageCall(std::string_view function, std::initializer_list<std::string> arguments = {});
std::string WebAppCall(std::string_view method, std::string_view param);  // {"method":…,"param":…}

}  // namespace ui
