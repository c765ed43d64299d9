#pragma once

#include <cstdint>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mailbox.h"

namespace storage {

class Connection2;

struct ScheduledMail {
  int64_t mail_id = 0, time = 0;  // ms
};
class ScheduleMailProvider {  // IMAP, POP3, ActiveSync
 public:
  ScheduleMailProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();
  bool GetAll(std::vector<ScheduledMail>* mails);
  bool Set(int64_t mail_id, int64_t time);  // replaces an earlier time
  bool Delete(const std::vector<int64_t>& mail_ids);
};

class AutomatorProvider {
 public:
  AutomatorProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();
  bool Load(int64_t after_id, int limit, std::vector<entity::Automator>* automators);
  bool Save(std::vector<entity::Automator>* automators);  // sets Id
  bool Remove(int64_t id);
};

}  // namespace storage
