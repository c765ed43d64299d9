#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mail_content.h"
#include "storage/base/statement_values.h"

namespace storage {

class Connection2;
class MailContentTable;

// The bodies of one account's mails, compressed in content.db. QX_DB. A write changes its records while it runs.
class MailContentProvider {
 public:
  MailContentProvider(entity::AccountKey account, Connection2* connection);
  ~MailContentProvider();
  bool Initialize();

  // Records of the account kind's class. LocalId 0 is a new row and gets its id; else the row of that id is replaced.
  // After a failure nothing is stored, and new records have no id.
  bool Insert(const std::vector<entity::MailContentPtr>& contents);
  bool UpdateBodies(const std::vector<entity::MailContentPtr>& contents);  // those with a body
  bool QueryByMailId(int64_t mail_id, bool only_calendar,
                     std::vector<entity::MailContentPtr>* contents);                         // by LocalId, uncompressed
  bool QueryStoredByMailId(int64_t mail_id, std::vector<entity::MailContentPtr>* contents);  // compressed as they are
  bool DeleteByMailId(int64_t mail_id);
  bool DeleteOthers(int64_t mail_id, const std::set<int64_t>& kept);  // of the mail, but for these rows
  bool KeepMailsWithoutContent(std::set<int64_t>* mail_ids);          // takes out every id with a stored body

 private:
  bool Query(int64_t mail_id, std::string_view where, std::vector<entity::MailContentPtr>* contents);

  const entity::AccountKey account_;
  Connection2* const connection_;
  const std::unique_ptr<MailContentTable> table_;
  KeptStatement insert_;
};

}  // namespace storage
