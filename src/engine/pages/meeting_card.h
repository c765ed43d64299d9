#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace qx {

// What the read page shows of the meeting that a mail is about, as JSON. "": it is about none. half_days: the user
// likes to read "下午3:00". QX_DB.
std::string LoadMeetingCard(int64_t account, int64_t mail, const std::vector<std::string>& own_addresses,
                            bool half_days = false);

}  // namespace qx
