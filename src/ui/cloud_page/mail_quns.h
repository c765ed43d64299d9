#pragma once

namespace ui {

// Asks the cloud account for the mail groups of the user's addresses. page_shown: somebody looks at them. UI thread.
void RefreshMailQuns(bool page_shown);

}  // namespace ui
