#include "storage/contacts/contact_view_provider.h"

#include "storage/base/connection.h"
#include "storage/contacts/contact_tables.h"

namespace storage {

ContactViewProvider::ContactViewProvider(Connection2* connection)
    : table_(std::make_unique<ContactViewTable>(connection)) {}

ContactViewProvider::~ContactViewProvider() = default;

bool ContactViewProvider::Initialize() {
  return table_->CreateTable();
}

bool ContactViewProvider::GetAll(std::vector<entity::ContactView>* views) {
  return table_->ReadRecords("ORDER BY CID ASC", views);
}

bool ContactViewProvider::GetAllByEmail(std::map<std::string, std::vector<entity::ContactView>>* views) {
  views->clear();
  std::vector<entity::ContactView> all;
  if (!GetAll(&all)) return false;
  for (entity::ContactView& view : all) (*views)[view.email].push_back(std::move(view));
  return true;
}

bool ContactViewProvider::GetByEmails(const std::set<std::string>& emails, std::vector<entity::ContactView>* views) {
  views->clear();
  const StatementPtr statement = table_->PrepareSelectRecords("WHERE email=? COLLATE NOCASE");
  for (const std::string& email : emails) {
    if (statement) statement->Reset();
    if (!statement || !statement->BindText(0, email) ||
        !ReadRows(statement.get(), [&](const Statement& row) { table_->ReadRecord(row, &views->emplace_back()); })) {
      views->clear();
      return false;
    }
  }
  return true;
}

bool ContactViewProvider::MatchEmail(const std::string& prefix, std::vector<entity::ContactView>* views) {
  views->clear();
  return prefix.empty() || table_->ReadRecords("WHERE email LIKE ? ESCAPE '\\'", views, MakePrefixPattern(prefix));
}

}  // namespace storage
