#pragma once

#include <string>

#include "entity/contact.h"

namespace ui {

// Other programs sort by the family name and address people by the given one. While the name shows the same parts,
// those that the user changed get what was typed in their place, and the others stay. False: they cannot be told apart.
bool ChangeNameParts(const std::string& shown, const std::string& typed, entity::ContactName* name);

}  // namespace ui
