#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"

namespace qx {

// Null: not a mailto address. The account is set by whoever opens the window.
std::shared_ptr<entity::Mail> ParseMailTo(std::string_view url, uint8_t account_kind);
// Files that the link wants to attach. A stranger may have made it: only the user says which of them go along.
std::vector<std::string> GetLinkedFiles(std::string_view url);
// Some programs name a file by its address. What is none stays as it is.
std::string GetPathOfAddress(const std::string& address);

}  // namespace qx
