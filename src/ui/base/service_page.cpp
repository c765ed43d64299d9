/*
 * Looks up page addresses in the service settings, under "pages." and a name, and opens them. The
 * question whether a page is offered and the opening itself both rest on IsWebPage, so the two
 * agree.
 */
#include "ui/base/service_page.h"

#include "platform/base/ascii.h"
#include "shared/service_settings.h"
#include "shared/win.h"

namespace ui {
namespace {

std::string GetAddress(std::string_view name) {
  return shared::GetServiceText("pages." + std::string(name));
}

}  // namespace

bool HasServicePage(std::string_view name) {
  return IsWebPage(GetAddress(name));
}

void OpenServicePage(std::string_view name) {
  OpenWebPage(GetAddress(name));
}

bool IsWebPage(std::string_view address) {
  const std::string_view scheme = address.substr(0, address.find("://"));
  return scheme.size() < address.size() &&
         (platform::EqualsIgnoringCase(scheme, "http") || platform::EqualsIgnoringCase(scheme, "https"));
}

void OpenWebPage(const std::string& address) {
  if (IsWebPage(address)) shared::win::SafeOpenUrlOnWokerPool(address);
}

}  // namespace ui
