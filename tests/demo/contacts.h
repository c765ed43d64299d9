#pragma once

#include <cstdint>

#include "tests/engine_harness/client.h"

// The address book of the demo's user: some dozen people, and their groups.
void MakeContacts(test::Client* client, int64_t account);
