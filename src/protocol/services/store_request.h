#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "shared/json.h"

namespace protocol {

// Values that the maker can change without a new release, by their names there.
using StoreValues = std::map<std::string, shared::Json>;
using StoreCallback = std::function<void(bool success, const StoreValues& values)>;

// Any thread with a runner, which hears the answer. With no keys nothing is asked, and nothing answered.
void SendStoreConfigRequest(const std::vector<std::string>& keys, StoreCallback callback);

}  // namespace protocol
