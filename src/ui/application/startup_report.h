#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace ui {

// Tells the user, in one message box, which accounts could not be loaded and which databases were put aside, and where
// their data are, which mails did not leave because the last run ended, and which accounts cannot be searched yet.
// Nothing when all went well. From then on a database that turns out to be damaged is told at once.
void ReportStart();
using FailedIndexes = std::map<int64_t, std::string>;  // paths by account
void ShowStartupReport(const FailedIndexes& indexes);

}  // namespace ui
