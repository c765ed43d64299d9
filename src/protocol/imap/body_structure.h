#pragma once

#include "protocol/imap/response_reader.h"
#include "protocol/mime/part.h"

namespace mail {

// The id under which a server gives all that stands below the header, as it is.
inline constexpr char kWholeText[] = "TEXT";

// The value of BODYSTRUCTURE. False: it cannot be read.
bool ReadBodyStructure(const IMAPValue& value, mime::Part* root);

}  // namespace mail
