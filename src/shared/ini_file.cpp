#include "shared/ini_file.h"

#include <string_view>

#include "platform/files/files.h"

namespace shared {
namespace {

constexpr int64_t kMostBytes = 1 << 20;

}  // namespace

bool IniFile::Load(const std::string& path) {
  path_ = path;
  const auto content = platform::ReadFile(path, kMostBytes);
  if (!content) return false;
  std::string_view rest = *content;
  while (!rest.empty()) {
    const std::string_view line = rest.substr(0, rest.find_first_of("\r\n"));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    if (line.empty() || line[0] == '#' || line[0] == ';' || line[0] == '[') continue;
    const size_t equals = line.find('=');
    if (equals == std::string_view::npos) continue;
    values_[std::string(line.substr(0, equals))] = line.substr(equals + 1);
  }
  return true;
}

std::string IniFile::GetValue(const std::string& key) const {
  const auto found = values_.find(key);
  return found == values_.end() ? "" : found->second;
}

void IniFile::SetValue(const std::string& key, const std::string& value) {
  values_[key] = value;
  changed_ = true;
}

bool IniFile::Save() {
  if (!changed_) return true;
  std::string text;
  for (const auto& [key, value] : values_) text += key + "=" + value + "\r\n";
  return platform::WriteFile(path_, text);
}

}  // namespace shared
