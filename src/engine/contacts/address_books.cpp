/*
 * Chooses the book for new or imported contacts; both functions share one search and differ only
 * in what they fall back to.
 */
#include "engine/contacts/address_books.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"

namespace qx {
namespace {

// None: nothing that the user adds gets to his other devices.
std::optional<int64_t> FindBookOnServer(int64_t account) {
  // The account's own server comes first, then the local book if a cloud binding exists, then the
  // first account with a contact server.
  if (cache::HasContactServer(account)) return account;
  if (cache::GetAppCloudCache()->HasAnyBinding()) return kLocalBook;
  const std::vector<int64_t> accounts = cache::GetAccountIds();
  const auto first = std::ranges::find_if(accounts, cache::HasContactServer);
  return first == accounts.end() ? std::nullopt : std::optional(*first);
}

}  // namespace

int64_t GetBookForNewContact(int64_t account) {
  return FindBookOnServer(account).value_or(account);
}

int64_t GetBookForImport(int64_t account) {
  return FindBookOnServer(account).value_or(kLocalBook);
}

}  // namespace qx
