#include "ui/webview/page_link.h"

#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/win.h"
#include "ui/base/window_hooks.h"
#include "ui/main_window/main_window.h"

namespace ui {
namespace {

bool HasScheme(std::string_view url, std::string_view scheme) {
  return platform::EqualsIgnoringCase(url.substr(0, scheme.size()), scheme) && url.size() > scheme.size();
}

}  // namespace

void OpenPageLink(platform::WindowId, const std::string& url) {
  if (HasScheme(url, "https:") || HasScheme(url, "http:")) return shared::win::SafeOpenUrlOnWokerPool(url);
  if (!HasScheme(url, "mailto:")) {
    LOG(WARNING) << "A link of scheme " << url.substr(0, std::min<size_t>(url.find(':'), 20)) << " is not opened";
    return;
  }
  if (MainWindow* window = GetMainWindow()) {
    window->WriteMailTo(url);
    return;
  }
  const std::vector<int64_t> accounts = cache::GetAccountIds();
  const auto& write = GetWindowHooks().write_mail_to;
  if (write && !accounts.empty()) write(accounts.front(), url);
}

}  // namespace ui
