/*
 * Stores the folders of an account by id and hands out copies, so a change to a returned record
 * has no effect until UpdateMailbox gets it. Clear empties only the folders: renamings and refused
 * ids outlast it.
 */
#include "model/cache/mailbox_cache.h"

namespace cache {

entity::Mailboxes MailboxCache::GetMailboxes() const {
  entity::Mailboxes mailboxes;
  mailboxes.reserve(mailboxes_.size());
  for (const auto& [id, mailbox] : mailboxes_) mailboxes.push_back(mailbox);
  return mailboxes;
}

entity::Mailbox MailboxCache::GetMailboxByType(int type) const {
  // There is no index by type, so this walks the folders in the order of their ids.
  for (const auto& [id, mailbox] : mailboxes_) {
    if (mailbox.Type == type) return mailbox;
  }
  return {};
}

entity::Mailbox MailboxCache::GetMailbox(std::string_view id) const {
  const auto found = mailboxes_.find(id);
  return found == mailboxes_.end() ? entity::Mailbox() : found->second;
}

void MailboxCache::AddMailboxes(const entity::Mailboxes& mailboxes) {
  for (const entity::Mailbox& mailbox : mailboxes) mailboxes_.try_emplace(mailbox.Id, mailbox);
}

void MailboxCache::UpdateMailbox(const entity::Mailbox& mailbox) {
  const auto found = mailboxes_.find(mailbox.Id);
  // The id is the key, so a folder under a new id is not found here and nothing changes.
  if (found != mailboxes_.end()) found->second = mailbox;
}

bool MailboxCache::RemoveMailbox(std::string_view id) {
  const auto found = mailboxes_.find(id);
  if (found == mailboxes_.end()) return false;
  mailboxes_.erase(found);
  return true;
}

// renames_ knows only the renamings; which ids exist now it learns from the function passed in.
std::string MailboxCache::GetPresentId(const std::string& id) const {
  return renames_.GetPresentId(id, [this](const std::string& each) { return mailboxes_.contains(each); });
}

}  // namespace cache
