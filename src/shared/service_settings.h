#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "shared/json.h"

namespace shared {

// Where the maker's services are, and the keys and names that they share with every installation: one JSON file, that
// which the entry "Services" of profile.ini names, else data/services.json beside the library. It is read by the first
// caller. A service without an address is never asked, and what needs it is not offered.
//
// path: "web_services.app_track", "channel.vector", "mail_domains". Any thread.
std::string GetServiceText(std::string_view path);                // "" for none
std::vector<std::string> GetServiceTexts(std::string_view path);  // a list
Json GetServiceValue(std::string_view path);                      // null for none

void SetServiceSettings(Json settings);  // in place of the file, for tests

}  // namespace shared
