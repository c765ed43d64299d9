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
// So a mail also follows the one that it answers, and those that answer it. But whoever has seen a mail's id can name
// it, and who deletes an advertisement deletes its conversation: a mail with another subject begins one of its own,
// which has the named id and that subject as its key. QX_DB.
class Conversations {
 public:
  explicit Conversations(const MailMetaTable* table) : table_(table) {}

  // For a mail that is about to be written. What turns out to be one conversation gets one key.
  bool Join(entity::MailMeta* mail);
  bool JoinStored();  // what former versions have kept apart

 private:
  // All of them look only at mails with that topic.
  bool ReadKeysOfAnswered(const entity::MailMeta& mail, const std::string& topic, std::string* key,
                          std::set<std::string>* keys);
  bool ReadKeysOfAnswers(const std::string& answered, const std::string& topic, int most, std::set<std::string>* keys);
  // That of the mail with this id, or else of the oldest: an answer may have another one. None: `mail` is alone there.
  bool ReadTopicOfFirst(const std::string& key, int64_t mail, std::optional<std::string>* topic);
  bool ReadTopic(const std::string& key, int64_t mail, std::optional<std::string>* topic);
  bool ChooseLongest(const std::set<std::string>& keys, std::string* key);
  bool Rename(const std::string& from, const std::string& to);

  const MailMetaTable* const table_;
  KeptStatement answered_, answers_, subject_, first_subject_, count_, rename_, rename_first_;
};

}  // namespace storage
