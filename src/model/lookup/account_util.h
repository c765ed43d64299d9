#pragma once

#include <cstdint>
#include <string>

#include "entity/account.h"

namespace qx {

std::string GetAccountSenderName(int64_t account);                      // "": no such account
std::string GetAccountSignatureId(const entity::AccountInfo& account);  // "": none

}  // namespace qx
