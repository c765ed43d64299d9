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
// The link names files to be attached. They are left out: a link of a stranger must not choose them.
bool NamesFiles(std::string_view url);
// From the first raw argument that is one.
std::shared_ptr<entity::Mail> ParseMailtoFromCommandLine(const std::vector<std::string>& arguments,
                                                         uint8_t account_kind);

}  // namespace qx
