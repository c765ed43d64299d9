#include "ui/web_login/page_watcher.h"

#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/json.h"
#include "shared/thread_manager.h"

namespace ui {

void ReadPageWatcher(const std::string& name, std::function<void(const std::string& script)> callback) {
  const auto read = [name] {
    constexpr int64_t kLimit = 1 << 20;
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    return platform::ReadFile(platform::JoinPath(folder, "res/js/" + name), kLimit).value_or("");
  };
  shared::PostTaskForResult(shared::QX_FILE, read, std::move(callback));
}

std::string LimitToHosts(const std::string& script, const std::vector<std::string>& hosts) {
  const std::string list = shared::JsonWrite(shared::Json::Array(hosts.begin(), hosts.end()));
  return "if (" + list + ".includes(location.origin)) {\n" + script + "\n}";
}

}  // namespace ui
