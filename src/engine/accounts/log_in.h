#pragma once

#include <cstdint>

#include "model/lookup/flow_types.h"

namespace qx {

// The user asks for the mails of this account: a login that its server has refused may be tried now. UI thread.
void LetLoginBeTried(int64_t account);
// Tries the stored login of an account. Where its server keeps folders, they are brought at once. UI thread.
void LogIn(int64_t account, int priority, DoneCallback done);
// Whether the server that would send a mail of this account can be asked, and takes its login. One that it has refused
// is tried again from time to time only, so this may be called again and again. UI thread.
void CheckSending(int64_t account, DoneCallback done);

}  // namespace qx
