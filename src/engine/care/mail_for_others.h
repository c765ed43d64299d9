#pragma once

// Files of mails that leave for others name no recipient who was hidden from them: a mail that is forwarded as a file,
// and one that the user attaches himself. What he saves for himself is whole.

#include <string>

namespace qx {

// In its place. False: it cannot be read or written, and may still tell. Any thread.
bool HideRecipients(const std::string& path);
// The file itself where nothing in it is hidden, or where it is no mail; else a copy with the same name. "": it could
// not be made.
std::string GetFileForOthers(const std::string& path);

}  // namespace qx
