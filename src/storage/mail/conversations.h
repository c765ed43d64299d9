#pragma once

#include <optional>
#include <set>
#include <string>

#include "entity/mail_meta.h"
#include "storage/base/statement_values.h"

namespace storage {

class MailMetaTable;

// Which mails are one conversation: those with the same key, Topicid, or MessageId where that is empty. A mail brings
// the first of its references as its Topicid. That alone does not hold a conversation together: programs cut the
// references, name only the mail that they answer, or begin with one that nobody here has; and mails come in any order.
// So a mail also follows the one that it answers, and those that answer it. Whoever has seen the ids of two mails can
// name both: what joins two conversations has the subject of both, and an answer with another one stands in the one
// that it answers. QX_DB.
class Conversations {
 public:
  explicit Conversations(const MailMetaTable* table) : table_(table) {}

  // For a mail that is about to be written. What turns out to be one conversation gets one key.
  bool Join(entity::MailMeta* mail);
  bool JoinStored();  // what former versions have kept apart

 private:
  bool ReadKeyOfAnswered(const entity::MailMeta& mail, std::string* key);
  bool ReadKeysOfAnswers(const entity::MailMeta& mail, std::set<std::string>* keys);
  bool MayJoin(const std::string& from, const std::string& to, int64_t mail, const std::string& topic, bool* joins);
  // That of its first mail: an answer may have another one. None: `mail` is alone there.
  bool ReadTopic(const std::string& key, int64_t mail, std::optional<std::string>* topic);
  bool Rename(const std::string& from, const std::string& to);

  const MailMetaTable* const table_;
  KeptStatement answered_, answers_, subject_, first_subject_, rename_, rename_first_;
};

}  // namespace storage
