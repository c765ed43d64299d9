#pragma once

#include <cstdint>
#include <functional>

namespace qx {

// Looks for the CardDAV server of an account of which none is known, by its address alone, and stores it. `done` always
// comes, after as long as hosts take that do not answer. anew: also when it has looked just before. UI thread.
void FindContactServer(int64_t account, bool anew, std::function<void()> done);

}  // namespace qx
