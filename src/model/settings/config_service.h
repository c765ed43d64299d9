#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <variant>

#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/json.h"

namespace storage {
class KVProvider;
}

namespace config {

using ConfigValue = std::variant<bool, int32_t, std::string>;
using ConfigValueMap = std::map<std::string, ConfigValue, std::less<>>;

// Settings by name, of the application or of one account. Which there are, with types and defaults, stands in a table;
// a name or a type that the table does not have reads as false, 0 or "", and is not set. UI thread.
//
// Setters change the memory only: call Serialize afterwards, or SerializeAfter when changes come in bursts.
class ConfigService {
 public:
  // `keys`: every setting with its default. `provider`: where they are stored, asked on QX_DB; null: not open.
  ConfigService(const ConfigValueMap& keys, std::function<storage::KVProvider*()> provider);

  bool GetBool(std::string_view key) const { return Get<bool>(key); }
  int32_t GetInt(std::string_view key) const { return Get<int32_t>(key); }
  const std::string& GetString(std::string_view key) const { return Get<std::string>(key); }
  void SetBool(std::string_view key, bool value) { Set(key, value); }
  void SetInt(std::string_view key, int32_t value) { Set(key, value); }
  void SetString(std::string_view key, const std::string& value) { Set(key, value); }

  // A record that is kept as JSON in a text. What is not stored keeps the record's default.
  template <class T>
  T GetRecord(std::string_view key) const {
    T record;
    if (const std::string& text = GetString(key); !text.empty()) record.FromJson(shared::JsonRead(text));
    return record;
  }
  void SetRecord(std::string_view key, const shared::JsonSeriable& record) {
    SetString(key, shared::JsonWrite(record.ToJson()));
  }

  void Serialize();                       // writes what changed, one batch after the other
  void SerializeAfter(int64_t delay_ms);  // the earliest of several counts
  // Writes all that may not be stored yet, whatever is under way. For the end, when no reply comes any more.
  void Flush();

  void ApplyLoadedValues(const ConfigValueMap& loaded);

 private:
  enum class State { kClean, kChanged, kWriting };
  struct Entry {
    ConfigValue value;
    State state = State::kClean;
  };
  template <class T>
  const T& Get(std::string_view key) const;
  template <class T>
  void Set(std::string_view key, const T& value);
  void DidSerialize(bool stored);

  const ConfigValueMap& keys_;
  const std::function<storage::KVProvider*()> provider_;
  std::map<std::string, Entry, std::less<>> values_;  // those that were loaded or set
  bool write_pending_ = false, write_again_ = false;
  platform::Timer timer_;
  int64_t deadline_ = 0;  // of the timer, in steady time
  platform::WeakBinder weak_;
};

}  // namespace config
