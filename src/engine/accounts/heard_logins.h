#pragma once

#include <cstdint>

namespace qx {

// From now on each account hears what became of its login at the server that receives, whoever tried it: a refused one
// is marked, and the user is asked once; one that works again says so, and its work goes on. Before the first
// operation.
void HearLogins();
// The same of a server that is not asked by a mail session. UI thread.
void HearLogin(int64_t account, bool accepted);

}  // namespace qx
