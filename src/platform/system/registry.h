#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace platform {

namespace sql {
class Connection;
}

enum class RegistryRoot { kCurrentUser, kLocalMachine, kClassesRoot };  // the last: classes of both, the user's first

struct RegistryValue {
  std::string name;   // "": the key's own
  uint32_t type = 1;  // 1 text, 4 and 11 numbers of 32 and 64 bits; others are kept as they are
  std::string data;   // text: UTF-8 without a final zero; numbers: little-endian
};

// Keys with typed values, shared by the client and the installer, in a file outside the data folder. Paths have "\"
// between their parts; names are found without regard to ASCII case and kept as written. All roots are the user's own.
// Any thread. What lists answer none, and ReadValue false, could not be read.
class Registry {
 public:
  static Registry* GetInstance();
  static std::string GetFolder();  // of its file
  Registry();
  ~Registry();

  bool KeyExists(RegistryRoot root, const std::string& key);
  enum Created { kFailed, kNew, kExisting };
  Created CreateKey(RegistryRoot root, const std::string& key);               // with its parents
  bool DeleteKey(RegistryRoot root, const std::string& key, bool recursive);  // else only an empty one; missing: true
  std::optional<std::vector<std::string>> GetSubkeys(RegistryRoot root, const std::string& key);
  std::optional<std::vector<RegistryValue>> GetValues(RegistryRoot root, const std::string& key);  // as they were made
  bool ReadValue(RegistryRoot root, const std::string& key, const std::string& name,
                 std::optional<RegistryValue>* value);
  std::optional<RegistryValue> GetValue(RegistryRoot root, const std::string& key, const std::string& name);
  bool SetValue(RegistryRoot root, const std::string& key, const RegistryValue& value);  // the key must exist
  bool DeleteValue(RegistryRoot root, const std::string& key, const std::string& name);  // missing: false

  bool DeleteIfEmpty();  // the file goes when no value is left in it

  // All that `changes` does here or, when it answers false, nothing. Many changes then wait for the disk once.
  bool ChangeTogether(const std::function<bool()>& changes);

 private:
  bool Open();
  std::optional<std::vector<int64_t>> Find(RegistryRoot root, const std::string& key);

  std::recursive_mutex lock_;
  std::unique_ptr<sql::Connection> database_;
};

}  // namespace platform
