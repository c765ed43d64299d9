#pragma once

#include <string>

// Who is logged in to the cloud account: the token that all of its services want, and what becomes of it. The user's
// logins themselves are in cache::AppCloudCache. UI thread.
namespace qx {

// Before the first command. Without a cloud account only the common templates can be asked for.
void PrepareCloudServices();

// The user is logged in, and his token is good. False after it has expired, until he has logged in again; then nothing
// is synchronised.
bool HasCloudLogin();

void SetCloudToken(const std::string& token);
// No service knows the user any more, and what they have not answered yet fails.
void ForgetCloudToken();

}  // namespace qx
