#pragma once

#include <set>
#include <string>

#include "entity/mail_meta.h"
#include "storage/base/statement_values.h"

namespace storage {

class MailMetaTable;

// Which mails are one conversation: those with the same key, Topicid, or MessageId where that is empty. A mail brings
// the first of its references as its Topicid. That alone does not hold a conversation together: programs cut the
// references, name only the mail that they answer, or begin with one that nobody here has; and mails come in any order.
// So a mail also follows the one that it answers, and those that answer it. QX_DB.
class Conversations {
 public:
  explicit Conversations(const MailMetaTable* table) : table_(table) {}

  // For a mail that is about to be written. What turns out to be one conversation gets one key.
  bool Join(entity::MailMeta* mail);
  bool JoinStored();  // what former versions have kept apart

 private:
  bool ReadKeyOfAnswered(const entity::MailMeta& mail, std::string* key);
  bool ReadKeysOfAnswers(const entity::MailMeta& mail, std::set<std::string>* keys);
  bool Rename(const std::string& from, const std::string& to);

  const MailMetaTable* const table_;
  KeptStatement answered_, answers_, rename_, rename_first_;
};

}  // namespace storage
