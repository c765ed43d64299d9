#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

// One part of a change, small enough for one task: the store and its queue for the server get it, the caches and the
// search index, and the observers are told. UI thread.
void ApplyFlagChange(const entity::MailMetas& mails, entity::SyncType type);  // or deletes them; of any accounts
// Answers those that have moved, as they were before.
entity::MailMetas ApplyMove(int64_t account, const entity::MailMetas& mails, const std::string& target);

// Callers may hold records that are older than the last change: these are as they are now.
entity::MailMetas SelectCurrent(const entity::MailMetas& mails,
                                const std::function<bool(const entity::MailMeta& mail)>& wanted);
bool NeedsFlagChange(const entity::MailMeta& mail, entity::SyncType type);

}  // namespace qx
