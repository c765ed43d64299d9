#pragma once

#include <cstdint>

namespace ui {

// Lets the user of an IMAP account say which folders of the server hold its drafts and its deleted mail, and whether
// the client keeps a copy of what is sent there. UI thread.
void ShowMailboxSettingWindow(int64_t account);

}  // namespace ui
