#pragma once

#include <functional>
#include <string>

#include "engine/pages/js_module.h"
#include "platform/window/events.h"

namespace qx {

// What the bridge needs of windows and dialogs. `ui` fills it at start. "" means cancelled. UI thread.
struct JsHooks {
  using WindowId = platform::WindowId;
  // Items as JSON text; see ui::MenuEx.
  std::function<void(WindowId owner, const std::string& items, std::function<void(const std::string& id)> chosen)>
      show_menu;
  // text: what the link says, when strangers have written it.
  std::function<void(WindowId owner, const std::string& url, const std::string& text)> open_link;
  std::function<void(WindowId owner, const std::string& name, std::function<void(const std::string& path)> chosen)>
      choose_file;
  std::function<void(WindowId owner, std::function<void(const std::string& folder)> chosen)> choose_folder;
  std::function<void(WindowId owner, const std::string& text_id)> show_message;  // a box with one button
  // Drags the attachments of a mail that are here, and answers the query.
  std::function<void(WindowId owner, const std::string& request, const JsQueryPtr& query)> drag_attachments;
};
JsHooks& GetJsHooks();

}  // namespace qx
