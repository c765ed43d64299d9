/*
 * Ids and types of the folders that an account has from the start. An id depends on the kind of
 * account, so get it or test it here with that account instead of comparing it with a fixed text.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "entity/mail_address.h"
#include "entity/mailbox.h"

namespace storage {

std::string GetStarredMailboxId(const entity::AccountKey&);       // "-5" for every kind
std::string GetOutboxMailboxId(const entity::AccountKey&);        // "-10"  or "Out-" + G
std::string GetLocalDraftMailboxId(const entity::AccountKey&);    // "-20"  or "LocalDraft-" + G
std::string GetLocalTempMailboxId(const entity::AccountKey&);     // "-21"  or "LocalTemp-" + G
std::string GetLocalRecycleMailboxId(const entity::AccountKey&);  // "-22"  or "LocalRecycle-" + G
bool IsStarredMailbox(std::string_view mailbox);
bool IsOutboxMailbox(const entity::AccountKey&, std::string_view mailbox);
bool IsLocalDraftMailbox(const entity::AccountKey&, std::string_view mailbox);
bool IsLocalTempMailbox(const entity::AccountKey&, std::string_view mailbox);
bool IsLocalRecycleMailbox(const entity::AccountKey&, std::string_view mailbox);

// The server's first folders, then the four local ones.
entity::Mailboxes MakeDefaultMailboxes(const entity::AccountKey&);
entity::MailboxType MailboxKindFromActiveSyncType(int32_t folder_type);
// 20 for an id that is not among the known numbers.
int32_t MailboxTypeOfWebmailFolder(std::string_view folder_id);

}  // namespace storage
