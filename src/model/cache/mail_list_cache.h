#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "entity/mail_meta.h"

namespace cache {

struct MailListEntry {
  entity::MailMetaPtr meta;   // null: no such mail
  int64_t send_state = 0;     // 0 sent or nothing to send, 1 being sent, 2 failed
  bool content_ready = true;  // false: the list has yet to fetch the body ahead
  bool inline_ready = true;   // likewise the inline pictures
};

// The mails of one account that lists show or have shown.
class MailListCache {
 public:
  using Entries = std::unordered_map<int64_t, MailListEntry>;
  using MailsById = std::map<int64_t, entity::MailMetaPtr>;

  // Both are not to be changed during a walk.
  const Entries& entries() const { return entries_; }
  const MailsById& GetMailsOfMailbox(std::string_view mailbox) const;
  entity::MailMetaPtr GetMail(int64_t mail_id) const;  // null: none
  entity::MailMetas GetAllMails() const;               // by id

  void AddMails(const entity::MailMetas& mails);     // one that is there stays as it is
  void UpdateMail(const entity::MailMetaPtr& mail);  // keeps state and marks; one that is not there is not added
  void RemoveMails(const std::vector<int64_t>& mail_ids);
  void Clear();

  MailListEntry FindEntry(int64_t mail_id) const;  // a default entry: none
  void UpdateEntry(const MailListEntry& entry);    // as UpdateMail, with state and marks

 private:
  void RemoveFromMailbox(const entity::MailMeta& mail);

  Entries entries_;
  std::map<std::string, MailsById, std::less<>> by_mailbox_;
};

}  // namespace cache
