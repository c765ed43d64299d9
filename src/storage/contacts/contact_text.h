#pragma once

#include <string>

#include "entity/contact.h"

namespace storage {

// One display text of a postal address.
std::string FormatContactAddress(const entity::ContactPostalAddress& address);

}  // namespace storage
