#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

// The desktop's own files: "[group]" and below it "key=value". What is not changed stays as it is, comments too.
// Inside this folder only.
class KeyFile {
 public:
  bool Load(const std::string& path);  // false: missing or unreadable; the object is empty then
  bool Save(const std::string& path) const;

  std::string Get(std::string_view group, std::string_view key) const;  // unescaped
  std::vector<std::string> GetList(std::string_view group, std::string_view key) const;
  void Set(std::string_view group, std::string_view key, std::string_view value);
  void SetList(std::string_view group, std::string_view key, const std::vector<std::string>& values);
  std::vector<std::string> GetKeys(std::string_view group) const;
  bool HoldsNothing() const;  // but names of groups
  void Remove(std::string_view group, std::string_view key);

 private:
  struct Place {
    size_t line = 0;     // of the key, or the one behind the group's last
    bool group = false;  // the group is there
    bool key = false;
  };
  Place Find(std::string_view group, std::string_view key) const;
  std::string_view GetRaw(std::string_view group, std::string_view key) const;
  void SetRaw(std::string_view group, std::string_view key, std::string_view value);

  std::vector<std::string> lines_;
};

}  // namespace platform
