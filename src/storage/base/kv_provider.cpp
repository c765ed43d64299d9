#include "storage/base/kv_provider.h"

#include "storage/base/connection.h"

namespace storage {

KVProvider::~KVProvider() = default;

bool KVProvider::RunInTransaction(const std::function<bool()>& work) {
  return connection_->RunInSavepoint(work);
}

bool KVProvider::OpenTable(const std::string& name) {
  table_ = std::make_unique<KVTable>(connection_, name);
  return table_->CreateTable();
}

}  // namespace storage
