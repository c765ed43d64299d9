#pragma once

#include "platform/sockets/network_monitor.h"

namespace shared {

const char* GetConnectionTypeName(platform::ConnectionType type);  // for the log

}  // namespace shared
