/*
 * Gives the providers of settings their table, a way to group changes, and the encryption of old
 * clear values. OpenTable comes before any access.
 */
#include "storage/base/kv_provider.h"

#include "shared/json.h"
#include "shared/security.h"
#include "storage/base/connection.h"

namespace storage {

KVProvider::~KVProvider() = default;

bool KVProvider::RunInTransaction(const std::function<bool()>& work) {
  return connection_->RunInSavepoint(work);
}

bool KVProvider::SealClearJson(std::string_view key) {
  std::string text;
  // These cases need no work and count as success, a missing key too; false means that encrypting
  // or writing failed.
  if (!Get(key, &text) || text.empty() || shared::JsonRead(text).IsNull()) return true;
  const std::string sealed = shared::EncryptWithMachineKey(text);
  return !sealed.empty() && Set(key, sealed);
}

bool KVProvider::OpenTable(const std::string& name) {
  table_ = std::make_unique<KVTable>(connection_, name);
  return table_->CreateTable();
}

}  // namespace storage
