#pragma once

#include "shared/json.h"

namespace test {

class Client;

// All that the user has in a client: accounts with folders, mails, texts, files and rules; contacts; events. For
// tests/peers/old_client/compare.
shared::Json DescribeStoredData(Client* client);

}  // namespace test
