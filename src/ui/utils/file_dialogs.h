#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/window/events.h"

// The desktop's file dialogs, for callers that wait for the answer. UI thread: tasks and other windows go on meanwhile,
// so the caller may be gone afterwards. Nothing chosen: cancelled, closed by platform::CloseDialogs, or the client
// ends.
namespace shared::win {

using FileFilters = std::vector<std::pair<std::string, std::string>>;  // description, "*.png;*.jpg"

std::vector<std::string> ShowOpenFileDialog(platform::WindowId owner, const std::string& title,
                                            const FileFilters& filters, bool several = false);
// `suggested`: a whole path, or a name: then it begins where it ended last time, and remembers the choice.
std::string ShowSaveFileDialog(platform::WindowId owner, const std::string& title, const FileFilters& filters,
                               const std::string& suggested = {});
std::string GetSaveFolder();  // where the user chose one last, else among the downloads
void RememberSaveFolder(const std::string& folder);
// Without `initial` it begins where it ended last time, and remembers the choice; "": on the desktop.
std::string BrowseForFolder(const std::string& title, const std::optional<std::string>& initial,
                            platform::WindowId owner);

}  // namespace shared::win
