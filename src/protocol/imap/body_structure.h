#pragma once

#include "protocol/imap/response_reader.h"
#include "protocol/mime/part.h"

namespace mail {

// The id under which a server gives all that stands below the header, as it is.
inline constexpr char kWholeText[] = "TEXT";

// The value of BODYSTRUCTURE. False: it cannot be read. One that has ended the client gives its names as they are
// written.
bool ReadBodyStructure(const IMAPValue& value, mime::Part* root);
uint64_t GetReadingNumber(const IMAPValue& value);  // of its platform::CrashMark

}  // namespace mail
