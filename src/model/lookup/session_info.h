#pragma once

#include <cstdint>

#include "entity/account.h"
#include "protocol/base/session_info.h"

namespace qx {

// Where and as whom a mail session logs in. Make one for each operation: passwords change.
mail::SessionInfoPtr CreateIMAPSessionInfo(const entity::IMAPServerConfig& config);
mail::SessionInfoPtr CreatePOPSessionInfo(const entity::POPServerConfig& config);
mail::SessionInfoPtr CreateSMTPSessionInfo(const entity::SMTPServerConfig& config);

// Of the server that receives. Null: the account is neither IMAP nor POP3, or has no settings for it.
mail::SessionInfoPtr CreateReceivingSessionInfo(const entity::AccountConfig& config);
mail::SessionInfoPtr CreateReceivingSessionInfo(int64_t account_id);  // UI thread; null also for one that is gone

}  // namespace qx
