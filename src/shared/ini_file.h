#pragma once

#include <map>
#include <string>

namespace shared {

// A file of "key=value" lines, as profile.ini. Sections are not kept: every key lives in one map.
class IniFile {
 public:
  // False: unreadable; the object stays usable and will save there.
  bool Load(const std::string& path);
  std::string GetValue(const std::string& key) const;  // "" for none
  void SetValue(const std::string& key, const std::string& value);
  bool Save();  // writes nothing when nothing was set

 private:
  std::map<std::string, std::string> values_;
  std::string path_;
  bool changed_ = false;
};

}  // namespace shared
