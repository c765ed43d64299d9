#pragma once

namespace qx {

// From now on sessions, calendars and contacts get the access tokens of accounts that log in without a password. One
// that is old or refused is renewed once, however many ask for it; a permission that was taken back is not asked for
// again.
void ServeAccessTokens();

}  // namespace qx
