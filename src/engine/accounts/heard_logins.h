#pragma once

#include <cstdint>
#include <functional>

#include "shared/error.h"

namespace qx {

// From now on each account hears what became of its login at the server that receives, whoever tried it: a refused one
// is marked, and the user is asked once; one that works again says so, and its work goes on. Before the first
// operation.
void HearLogins();
// The same of a server that is not asked by a mail session. UI thread.
void HearLogin(int64_t account, bool accepted);

// Why the mails of an account stay away, whoever has asked for them; null: its server can be asked. The observer hears
// of it. UI thread.
void HearReach(int64_t account, const shared::ErrorPtr& error);
void SetReachObserver(std::function<void(int64_t account, const shared::ErrorPtr& error)> observer);

}  // namespace qx
