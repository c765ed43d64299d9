#pragma once

#include <string>
#include <string_view>

namespace mail {

// Modified UTF-7 (RFC 3501) of one level of a folder name, and back. False: not valid UTF-8; not valid modified UTF-7
// (out is then the text itself, which some servers send as UTF-8). Both replace *out.
bool EncodeIMAPFolderName(std::string_view name, std::string* out);
bool DecodeIMAPFolderName(std::string_view name, std::string* out);

}  // namespace mail
