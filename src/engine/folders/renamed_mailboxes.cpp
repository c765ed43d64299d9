/*
 * Carries mailbox renames, given as pairs of old id and new mailbox, into the caches, the
 * observers and the mail rules. For each pair the cached mails move first, then the mailbox entry
 * is replaced, and only then do observers hear of it, so that they find the caches already
 * changed. The rules get all new ids in one commit after the loop.
 */
#include "engine/folders/renamed_mailboxes.h"

#include "engine/rules/rule_folders.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"

namespace qx {
namespace {

entity::MailMetas MoveCachedMails(int64_t account, const std::string& from, const std::string& to) {
  entity::MailMetas moved;
  cache::MailListCache* const cache = cache::GetMailListCache(account);
  if (!cache) return moved;
  for (const auto& [id, mail] : cache->GetMailsOfMailbox(from)) {
    // Each mail is copied before its mailbox changes, so whoever holds the old pointer sees no
    // change.
    const auto changed = std::make_shared<entity::MailMeta>(*mail);
    changed->Mailbox = to;
    moved.push_back(changed);
  }
  // A second loop, so that no update touches the cache while the mails of `from` are being walked.
  for (const entity::MailMetaPtr& mail : moved) cache->UpdateMail(mail);
  return moved;
}

}  // namespace

void PublishRenamedMailboxes(int64_t account, const storage::AccountStorage::RenamedMailboxes& renamed) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  const RulesMailboxUpdate rules(account);
  RulesMailboxUpdate::Texts new_ids;
  for (const auto& [old_id, mailbox] : renamed) {
    new_ids[old_id] = mailbox.Id;
    const entity::MailMetas moved = MoveCachedMails(account, old_id, mailbox.Id);
    // If this fails, no observer hears of the pair, but its new id is already in new_ids and still
    // reaches the rules.
    if (!cache::ReplaceMailbox(account, old_id, mailbox)) continue;
    const FolderOperationInfo before{.mailbox_id = old_id};
    const FolderOperationInfo after{
        .parent_id = mailbox.Parent, .mailbox_id = mailbox.Id, .display_name = mailbox.DisplayName};
    notify::FolderNotification::GetList()->Notify(&notify::FolderNotification::Observer::OnFolderUpdated, *meta, before,
                                                  after);
    if (moved.empty()) continue;
    // Sent mails are in the conversations of other folders, and stay there.
    using Observer = notify::MailNotification::Observer;
    const auto event = mailbox.Type == entity::kSent ? &Observer::OnMailMetasChanged : &Observer::OnMailsMoved;
    notify::MailNotification::GetList()->Notify(event, moved);
  }
  rules.Commit(new_ids);
}

}  // namespace qx
