#pragma once

#include <cstdint>
#include <functional>

namespace qx {

// Who works in which department of the account's company, for cache::DRQContactsCache. The cards of the company's
// address book say it; what comes of them is kept in a file with the account, since there may be thousands. The
// contacts observers hear of it. UI thread.
void LoadEnterpriseBook(int64_t account);     // unless it has been loaded
void RebuildEnterpriseBook(int64_t account);  // the cards are others now

// The company's address book may want a login of its own before it opens. Set before the client starts.
inline void (*LogInToEnterpriseBook)(int64_t account, std::function<void(bool ready)> callback) = nullptr;

}  // namespace qx
