#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "storage/base/kv_table.h"

namespace storage {

// Base of the providers of settings. Until its table is open every read and write answers false.
class KVProvider {
 public:
  explicit KVProvider(Connection2* connection) : connection_(connection) {}
  virtual ~KVProvider();
  virtual bool Initialize() = 0;

  template <class T>
  bool Get(std::string_view key, T* value) const {
    return table_ && table_->Get(key, value);
  }
  template <class T>
  bool Set(std::string_view key, const T& value) {
    return table_ && table_->Set(key, value);
  }
  bool Remove(std::string_view key) { return table_ && table_->Remove(key); }
  // A work that answers false leaves nothing behind.
  bool RunInTransaction(const std::function<bool()>& work);

 protected:
  bool OpenTable(const std::string& name);
  Connection2* connection() const { return connection_; }
  bool SetBlob(std::string_view key, std::string_view data) { return table_ && table_->SetBlob(key, data); }
  // A JSON text that an earlier version stored in the clear goes under the machine key; any other value stays.
  bool SealClearJson(std::string_view key);

 private:
  Connection2* const connection_;
  std::unique_ptr<KVTable> table_;
};

}  // namespace storage
