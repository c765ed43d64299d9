#include "engine/contacts/address_books.h"

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"

namespace qx {

int64_t GetBookForNewContact(int64_t account) {
  const bool kept_by_cloud = cache::GetAppCloudCache()->HasAnyBinding() && !cache::HasContactServer(account);
  return kept_by_cloud ? kLocalBook : account;
}

int64_t GetBookForImport(int64_t account) {
  return cache::HasContactServer(account) ? account : kLocalBook;
}

}  // namespace qx
