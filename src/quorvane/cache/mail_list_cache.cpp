/*
 * Holds the mails by local id, with a second index from mailbox to ids. Both must agree: each
 * indexed id has an entry, and a mailbox has a set only while it holds mails. Adding, moving and
 * removing mails therefore change the two together.
 */
#include "quorvane/cache/mail_list_cache.h"

namespace cache {

entity::MailMetaPtr MailListCache::GetMail(int64_t mail_id) const {
  const auto found = entries_.find(mail_id);
  return found == entries_.end() ? nullptr : found->second.meta;
}

entity::MailMetas MailListCache::GetAllMails() const {
  entity::MailMetas mails;
  mails.reserve(entries_.size());
  for (const auto& [id, entry] : entries_) mails.push_back(entry.meta);
  return mails;
}

entity::MailMetas MailListCache::GetMailsOfMailbox(std::string_view mailbox) const {
  const std::set<int64_t>& ids = GetMailIdsOfMailbox(mailbox);
  entity::MailMetas mails;
  mails.reserve(ids.size());
  // Throws if the index names an id without an entry.
  for (const int64_t id : ids) mails.push_back(entries_.at(id).meta);
  return mails;
}

// The result refers to the index itself; copy it before changing the cache, which may erase the
// set.
const std::set<int64_t>& MailListCache::GetMailIdsOfMailbox(std::string_view mailbox) const {
  static const std::set<int64_t> none;
  const auto found = ids_by_mailbox_.find(mailbox);
  return found == ids_by_mailbox_.end() ? none : found->second;
}

void MailListCache::AddMails(const entity::MailMetas& mails) {
  for (const entity::MailMetaPtr& mail : mails) {
    // A mail that is already here keeps its old data and mailbox; changes go through UpdateMail.
    if (!mail || !entries_.try_emplace(mail->LocalId, mail).second) continue;
    ids_by_mailbox_[mail->Mailbox].insert(mail->LocalId);
  }
}

void MailListCache::UpdateMail(const entity::MailMetaPtr& mail) {
  // Starts from the stored entry, so that its other fields survive. A null or unknown mail ends in
  // UpdateEntry without effect.
  MailListEntry entry = FindEntry(mail ? mail->LocalId : 0);
  entry.meta = mail;
  UpdateEntry(entry);
}

void MailListCache::RemoveMails(const std::vector<int64_t>& mail_ids) {
  for (const int64_t id : mail_ids) {
    const auto found = entries_.find(id);
    if (found == entries_.end()) continue;
    // Must come before the erase, which may free the meta that names the mailbox.
    RemoveFromIndex(*found->second.meta);
    entries_.erase(found);
  }
}

void MailListCache::Clear() {
  entries_.clear();
  ids_by_mailbox_.clear();
}

MailListEntry MailListCache::FindEntry(int64_t mail_id) const {
  const auto found = entries_.find(mail_id);
  return found == entries_.end() ? MailListEntry() : found->second;
}

void MailListCache::UpdateEntry(const MailListEntry& entry) {
  if (!entry.meta) return;
  const auto found = entries_.find(entry.meta->LocalId);
  if (found == entries_.end()) return;
  // When mail 7 moves from "A" to "B", its id changes sets, and "A" disappears if it held no
  // other. The entry is replaced last, because the old mailbox is needed for this.
  if (found->second.meta->Mailbox != entry.meta->Mailbox) {
    RemoveFromIndex(*found->second.meta);
    ids_by_mailbox_[entry.meta->Mailbox].insert(entry.meta->LocalId);
  }
  found->second = entry;
}

void MailListCache::RemoveFromIndex(const entity::MailMeta& mail) {
  const auto found = ids_by_mailbox_.find(mail.Mailbox);
  // The mail must still be in the index; the lookup is not checked.
  found->second.erase(mail.LocalId);
  if (found->second.empty()) ids_by_mailbox_.erase(found);
}

}  // namespace cache
