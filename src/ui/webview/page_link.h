#pragma once

#include <string>

#include "platform/window/events.h"

namespace ui {

// Where every link of a page or mail ends: the desktop's browser, or a compose window for mailto. Anything else is
// dropped.
void OpenPageLink(platform::WindowId owner, const std::string& url);

}  // namespace ui
