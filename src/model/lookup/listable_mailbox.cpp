/*
 * Decides from a folder's sync state, account kind and type whether its server can list it; for an
 * account that keeps no folders CanListNewMails looks at the type alone.
 */
#include "model/lookup/listable_mailbox.h"
#include "entity/account_traits.h"

namespace qx {

bool IsListableRemoteMailbox(const entity::Mailbox& mailbox) {
  constexpr int kUnlisted[] = {1, 2, entity::kNotOnServer, entity::kHidden};
  if (std::ranges::count(kUnlisted, int{mailbox.SyncState}) > 0) return false;
  if (!entity::TraitsOf(mailbox.account_kind).keeps_folders) return false;
  // Only the types named here are refused or depend on the account; every other one is listable.
  switch (mailbox.Type) {
    case entity::kUnclassified:
    case entity::kOutbox:
    case entity::kLocalDrafts:
    case entity::kLocalTemporary:
    case entity::kLocalRecycleBin:
      return false;
    case entity::kStarred:
      return entity::TraitsOf(mailbox.account_kind).lists_starred_folder;
    default:
      return true;
  }
}

bool CanListNewMails(const entity::Mailbox& mailbox) {
  const bool only_inbox = !entity::TraitsOf(mailbox.account_kind).keeps_folders;
  return only_inbox ? mailbox.Type == entity::kInbox : IsListableRemoteMailbox(mailbox);
}

}  // namespace qx
