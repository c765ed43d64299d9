/*
 * Finds the name to show for an address by asking one source after the other until one has a name
 * that is not empty.
 */
#include "ui/editor/recipients/contact_names.h"

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/mailbox_cache_util.h"

namespace ui {

std::string GetContactDisplayName(const std::string& address, const std::string& fallback) {
  if (address.empty()) return fallback;
  // Without a binding the mail groups are not asked at all.
  if (cache::GetAppCloudCache()->HasAnyBinding()) {
    const auto group = cache::GetMailQunCache()->GetQunInfo(address);
    if (group && !group->Name.empty()) return group->Name;
  }
  entity::ContactView contact;
  if (cache::FindContact(address, &contact) && !contact.Name.empty()) return contact.Name;
  return fallback.empty() ? address : fallback;
}

}  // namespace ui
