#pragma once

#include <functional>
#include <string>

#include "platform/web/browser/page_view.h"

// Pages on paper and files on disk. `done` comes once, later, and not at all when the page goes first.
namespace platform::web::internal {

// After the desktop's dialog, and if `may_print` then agrees. `failed` comes before `done` unless the user has
// cancelled it.
void PrintPage(const PageViewPtr& view, std::function<bool()> may_print, std::function<void()> failed,
               std::function<void(bool printed)> done);
void SavePageAsPdf(const PagePtr& page, const std::string& path, std::function<void(bool ok)> done);
// The engine ends our process when a page goes while it is printed, so a print holds its page, and a closed view goes
// on printing. This waits for the last one.
void EndPrints();

// Of http, https and data. What stood at `path` stays until the whole file is here.
void DownloadTo(QWebEnginePage* page, const std::string& url, const std::string& path,
                std::function<void(bool ok)> done);

}  // namespace platform::web::internal
