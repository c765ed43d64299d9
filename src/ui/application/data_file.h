#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace ui {

// Opens a file of events or contacts where they can be kept: in the form of an event, or as a card. `otherwise` runs
// for any other one, also for an invitation, which is read like a mail of the account that is invited. UI thread.
void OpenDataFile(int64_t account, const std::string& path, std::function<void(int64_t account)> otherwise);

}  // namespace ui
