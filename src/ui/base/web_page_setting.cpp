/*
 * Opens the web page whose address is kept in an app setting, after checking that its scheme is
 * http or https.
 */
#include "ui/base/web_page_setting.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "shared/win.h"

namespace ui {

bool HasWebPageSetting(std::string_view key) {
  const std::string address = config::GetAppString(key);
  // A view into `address`, which has to outlive it. Without "://" it is as long as the address,
  // and the size test fails.
  const std::string_view scheme = std::string_view(address).substr(0, address.find("://"));
  return scheme.size() < address.size() &&
         (platform::EqualsIgnoringCase(scheme, "http") || platform::EqualsIgnoringCase(scheme, "https"));
}

void OpenWebPageSetting(std::string_view key) {
  if (HasWebPageSetting(key)) shared::win::SafeOpenUrlOnWokerPool(config::GetAppString(key));
}

}  // namespace ui
