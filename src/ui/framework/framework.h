#pragma once

#include <functional>
#include <string>

namespace ui {

class Control;

using CreateControlCallback = std::function<Control*(const std::string& element)>;  // null: not known

// Start and end of the toolkit, on the UI thread; a resource package is opened before. Folders as in
// SetResourceFolders; `create_control` is asked for elements of skins that the toolkit does not know.
void InitUiFramework(const std::string& default_folder, const std::string& override_folder,
                     const std::string& language_folder, CreateControlCallback create_control);
void ShutdownUiFramework();

Control* CreateControlByCallback(const std::string& element);

}  // namespace ui
