#include "install/master_preferences.h"

#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/files.h"

namespace installer {
namespace {

constexpr int64_t kLongestFile = 1 << 20;
constexpr std::pair<const char*, const char*> kSwitches[] = {
    {"disable-logging", "disable_logging"},
    {"do-not-launch-quorvane", "do_not_launch_quorvane"},
    {"make-quorvane-default", "make_quorvane_default"},
    {"system-level", "system_level"},
    {"app-in-same-dir", "app_in_same_dir"},
    {"verbose-logging", "verbose_logging"},
};

struct ProcessPreferences : MasterPreferences {
  ProcessPreferences() : MasterPreferences(platform::CommandLine::ForProcess()) {}
};

}  // namespace

MasterPreferences* MasterPreferences::ForThisProcess() {
  return platform::Lazy<ProcessPreferences>::Get();
}

MasterPreferences::MasterPreferences(const platform::CommandLine& line) : distribution_(shared::Json::MakeObject()) {
  if (const std::string file = line.Value("installerdata"); !file.empty()) {
    const auto text = platform::ReadFile(file, kLongestFile);
    if (!text) LOG(ERROR) << "Failed to read preferences from " << file;
    if (text) ParseText(*text);
  }
  for (const auto& [name, key] : kSwitches) {
    if (line.Has(name)) SetBool(key, true);
  }
  if (!line.Has("no-system-level")) SetBool("system_level", true);
  if (const std::string log = line.Value("log-file"); !log.empty()) SetString("log_file", log);
}

void MasterPreferences::ParseText(const std::string& text) {
  const shared::Json root = shared::JsonRead(text);
  if (!root.IsObject()) {
    LOG(WARNING) << "Failed to parse master prefs file: Root item must be a dictionary.";
  } else if (const shared::Json* distribution = root.Find("distribution"); distribution && distribution->IsObject()) {
    distribution_ = *distribution;
  }
}

std::optional<bool> MasterPreferences::GetBool(std::string_view key) const {
  bool value = false;
  return distribution_.Get(key, &value) ? std::optional(value) : std::nullopt;
}

std::string MasterPreferences::GetString(std::string_view key) const {
  return distribution_.Get(key, std::string());
}

void MasterPreferences::SetBool(std::string_view key, bool value) {
  distribution_.Set(key, value);
}

void MasterPreferences::SetString(std::string_view key, const std::string& value) {
  distribution_.Set(key, value);
}

}  // namespace installer
