#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mailbox.h"
#include "storage/base/table.h"

namespace storage {

class AutomatorTable;

struct ScheduledMail {
  int64_t mail_id = 0, time = 0;  // ms; negative: missed, and the user knows
};
class ScheduleMailProvider {  // IMAP, POP3, ActiveSync
 public:
  ScheduleMailProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();
  bool GetAll(std::vector<ScheduledMail>* mails);
  bool Set(int64_t mail_id, int64_t time);  // replaces an earlier time
  bool Delete(const std::vector<int64_t>& mail_ids);

 private:
  Connection2* const connection_;
  const std::unique_ptr<Table> table_;
};

class AutomatorProvider {
 public:
  AutomatorProvider(entity::AccountKey account, Connection2* connection);
  ~AutomatorProvider();
  bool Initialize();
  bool Load(int64_t after_id, int limit, std::vector<entity::Automator>* automators);
  bool Save(std::vector<entity::Automator>* automators);  // sets Id
  bool Remove(int64_t id);

  // The mails on which rules have acted, by their fingerprints.
  bool AddRuledMails(const std::set<int64_t>& fingerprints);
  bool IsRuledMail(int64_t fingerprint);

 private:
  Connection2* const connection_;
  const std::unique_ptr<AutomatorTable> table_;
  const std::unique_ptr<Table> ruled_mails_;
};

}  // namespace storage
