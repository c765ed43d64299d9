/*
 * Looks contacts up through the contact view, by whole address or by prefix, and keeps a map of
 * all contacts' addresses read from the value table. The view is queried anew at each call, while
 * the map is filled at the first GetEmails and then reused. Whoever changes contacts must
 * therefore call ForgetEmails, or old addresses are returned.
 */
#include "storage/contacts/contact_view_provider.h"

#include "entity/contact_value_kinds.h"
#include "storage/base/connection.h"
#include "storage/contacts/contact_tables.h"

namespace storage {

ContactViewProvider::ContactViewProvider(Connection2* connection)
    : table_(std::make_unique<ContactViewTable>(connection)),
      values_(std::make_unique<ContactExDataTable>(connection)) {}

ContactViewProvider::~ContactViewProvider() = default;

bool ContactViewProvider::Initialize() {
  return table_->CreateTable();
}

bool ContactViewProvider::GetAll(std::vector<entity::ContactView>* views) {
  return table_->ReadRecords("ORDER BY CID ASC", views);
}

bool ContactViewProvider::GetByEmails(const std::set<std::string>& emails, std::vector<entity::ContactView>* views) {
  views->clear();
  constexpr size_t kAtOnce = 500;
  auto email = emails.begin();
  for (size_t done = 0; done < emails.size(); done += kAtOnce) {
    // SQLite limits the parameters of a statement, so 1200 addresses go as 500, 500 and 200. The
    // iterator `email` runs on from one batch to the next.
    const int count = static_cast<int>(std::min(kAtOnce, emails.size() - done));
    std::string where = "WHERE email COLLATE NOCASE IN (?";
    for (int i = 1; i < count; ++i) where += ",?";
    const StatementPtr statement = table_->PrepareSelectRecords(where + ")");
    bool bound = statement != nullptr;
    for (int i = 0; bound && i < count; ++i) bound = statement->BindText(i, *email++);
    if (!bound ||
        !ReadRows(statement.get(), [&](const Statement& row) { table_->ReadRecord(row, &views->emplace_back()); })) {
      // Views of earlier batches go too, so a failure leaves no partial result.
      views->clear();
      return false;
    }
  }
  return true;
}

bool ContactViewProvider::MatchEmail(const std::string& prefix, std::vector<entity::ContactView>* views) {
  views->clear();
  // An empty prefix succeeds with no views; as a pattern it would match every address.
  return prefix.empty() || table_->ReadRecords("WHERE email LIKE ? ESCAPE '\\'", views, MakePrefixPattern(prefix));
}

const std::vector<std::string>& ContactViewProvider::GetEmails(int64_t cid) {
  static const std::vector<std::string> none;
  if (!emails_) {
    // Not through the view, which does not know the order of a contact's addresses.
    const StatementPtr statement = values_->PrepareSelect({"CID", "Data0"}, "WHERE MimeId=? ORDER BY LocalId");
    // Once filled, the map also answers for contacts without addresses, with no further query. A
    // failed read resets it, so the next call tries again.
    auto& emails = emails_.emplace();
    if (!statement || !statement->BindInt64(0, entity::kEmailValue) ||
        !ReadRows(statement.get(),
                  [&](const Statement& row) { emails[row.GetInt64(0)].emplace_back(row.GetText(1)); })) {
      ForgetEmails();
      return none;
    }
  }
  const auto found = emails_->find(cid);
  // The reference points into the map and is dead after ForgetEmails.
  return found == emails_->end() ? none : found->second;
}

}  // namespace storage
