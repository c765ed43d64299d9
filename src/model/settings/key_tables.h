#pragma once

#include "model/settings/config_service.h"

namespace config {

// Every setting with its default.
const ConfigValueMap& GetAppKeyTable();
const ConfigValueMap& GetAccountKeyTable();

}  // namespace config
