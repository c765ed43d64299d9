#pragma once

#include <string>

namespace platform {

// For what is checked first and run later: nobody else can change it between.

// The folder is there, is this user's, and nobody else may enter it. False: another's, a link, or it cannot be made.
bool MakeOwnFolder(const std::string& path);
bool AllowToRun(const std::string& file);  // a file of this user's, for this user alone

}  // namespace platform
