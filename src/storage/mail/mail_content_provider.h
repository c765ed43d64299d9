#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mail_content.h"

namespace platform::sql {
class Statement;
}

namespace storage {

class Connection2;

// The rows of content.MailContent. Row layout and transactions: see storage::MailContentTable
// and storage::ScopedBodyCompression.
class MailContentProvider {
 public:
  MailContentProvider(entity::AccountKey account, Connection2* connection);
  ~MailContentProvider();
  bool Initialize();
  void Close();

  // Records of the account kind's class. New rows set LocalId; after a failure it is 0 again.
  bool Insert(const std::vector<entity::MailContentPtr>& contents);
  bool UpdateBodies(const std::vector<entity::MailContentPtr>& contents);  // those with a body
  bool QueryByMailId(int64_t mail_id, bool only_calendar,
                     std::vector<entity::MailContentPtr>* contents);  // by LocalId, uncompressed
  bool DeleteByMailId(int64_t mail_id);
  // Removes every id whose content is stored; 100 ids to a query.
  bool KeepMailsWithoutContent(std::set<int64_t>* mail_ids);

 private:
  bool InsertImfRow(const entity::MailContentPtr& content);
  bool InsertRoravRows(const std::vector<entity::MailContentPtr>& contents);
  bool BindCommonColumns(platform::sql::Statement* statement, const entity::MailContent& content);
  bool ReadCommonColumns(platform::sql::Statement* statement, entity::MailContent* content);
};

}  // namespace storage
