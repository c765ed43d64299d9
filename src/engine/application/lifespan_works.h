#pragma once

#include <vector>

#include "engine/application/async_works.h"

namespace qx {

// What each thread opens at the start of a normal run, and closes at its end.
const std::vector<LifespanWork>& GetLifespanWorks();

}  // namespace qx
