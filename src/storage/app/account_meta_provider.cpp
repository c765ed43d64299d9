#include "storage/app/account_meta_provider.h"

#include "storage/app/app_tables.h"
#include "storage/base/connection.h"

namespace storage {
namespace {

const Columns kColumns = {"ID", "Type", "Valid", "Name", "Email", "DataPath"};

bool ReadRow(const Statement& statement, entity::AccountMeta* account) {
  return ReadColumns(statement, 0, &account->id, &account->type, &account->valid, &account->name, &account->email,
                     &account->data_path);
}

}  // namespace

AccountMetaProvider::AccountMetaProvider(Connection2* connection)
    : connection_(connection), table_(std::make_unique<AccountTable>(connection)) {}

AccountMetaProvider::~AccountMetaProvider() = default;

bool AccountMetaProvider::Initialize() {
  return table_->CreateTable();
}

bool AccountMetaProvider::ReadById(entity::AccountMeta* account) {
  const StatementPtr statement = table_->PrepareSelectByKey(kColumns);
  return statement && statement->BindInt64(0, account->id) && statement->Step() && ReadRow(*statement, account);
}

bool AccountMetaProvider::ReadAll(std::vector<entity::AccountMeta>* accounts) {
  accounts->clear();
  const StatementPtr statement = table_->PrepareSelect(kColumns);
  const bool read = ReadRows(statement.get(), [&](const Statement& row) { ReadRow(row, &accounts->emplace_back()); });
  if (!read) accounts->clear();
  return read;
}

bool AccountMetaProvider::Insert(entity::AccountMeta* account, int64_t highest_known) {
  int64_t highest = 0;
  ReadFirstValue(connection_->Prepare("SELECT seq FROM sqlite_sequence WHERE name='Account'").get(), &highest);
  const StatementPtr statement = table_->PrepareInsert(kColumns);
  if (!RunWith(statement.get(), std::max(highest, highest_known) + 1, account->type, account->valid, account->name,
               account->email, account->data_path)) {
    return false;
  }
  account->id = connection_->last_insert_id();
  return true;
}

bool AccountMetaProvider::DeleteById(int64_t id) {
  return table_->DeleteByKey(id);
}

bool AccountMetaProvider::UpdateName(int64_t id, const std::string& name) {
  return RunWith(table_->PrepareUpdateByKey({"Name"}).get(), name, id);
}

bool AccountMetaProvider::UpdateDataPath(int64_t id, const std::string& data_path) {
  return RunWith(table_->PrepareUpdateByKey({"DataPath"}).get(), data_path, id) && connection_->changed_rows() > 0;
}

bool AccountMetaProvider::UpdateValid(int64_t id, int32_t valid) {
  return RunWith(table_->PrepareUpdateByKey({"Valid"}).get(), valid, id);
}

}  // namespace storage
