#pragma once

#include <string>

#include "engine/pages/js_module.h"
#include "platform/window/events.h"

namespace ui {

// A page asks to have attachments dragged out: {"accountId", "mailId", "attachments": [{"id"}]}. Those that are here
// go along, under their own names; without any there is no drag.
void DragAttachments(platform::WindowId source, const std::string& request, const qx::JsQueryPtr& query);

}  // namespace ui
