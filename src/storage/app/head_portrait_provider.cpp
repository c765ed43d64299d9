/*
 * Reads and saves the picture records of mail addresses in app.db. Get looks up one address with a
 * statement that is kept between calls, while Save prepares its own and writes the list within one
 * savepoint. Both ignore the case of ASCII letters in the address, through the collation in the
 * query and the unique index of the table.
 */
#include "storage/app/head_portrait_provider.h"

#include "storage/app/app_tables.h"
#include "storage/base/for_each.h"

namespace storage {
namespace {

// Get and Save match these columns by position, so a change of order here must be repeated in
// both.
const Columns kColumns = {"Email", "Url", "LUrl", "UpdateTime", "RequestTime", "AccessTime", "Weight", "SourceType"};

}  // namespace

HeadPortraitProvider::HeadPortraitProvider(Connection2* connection)
    : connection_(connection), table_(std::make_unique<HeadPortraitTable>(connection)) {}

HeadPortraitProvider::~HeadPortraitProvider() = default;

bool HeadPortraitProvider::Initialize() {
  return table_->CreateTable();
}

bool HeadPortraitProvider::Get(const std::string& email, std::vector<entity::HeadPortraitData>* rows) {
  rows->clear();
  const StatementUse statement =
      select_.Use([this] { return table_->PrepareSelect(kColumns, "WHERE Email=? COLLATE NOCASE LIMIT 1"); });
  if (!statement || !statement->BindText(0, email)) return false;
  if (statement->Step()) {
    entity::HeadPortraitData& row = rows->emplace_back();
    ReadColumns(*statement, 0, &row.Email, &row.Url, &row.LUrl, &row.UpdateTime, &row.RequestTime, &row.AccessTime,
                &row.Weight, &row.SourceType);
  }
  // An unknown address also ends without a row. Only ok() tells that apart from a failed read, so
  // true with an empty list means not found.
  return statement->ok();
}

bool HeadPortraitProvider::Save(const std::vector<entity::HeadPortraitData>& rows) {
  const StatementPtr statement = table_->PrepareInsert(kColumns, InsertMode::kReplace);
  return ForEachInSavepoint(connection_, statement.get(), rows, [&](const entity::HeadPortraitData& row) {
    return RunWith(statement.get(), row.Email, row.Url, row.LUrl, row.UpdateTime, row.RequestTime, row.AccessTime,
                   row.Weight, row.SourceType);
  });
}

}  // namespace storage
