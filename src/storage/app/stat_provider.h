#pragma once

#include <memory>
#include <string>

namespace storage {

class Connection2;
class StatTable;

class StatProvider {  // table bg; the values are encrypted with shared::EncryptWithFixedKey
 public:
  explicit StatProvider(Connection2* connection);
  ~StatProvider();
  bool Initialize();
  bool Read(const std::string& key, std::string* text);  // false: none, or it decrypts to ""
  bool Write(const std::string& key, const std::string& text);
  bool Delete(const std::string& key);

 private:
  const std::unique_ptr<StatTable> table_;
};
StatProvider* GetStatProvider();  // null: app.db is not open

}  // namespace storage
