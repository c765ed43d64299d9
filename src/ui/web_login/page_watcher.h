#pragma once

#include <functional>
#include <string>
#include <vector>

namespace ui {

// Scripts of ours that run beside the pages of others, from the folder res/js. UI thread.
void ReadPageWatcher(const std::string& name, std::function<void(const std::string& script)> callback);  // "": none
// On other pages the script does nothing. hosts: "https://mail.example".
std::string LimitToHosts(const std::string& script, const std::vector<std::string>& hosts);

}  // namespace ui
