#pragma once

#include <cstdint>

#include "shared/json.h"

// Groups of cloud settings that are single values of an account's record. UI thread.
namespace cache {

// Take over what came from the cloud, when it is complete. Nothing happens without settings or account.
void ApplyCloudTemplates(int64_t account_id, const shared::Json& settings);
void ApplyCloudAlias(int64_t account_id, const shared::Json& settings);
void ApplyCloudSenderName(int64_t account_id, const shared::Json& settings);
void ApplyCloudSignatureId(int64_t account_id, const shared::Json& settings);

// What the cloud account gets. Null: there is nothing to send.
shared::Json WriteCloudTemplates(int64_t account_id);
shared::Json WriteCloudAlias(int64_t account_id);
shared::Json WriteCloudSenderName(int64_t account_id);
shared::Json WriteCloudSignatureId(int64_t account_id);
shared::Json WriteManageRules(int64_t account_id);

}  // namespace cache
