#pragma once

#include "protocol/imap/response_reader.h"
#include "protocol/mime/part.h"

namespace mail {

// The value of BODYSTRUCTURE. False: it cannot be read.
bool ReadBodyStructure(const IMAPValue& value, mime::Part* root);

}  // namespace mail
