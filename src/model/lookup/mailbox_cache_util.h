#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "entity/contact.h"
#include "entity/mailbox.h"
#include "shared/index_set.h"

// Reads and changes the cached folders of an account. An unknown account reads as one without folders. UI thread.
namespace cache {

// The starred view (type -5) is no stored folder: these three add it.
entity::Mailboxes GetMailboxes(int64_t account);
entity::Mailbox GetMailboxById(int64_t account, const std::string& mailbox);  // a default record: none
entity::Mailbox GetMailboxByType(int64_t account, int type);                  // likewise
std::string GetPresentMailboxId(int64_t account, const std::string& id);      // of one that was renamed since, perhaps
// Selectable ones whose type is (include) or is not in the set.
entity::Mailboxes SelectMailboxes(int64_t account, const std::set<int>& types, bool include);
entity::Mailboxes FindMailboxesByName(int64_t account, const std::string& parent);  // its direct children
bool CanRemind(const entity::Mailbox& mailbox);         // the user may have its new mail announced
entity::Mailboxes GetRemindMailboxes(int64_t account);  // those whose new mail is announced

bool ReplaceMailbox(int64_t account, const std::string& old_id, const entity::Mailbox& mailbox);
bool RenameMailbox(int64_t account, const std::string& mailbox, const std::string& name);

// Replaces the whole list and tells the folder observers which ids came and went.
void UpdateMailboxes(int64_t account, const entity::Mailboxes& mailboxes);

// The name under which an address is shown, in any letter case. False: none.
bool FindContact(const std::string& address, entity::ContactView* view);

}  // namespace cache
