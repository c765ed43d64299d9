#pragma once

namespace platform {

// Once, for all windows and pages: a composition ends when the user clicks, or the focus leaves. Else it would go on
// where it was, or in the field that was clicked.
void WatchCompositions();

// What the input method shows so far becomes text, where it stands. What it has hidden becomes none: Qt would make that
// text, too, although the user has cancelled it. Until then it may still be composed, as an address is.
void FinishComposition();

}  // namespace platform
