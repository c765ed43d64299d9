#pragma once

#include <string>

#include "platform/window/events.h"

namespace ui {

// Where every link of a page or mail ends: the desktop's program for http, https and ftp, or a compose window for
// mailto. Anything else is dropped. `text`: what the link says, when strangers have written it. The user is asked first
// where that is the address of another host.
void OpenPageLink(platform::WindowId owner, const std::string& url, const std::string& text = {});

// Names the client as who has led to a page of the shop. Unchanged: any other address, and all while services.json
// names no shop.
std::string AddShopShareParams(const std::string& url);

}  // namespace ui
