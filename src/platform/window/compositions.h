#pragma once

namespace platform {

// Once, for all windows and pages:
// - Qt keeps what an input method has shown and the user has cancelled, and makes it text when the field is left.
// - A click ends a composition. Else it would go on where it was, or in the field that was clicked.
void WatchCompositions();

// What the input method shows so far becomes text, where it stands.
void FinishComposition();

}  // namespace platform
