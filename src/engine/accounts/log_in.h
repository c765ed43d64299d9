#pragma once

#include <cstdint>

#include "model/lookup/flow_types.h"

namespace qx {

// The user asks for the mails of this account: a login that its server has refused may be tried now. UI thread.
void LetLoginBeTried(int64_t account);
// Tries the stored login of an account. Where its server keeps folders, they are brought at once. UI thread.
void LogIn(int64_t account, int priority, DoneCallback done);

}  // namespace qx
