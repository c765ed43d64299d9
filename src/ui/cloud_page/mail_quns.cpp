/*
 * Gathers the account addresses with a dotted domain and passes them to a hook; without the hook
 * or a cloud binding it does nothing.
 */
#include "ui/cloud_page/mail_quns.h"

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "ui/base/window_hooks.h"

namespace ui {
namespace {

bool HasDomain(const std::string& address) {
  const size_t at = address.find('@');
  return at != address.npos && address.find('.', at) != address.npos;
}

}  // namespace

void RefreshMailQuns(bool page_shown) {
  const auto& refresh = GetWindowHooks().refresh_mail_quns;
  if (!refresh || !cache::GetAppCloudCache()->HasAnyBinding()) return;
  std::vector<std::string> addresses;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (HasDomain(account->meta.email)) addresses.push_back(account->meta.email);
  }
  refresh(addresses, page_shown);
}

}  // namespace ui
