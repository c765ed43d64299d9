#pragma once

// The statistics' steps of a start.
namespace qx {

void LoadStatisticsInfo();  // QX_DB, when app.db is open: which reports have arrived
void StartStatistics();     // UI thread, when the caches are filled

}  // namespace qx
