#include "model/lookup/listable_mailbox.h"

namespace qx {

bool IsListableRemoteMailbox(const entity::Mailbox& mailbox) {
  constexpr int kUnlisted[] = {1, 2, entity::kNotOnServer, entity::kHidden};
  if (std::ranges::count(kUnlisted, int{mailbox.SyncState}) > 0) return false;
  if (mailbox.account_kind == entity::kPop) return false;
  switch (mailbox.Type) {
    case entity::kUnclassified:
    case entity::kOutbox:
    case entity::kLocalDrafts:
    case entity::kLocalTemporary:
    case entity::kLocalRecycleBin:
      return false;
    case entity::kStarred:
      return mailbox.account_kind == entity::kWebmail;
    default:
      return true;
  }
}

bool CanListNewMails(const entity::Mailbox& mailbox) {
  return mailbox.account_kind == entity::kPop ? mailbox.Type == entity::kInbox : IsListableRemoteMailbox(mailbox);
}

}  // namespace qx
