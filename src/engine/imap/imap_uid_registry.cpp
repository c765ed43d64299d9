/*
 * Looks up, by mailbox, the uids that a server listed last, and whether they are newer than the
 * last agreement. Returned pointers lead into the map.
 */
#include "engine/imap/imap_uid_registry.h"

namespace qx {

const mail::UidResult* IMAPUidRegistry::Find(const MailboxKey& mailbox) const {
  const auto found = messages_.find(mailbox);
  return found == messages_.end() ? nullptr : &found->second.messages;
}

void IMAPUidRegistry::DidAgree(const MailboxKey& mailbox) {
  if (const auto found = messages_.find(mailbox); found != messages_.end()) found->second.is_newer = false;
}

const mail::UidResult* IMAPUidRegistry::FindNewer(const MailboxKey& mailbox) const {
  const auto found = messages_.find(mailbox);
  return found == messages_.end() || !found->second.is_newer ? nullptr : &found->second.messages;
}

// The kind of event is not looked at: each one drops all mailboxes of the account.
void IMAPUidRegistry::OnAccountEvent(const entity::AccountMeta& account) {
  std::erase_if(messages_, [&](const auto& entry) { return entry.first.account_id == account.id; });
}

}  // namespace qx
