/*
 * Looks up and changes the folders in an account's MailboxCache and hands them out as copies, so
 * changing a result does not change the cache. The starred view is made up when the cache has no
 * folder of that type, and a full update leaves it out of what is stored. Single changes go
 * through a copy that is written back. Only a full update compares old and new folders and tells
 * the folder observers here; replacing or renaming one folder notifies nobody in this code.
 */
#include "model/lookup/mailbox_cache_util.h"

#include <algorithm>
#include <charconv>
#include <tuple>

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/mailbox_cache.h"
#include "model/notify/notification_center.h"
#include "storage/mail/local_mailboxes.h"

namespace cache {
namespace {

// Sets just what identifies the view; the other fields, the display name among them, keep their
// defaults.
entity::Mailbox MakeStarredMailbox(const entity::AccountKey& account) {
  entity::Mailbox mailbox;
  mailbox.account_id = account.id;
  mailbox.account_kind = account.kind;
  mailbox.Id = storage::GetStarredMailboxId(account);
  mailbox.Type = entity::kStarred;
  return mailbox;
}

// Copies the folders for which `matches` is true, in the order of the cache's map. Without a cache
// the result is empty.
template <class Matches>
entity::Mailboxes Select(int64_t account, Matches matches) {
  entity::Mailboxes selected;
  if (const MailboxCache* cache = GetMailboxCache(account)) {
    for (const auto& [id, mailbox] : cache->all()) {
      if (matches(mailbox)) selected.push_back(mailbox);
    }
  }
  return selected;
}

// False: there is no such folder.
template <class Change>
bool ChangeMailbox(int64_t account, const std::string& id, Change change) {
  MailboxCache* cache = GetMailboxCache(account);
  entity::Mailbox mailbox = cache ? cache->GetMailbox(id) : entity::Mailbox();
  // Without a cache the record is a default one with an empty id, so this line also keeps the null
  // pointer from being used below.
  if (mailbox.Id.empty()) return false;
  change(&mailbox);
  cache->UpdateMailbox(mailbox);
  return true;
}

}  // namespace

entity::Mailboxes GetMailboxes(int64_t account) {
  entity::Mailboxes mailboxes = Select(account, [](const entity::Mailbox&) { return true; });
  const AccountMetaPtr meta = GetAccountMeta(account);
  // Added only if the account is still known, since its key is needed for the id, and only if no
  // starred folder is there already, so that the view does not appear twice.
  if (meta && std::ranges::find(mailboxes, entity::kStarred, &entity::Mailbox::Type) == mailboxes.end()) {
    mailboxes.push_back(MakeStarredMailbox(meta->key()));
  }
  return mailboxes;
}

entity::Mailbox GetMailboxById(int64_t account, const std::string& mailbox) {
  const MailboxCache* cache = GetMailboxCache(account);
  if (!cache) return {};
  // A cached folder comes first; the starred id is recognised only after that, because the view
  // usually has no entry in the cache.
  if (cache->all().contains(mailbox)) return cache->GetMailbox(mailbox);
  return storage::IsStarredMailbox(mailbox) ? GetMailboxByType(account, entity::kStarred) : entity::Mailbox();
}

entity::Mailbox GetMailboxByType(int64_t account, int type) {
  const MailboxCache* cache = GetMailboxCache(account);
  if (!cache) return {};
  entity::Mailbox mailbox = cache->GetMailboxByType(type);
  if (type == entity::kStarred && mailbox.Id.empty()) return MakeStarredMailbox(GetAccountMeta(account)->key());
  return mailbox;
}

std::string GetPresentMailboxId(int64_t account, const std::string& id) {
  const MailboxCache* cache = GetMailboxCache(account);
  // Without a cache nothing is known of renamings, so the id comes back unchanged.
  return cache ? cache->GetPresentId(id) : id;
}

entity::Mailboxes SelectMailboxes(int64_t account, const std::set<int>& types, bool include) {
  return Select(account, [&](const entity::Mailbox& mailbox) {
    // Folders that are not selectable are left out in both directions, also when the set lists the
    // types to exclude.
    return mailbox.Selectable && types.contains(mailbox.Type) == include;
  });
}

entity::Mailboxes FindMailboxesByName(int64_t account, const std::string& parent) {
  return Select(account, [&](const entity::Mailbox& mailbox) { return mailbox.Parent == parent; });
}

bool CanRemind(const entity::Mailbox& mailbox) {
  static constexpr int kTypes[] = {1, 7, 18, 20};
  return mailbox.Selectable && std::ranges::find(kTypes, mailbox.Type) != std::end(kTypes);
}

entity::Mailboxes GetRemindMailboxes(int64_t account) {
  return Select(account, [](const entity::Mailbox& mailbox) { return CanRemind(mailbox) && mailbox.IsRemindOn(); });
}

// Puts a folder in the place of the one with the old id. False if there is no cache or the old
// folder is not in it; the new one is then not added.
bool ReplaceMailbox(int64_t account, const std::string& old_id, const entity::Mailbox& mailbox) {
  MailboxCache* cache = GetMailboxCache(account);
  // Noted before the old folder is looked for, so the renaming is passed to the cache even if the
  // function then returns false.
  if (cache) cache->NoteRenaming(old_id, mailbox.Id);
  if (!cache || !cache->RemoveMailbox(old_id)) return false;
  // An entry that already has the new id goes first, so that the given record takes its place.
  cache->RemoveMailbox(mailbox.Id);
  cache->AddMailboxes({mailbox});
  return true;
}

bool RenameMailbox(int64_t account, const std::string& mailbox, const std::string& name) {
  return ChangeMailbox(account, mailbox, [&](entity::Mailbox* changed) { changed->DisplayName = name; });
}

void UpdateMailboxes(int64_t account, const entity::Mailboxes& mailboxes) {
  MailboxCache* cache = GetMailboxCache(account);
  if (!cache) return;
  // A copy, since Clear() empties the map and the comparison below needs the former state.
  const MailboxCache::Map old = cache->all();
  entity::Mailboxes stored = mailboxes;
  std::erase_if(stored, [](const entity::Mailbox& mailbox) { return mailbox.Type == entity::kStarred; });
  cache->Clear();
  cache->AddMailboxes(stored);

  // The ids in `all` that `other` lacks. With A and B before and B and C now, the first call gives
  // C as added and the second A as removed.
  const auto ids_missing_in = [](const MailboxCache::Map& other, const MailboxCache::Map& all) {
    std::vector<std::string> ids;
    for (const auto& [id, mailbox] : all) {
      if (!other.contains(id)) ids.push_back(id);
    }
    return ids;
  };
  const std::vector<std::string> added = ids_missing_in(old, cache->all()), removed = ids_missing_in(cache->all(), old);
  // The fields whose change is worth telling. std::tie holds references, which stay valid because
  // both maps outlive the comparison.
  const auto get_look = [](const entity::Mailbox& mailbox) {
    return std::tie(mailbox.Type, mailbox.DisplayName, mailbox.Parent, mailbox.SyncState);
  };
  // Looks only at folders present before and after; the others are already in the two lists.
  const bool looks_different = std::ranges::any_of(cache->all(), [&](const auto& entry) {
    const auto before = old.find(entry.first);
    return before != old.end() && get_look(before->second) != get_look(entry.second);
  });
  // A change in another field alone is stored without telling anyone. If only the look changed,
  // the observers are called with two empty lists.
  if (added.empty() && removed.empty() && !looks_different) return;
  notify::FolderNotification::GetList()->Notify(&notify::FolderNotification::Observer::OnMailboxesChanged, account,
                                                added, removed);
}

bool FindContact(const std::string& address, entity::ContactView* view) {
  const ContactViewPtr found = GetContactsCache()->GetContactView(address);
  // Written only on success, so the caller's record stays untouched if there is no contact.
  if (found) *view = *found;
  return found != nullptr;
}

}  // namespace cache
