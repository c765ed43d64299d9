#pragma once

#include <cstdint>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

// Whether a mail is read, starred and answered, as a server and the store know it.
struct MailMarks {
  explicit MailMarks(const entity::MailMeta& mail)
      : unread(mail.Unread), starred(mail.Starred), replied(mail.Replied) {}
  MailMarks(bool unread, bool starred, bool replied) : unread(unread), starred(starred), replied(replied) {}
  // What the user has done since the server was asked. False: the server has the mail no longer as it is here.
  bool Overlay(const entity::SyncInfo& change);
  void WriteTo(entity::MailMeta* mail) const;
  friend bool operator==(const MailMarks&, const MailMarks&) = default;

  bool unread, starred, replied;
};

// The account's changes of which the server has yet to learn, behind those that are there. UI thread.
void AddQueuedChanges(int64_t account, std::vector<entity::SyncInfo>* changes);

// The store has taken these marks: caches and observers learn them. What the user did while they were stored is stored
// behind them, and the caches have it already. UI thread.
void PublishMarks(int64_t account, const entity::MailMetas& changed);

}  // namespace qx
