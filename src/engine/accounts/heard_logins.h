#pragma once

namespace qx {

// From now on each account hears what became of its login at the server that receives, whoever tried it: a refused one
// is marked, and the user is asked once; one that works again says so, and its work goes on. Before the first
// operation.
void HearLogins();

}  // namespace qx
