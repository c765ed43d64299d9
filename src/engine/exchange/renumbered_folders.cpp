/*
 * Matches the stored folders with a new list from the server by role or path, and renames those
 * whose ids have changed. GetPlace makes a key that leaves out the folder's id, and each stored
 * folder looks for its key among the listed ones. The renames run in two passes over the same
 * changes, first to fresh ids and then to those of the server; a failure in either returns false.
 */
#include "engine/exchange/renumbered_folders.h"

#include <algorithm>
#include <map>

#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

using MailboxesById = std::map<std::string_view, const entity::Mailbox*>;
// The keys are views of the ids in mailboxes, which has to outlive the map unchanged.
MailboxesById SortById(const entity::Mailboxes& mailboxes) {
  MailboxesById by_id;
  for (const entity::Mailbox& mailbox : mailboxes) by_id.emplace(mailbox.Id, &mailbox);
  return by_id;
}

// What a folder is, whatever its id.
std::string GetPlace(const entity::Mailbox& mailbox, const MailboxesById& all, int depth = 0) {
  constexpr int kMostDepth = 32;
  // A folder with a role is known by its type alone, whatever its name or parent. A folder B in A
  // below the inbox gets the inbox's type number followed by "\nA\nB".
  if (mailbox.Type >= entity::kInbox && mailbox.Type <= entity::kDeletedItems) return std::to_string(mailbox.Type);
  const auto parent = all.find(mailbox.Parent);
  // The limit of 32 levels ends the recursion if parents form a ring.
  const bool is_below = depth < kMostDepth && parent != all.end();
  return (is_below ? GetPlace(*parent->second, all, depth + 1) : "") + "\n" + mailbox.DisplayName;
}

bool Rename(storage::AccountStorage* storage, const std::string& id, const entity::Mailbox& mailbox,
            storage::AccountStorage::RenamedMailboxes* renamed) {
  storage::AccountStorage::RenamedMailboxes one;
  if (!storage->RenameMailbox(id, mailbox, 0, &one)) return false;
  renamed->insert(renamed->end(), one.begin(), one.end());
  return true;
}

}  // namespace

bool TakeNewFolderIds(storage::AccountStorage* storage, const entity::Mailboxes& listed,
                      storage::AccountStorage::RenamedMailboxes* renamed) {
  entity::Mailboxes known;
  if (!storage->mailbox_provider()->ReadMailboxes(&known)) return false;
  // Folders that are not on the server have no counterpart in its list.
  std::erase_if(known, [](const entity::Mailbox& mailbox) {
    return mailbox.SyncState != entity::kOnServer || mailbox.Type <= entity::kUnclassified;
  });
  std::map<std::string, entity::Mailbox> by_place;
  const MailboxesById listed_by_id = SortById(listed), known_by_id = SortById(known);
  for (const entity::Mailbox& mailbox : listed) by_place.emplace(GetPlace(mailbox, listed_by_id), mailbox);
  std::vector<std::pair<entity::Mailbox, std::optional<entity::Mailbox>>> changes;  // before and after
  bool has_new_ids = false;
  for (const entity::Mailbox& mailbox : known) {
    // extract takes the match out, so no two stored folders get the same new id.
    const auto now = by_place.extract(GetPlace(mailbox, known_by_id));
    if (now && now.mapped().Id == mailbox.Id) continue;
    has_new_ids |= !now.empty();
    changes.emplace_back(mailbox, now ? std::optional(now.mapped()) : std::nullopt);
  }
  if (!has_new_ids) return true;  // some may be gone, or have other names
  LOG(INFO) << "Exchange.The folders of account " << storage->account().id << " have other ids.";
  // One may have the old id of another.
  for (auto& [before, now] : changes) {
    // If one folder goes from 5 to 7 and another from 7 to 5, a direct rename would meet an id
    // still in use. The fresh id stays in before.Id, where the second pass finds it; a folder
    // without a match keeps it.
    const std::string id = std::exchange(before.Id, platform::NewGuid());
    if (!Rename(storage, id, before, renamed)) return false;
  }
  return std::ranges::all_of(changes, [&](const auto& change) {
    const auto& [before, now] = change;
    // The rename comes first, because the mails are then addressed by the new folder id.
    return !now || (Rename(storage, before.Id, *now, renamed) && storage::ForgetRemoteIds(storage, now->Id, 0));
  });
}

}  // namespace qx
