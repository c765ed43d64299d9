#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "entity/mail.h"

namespace mail {

// To whom a mail goes: To, Cc and Bcc, or `others` in place of them. Each once.
std::vector<std::string> CollectRecipients(const entity::Mail* mail, std::vector<entity::MailAddress> others = {});

// Whom a mail that is sent separately has reached. When it is sent again, after a broken connection or by the next run
// of the client, it goes to the others only. One whose text or files were changed is another mail. On a thread that may
// wait, as a session's: each call does so for the disk.
class ReachedRecipients {
 public:
  explicit ReachedRecipients(const entity::Mail& mail);
  bool Contains(const std::string& recipient) const { return reached_.contains(recipient); }
  void Add(const std::string& recipient);  // before the next one gets his mail
  // Of the message that a recipient gets, however often it is sent. 40 characters.
  std::string MakeId(const std::string& recipient) const;
  void DidReachAll();  // until the mail is filed as a sent one, the store knows it still

 private:
  std::string Key() const { return message_id_ + ' ' + text_; }

  const int64_t account_;
  const std::string message_id_, text_;  // ""; a fingerprint
  std::set<std::string> reached_;
};

}  // namespace mail
