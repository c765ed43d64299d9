#pragma once

namespace qx {

bool IsDefaultMailClient();
bool MakeDefaultMailClient();  // false only when the program's own path is unknown

}  // namespace qx
