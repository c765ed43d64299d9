#pragma once

#include <cstdint>
#include <string>

namespace qx {

// What the read page shows of the meeting that a mail is about, as JSON. "": it is about none. QX_DB.
std::string LoadMeetingCard(int64_t account, int64_t mail, const std::string& own_address);

}  // namespace qx
