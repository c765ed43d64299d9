/*
 * Keeps texts under string keys in one table, encrypted on the way in and decrypted on the way
 * out. The keys themselves are bound as they are, so that rows can be found by them. Initialize
 * comes first, as the other calls need the table.
 */
#include "storage/app/stat_provider.h"

#include "shared/security.h"
#include "storage/app/app_tables.h"

namespace storage {

StatProvider::StatProvider(Connection2* connection) : table_(std::make_unique<StatTable>(connection)) {}

StatProvider::~StatProvider() = default;

bool StatProvider::Initialize() {
  return table_->CreateTable();
}

bool StatProvider::Read(const std::string& key, std::string* text) {
  const StatementPtr statement = table_->PrepareSelectByKey({"g"});
  std::string sealed;
  if (!statement || !statement->BindText(0, key) || !ReadFirstValue(statement.get(), &sealed)) return false;
  std::string plain = shared::DecryptWithFixedKey(sealed);
  // `text` keeps what it held whenever the answer is false.
  if (plain.empty()) return false;
  *text = std::move(plain);
  return true;
}

bool StatProvider::Write(const std::string& key, const std::string& text) {
  const std::string sealed = shared::EncryptWithFixedKey(text);
  // A failed encryption ends here, before the old row is replaced.
  return !sealed.empty() && RunWith(table_->PrepareInsert({"b", "g"}, InsertMode::kReplace).get(), key, sealed);
}

bool StatProvider::Delete(const std::string& key) {
  return table_->DeleteByKey(key);
}

}  // namespace storage
