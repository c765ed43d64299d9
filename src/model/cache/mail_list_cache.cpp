/*
 * Holds the mails of an account in two maps: entries_ by id, with send state and marks, and
 * by_mailbox_, which lists the same records by folder and id. Adding, updating and removing touch
 * both, and a mail is listed under the Mailbox of the record in its entry. A folder that loses its
 * last mail is dropped from the map.
 */
#include "model/cache/mail_list_cache.h"

#include "platform/base/free_elsewhere.h"

namespace cache {

const MailListCache::MailsById& MailListCache::GetMailsOfMailbox(std::string_view mailbox) const {
  static const MailsById none;
  const auto found = by_mailbox_.find(mailbox);
  return found == by_mailbox_.end() ? none : found->second;
}

entity::MailMetaPtr MailListCache::GetMail(int64_t mail_id) const {
  const auto found = entries_.find(mail_id);
  return found == entries_.end() ? nullptr : found->second.meta;
}

entity::MailMetas MailListCache::GetAllMails() const {
  entity::MailMetas mails;
  mails.reserve(entries_.size());
  for (const auto& [id, entry] : entries_) mails.push_back(entry.meta);
  // entries_ has no order of its own.
  std::ranges::sort(mails, {}, [](const entity::MailMetaPtr& mail) { return mail->LocalId; });
  return mails;
}

void MailListCache::AddMails(const entity::MailMetas& mails) {
  for (const entity::MailMetaPtr& mail : mails) {
    // A null or a known id must not reach by_mailbox_, or the folder would show another record
    // than the entry.
    if (!mail || !entries_.try_emplace(mail->LocalId, mail).second) continue;
    by_mailbox_[mail->Mailbox][mail->LocalId] = mail;
  }
}

// Starts from the stored entry to keep its state and marks. A null mail or an unknown id needs no
// check, since UpdateEntry ignores both.
void MailListCache::UpdateMail(const entity::MailMetaPtr& mail) {
  MailListEntry entry = FindEntry(mail ? mail->LocalId : 0);
  entry.meta = mail;
  UpdateEntry(entry);
}

void MailListCache::RemoveMails(const std::vector<int64_t>& mail_ids) {
  for (const int64_t id : mail_ids) {
    const auto found = entries_.find(id);
    if (found == entries_.end()) continue;
    // The folder is read from the entry's record, so the entry goes last.
    RemoveFromMailbox(*found->second.meta);
    entries_.erase(found);
  }
}

void MailListCache::Clear() {
  constexpr size_t kMany = 1000;
  if (entries_.size() > kMany) platform::FreeElsewhere(std::move(entries_), std::move(by_mailbox_));
  // A container that was moved from may still hold something, so both are cleared in either case.
  entries_.clear();
  by_mailbox_.clear();
}

MailListEntry MailListCache::FindEntry(int64_t mail_id) const {
  const auto found = entries_.find(mail_id);
  return found == entries_.end() ? MailListEntry() : found->second;
}

void MailListCache::UpdateEntry(const MailListEntry& entry) {
  if (!entry.meta) return;
  const auto found = entries_.find(entry.meta->LocalId);
  if (found == entries_.end()) return;
  // The old record names the folder to leave, so it is needed before the entry is overwritten.
  if (found->second.meta->Mailbox != entry.meta->Mailbox) RemoveFromMailbox(*found->second.meta);
  by_mailbox_[entry.meta->Mailbox][entry.meta->LocalId] = entry.meta;
  found->second = entry;
}

// The mail must be listed under its Mailbox; the callers pass the record of a stored entry.
void MailListCache::RemoveFromMailbox(const entity::MailMeta& mail) {
  const auto found = by_mailbox_.find(mail.Mailbox);
  found->second.erase(mail.LocalId);
  if (found->second.empty()) by_mailbox_.erase(found);
}

}  // namespace cache
