#pragma once

#include <functional>
#include <string>

namespace qx {

// An entry with icon and name among the desktop's programs, unless one of them starts a client already: without it no
// desktop can choose this one, and some show a wrong icon for its windows. `draw_icon`: a PNG of 128 pixels. Blocks.
void OfferMailClient(const std::function<std::string()>& draw_icon);

bool IsDefaultMailClient();
bool MakeDefaultMailClient();  // false only when the program's own path is unknown

}  // namespace qx
