#pragma once

namespace platform {

// Once, for all windows and pages. Qt keeps what an input method has shown and the user has cancelled, and makes it
// text when the field is left.
void ForgetCancelledCompositions();

}  // namespace platform
