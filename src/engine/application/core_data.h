#pragma once

namespace qx {

// Reads accounts, settings, mail groups and calendars, and posts them to the UI thread, where they fill the caches.
// QX_DB.
void PrepareCoreData();

}  // namespace qx
