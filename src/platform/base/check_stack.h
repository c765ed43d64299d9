#pragma once

namespace platform {

// Whether EndBroken tells its way there. A test that expects an end spares the seconds which the names of functions
// take.
extern bool ends_with_stack;

}  // namespace platform
