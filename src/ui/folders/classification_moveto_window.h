#pragma once

#include <cstdint>
#include <string>

#include "platform/window/events.h"

// The quick form of a mail rule: all mail of a sender, or with a text in the subject, goes to a folder. What is there
// is moved at once; whether what comes later follows is the user's choice. UI thread.
namespace ui {

void ShowMoveSenderWindow(platform::WindowId owner, int64_t account, const std::string& address);
// The source, for the statistics: the menu of the list, of the tool bar, or of the read view.
void ShowMoveSubjectWindow(platform::WindowId owner, int64_t account, const std::string& subject, int source);

}  // namespace ui
