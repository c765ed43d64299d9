#include "engine/contacts/contact_search.h"

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contact_view_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/qun_providers.h"

namespace qx {
namespace {

using storage::ContactsStorage;

std::vector<MatchContactResult> ReadContacts(int limit, const std::string& text, const std::set<int64_t>& accounts) {
  const ContactsStorage* const storage = ContactsStorage::GetInstance();
  std::vector<entity::ContactExData> names;
  if (storage->contact_ex_provider()) storage->contact_ex_provider()->MatchContacts(text, false, limit, &names);
  std::vector<MatchContactResult> contacts;
  for (const entity::ContactExData& name : names) {
    if (!accounts.contains(name.AccountId)) continue;
    for (const std::string& email : storage->contact_view_provider()->GetEmails(name.CID)) {
      contacts.push_back({.Name = name.Data[1], .Email = email});
    }
  }
  return contacts;
}

GroupSearch::Groups ReadGroups(const std::string& text) {
  constexpr uint8_t kGroup = 3;  // entity::ContactEx::ContactType
  storage::ContactExProvider* const provider = ContactsStorage::GetInstance()->contact_ex_provider();
  std::vector<entity::ContactExData> names;
  std::map<int64_t, std::string> uids;
  if (provider && provider->MatchContacts(text, true, 0, &names) && !names.empty())
    provider->GetUidsByType(true, &uids);
  GroupSearch::Groups groups;
  for (const entity::ContactExData& name : names) {
    const auto uid = uids.find(name.CID);
    if (uid == uids.end()) continue;
    groups.push_back(std::make_shared<entity::ContactEx>(entity::ContactEx{
        .CID = name.CID, .NameIndex = name.Data[0], .Name = name.Data[1], .ContactType = kGroup, .Uid = uid->second}));
  }
  return groups;
}

std::vector<entity::QunProfile> ReadMailGroups(const std::string& text) {
  std::vector<entity::QunProfile> groups;
  if (storage::QunProvider* provider = ContactsStorage::GetInstance()->qun_provider())
    provider->MatchQuns(text, &groups);
  return groups;
}

}  // namespace

void ContactSearch::Search(int limit, const std::string& text,
                           std::function<void(const std::vector<MatchContactResult>& contacts)> callback) {
  if (!callback) return;
  shared::PostTaskForResult(
      shared::QX_DB, [=, accounts = cache::GetActiveAccountIds(true)] { return ReadContacts(limit, text, accounts); },
      std::move(callback));
}

void GroupSearch::Search(const std::string& text, std::function<void(const Groups& groups)> callback) {
  if (!callback) return;
  shared::PostTaskForResult(
      shared::QX_DB, [text] { return ReadGroups(text); }, std::move(callback));
}

void MailQunSearch::Search(const std::string& text,
                           std::function<void(const std::vector<entity::QunProfile>& groups)> callback) {
  if (!callback) return;
  if (!cache::GetAppCloudCache()->HasAnyBinding()) return callback({});
  shared::PostTaskForResult(
      shared::QX_DB, [text] { return ReadMailGroups(text); }, std::move(callback));
}

}  // namespace qx
