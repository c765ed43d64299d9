/*
 * Reads a JSON file of service settings once and answers lookups by path from memory.
 * GetServiceText and GetServiceTexts go through GetServiceValue, which alone loads the file and
 * takes the lock for a lookup.
 */
#include "shared/service_settings.h"

#include <mutex>
#include <optional>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/ini_file.h"
#include "shared/paths.h"

namespace shared {
namespace {

constexpr int64_t kMostBytes = 1 << 20;

std::mutex lock;  // guards `settings`
std::optional<Json> settings;

std::string GetFile() {
  IniFile profile;
  if (profile.Load(GetPath(paths::FILE_PROFILE_INI))) {
    if (std::string named = profile.GetValue("Services"); !named.empty()) return named;
  }
  return platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "data/services.json");
}

}  // namespace

Json GetServiceValue(std::string_view path) {
  std::lock_guard guard(lock);
  if (!settings) {
    // Filled before reading, so that a file that is absent counts as read and is not tried again
    // at each call.
    settings.emplace();
    const std::string file = GetFile();
    if (const auto text = platform::ReadFile(file, kMostBytes)) settings = JsonRead(*text);
    if (!settings->IsObject()) LOG(INFO) << "No services are named in " << file;
  }
  const Json* const value = settings->FindPath(path);
  // A copy, since SetServiceSettings may replace the whole tree as soon as the lock is released.
  return value ? *value : Json();
}

std::string GetServiceText(std::string_view path) {
  return GetServiceValue(path).text();
}

std::vector<std::string> GetServiceTexts(std::string_view path) {
  std::vector<std::string> texts;
  GetServiceValue(path).Read(&texts);
  return texts;
}

void SetServiceSettings(Json new_settings) {
  // From here on the file is not read, as GetServiceValue finds settings in place.
  std::lock_guard guard(lock);
  settings = std::move(new_settings);
}

}  // namespace shared
