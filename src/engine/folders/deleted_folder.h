#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace qx {

// The server has deleted a folder because the user wanted it. It goes here, too; but what he has begun to take out of
// it meanwhile is in no other place than here now, and stays in its new one. Answers the mails that have gone; nothing:
// it failed. QX_DB.
std::optional<std::vector<int64_t>> DeleteFolderHere(int64_t account, const std::string& mailbox);

}  // namespace qx
