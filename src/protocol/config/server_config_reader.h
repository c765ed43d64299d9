#pragma once

#include "entity/published_server_config.h"
#include "shared/json.h"

enum class ServerConfigFormat { kLocalFile = 0, kDomainQuery = 1, kAppTrack = 2 };

// Reads the mail servers of one domain; what is missing keeps its value. True: they are enough for an account.
bool ParseServerConfig(ServerConfigFormat format, const shared::Json& object, ServerConfig* config);
