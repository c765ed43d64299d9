#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/system/registry.h"

namespace installer {

// A key of the registry with all below it, kept in memory. Of a key that does not exist there is nothing to write back.
class RegistryKeyBackup {
 public:
  bool Initialize(platform::RegistryRoot root, const std::string& key);  // false: not all of it can be read
  // What else is there by then stays.
  bool WriteTo(platform::RegistryRoot root, const std::string& key) const;

 private:
  struct Record {
    std::vector<platform::RegistryValue> values;
    std::map<std::string, Record> subkeys;
  };
  static std::optional<Record> Read(platform::RegistryRoot root, const std::string& key);
  static bool Write(const Record& record, platform::RegistryRoot root, const std::string& key);

  std::optional<Record> record_;
};

}  // namespace installer
