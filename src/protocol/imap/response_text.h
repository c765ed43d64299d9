#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "protocol/imap/response_reader.h"

namespace mail {

// A response for the log. Of a message there are its numbers, flags and date, and for each of its texts the length:
//   * 12 FETCH (UID 304 FLAGS (\Seen) BODY[HEADER.FIELDS] …42)
// body_size: of the text that a sink has taken instead of the value.
std::string FormatForLog(const std::vector<IMAPValue>& response, uint64_t body_size);

}  // namespace mail
