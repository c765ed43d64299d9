/*
 * Answers four kinds of search from the contacts database. Each Search is called on the UI thread
 * and posts a reading function to QX_DB, whose result goes to the callback; without a callback
 * nothing is read. The searches for contacts gather the active accounts before they post, and drop
 * what belongs to others after the query; those for groups do not filter. Only the search of the
 * address books ranks its results by how they match.
 */
#include "engine/contacts/contact_search.h"

#include <array>
#include <set>

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/contact_order.h"
#include "platform/base/ascii.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contact_view_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/qun_providers.h"

namespace qx {
namespace {

using storage::ContactsStorage;

// limit bounds the contacts that the query finds, before those of other accounts drop out and
// before addresses are counted. With limit 10, three contacts of other accounts and two addresses
// for each of the rest, the answer has 14 entries. A contact without an address gives none.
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

// What of the contact matches, the best first.
enum MatchRank { kNameBegins, kPinyinBegins, kInitialsBegin, kNameContains, kOther, kAddress, kRanks };

// text must be in lower case already, since the columns are lowered here. The first test that
// holds decides: with 李明, lm and liming in columns 1, 2 and 3, "li" gives kPinyinBegins and "lm"
// gives kInitialsBegin. What the query has found in some other way is kOther rather than dropped.
// An empty text begins every name.
MatchRank GetRank(const entity::ContactExData& name, const std::string& text) {
  const auto lower = [&](int column) { return platform::ToLowerAscii(name.Data[column]); };
  const std::string full = lower(1);
  if (full.starts_with(text)) return kNameBegins;
  if (lower(3).starts_with(text)) return kPinyinBegins;
  if (lower(2).starts_with(text)) return kInitialsBegin;
  return full.find(text) != full.npos ? kNameContains : kOther;
}

std::vector<MatchContactResult> ReadAddressBook(const std::string& given, const std::set<int64_t>& accounts) {
  const ContactsStorage* const storage = ContactsStorage::GetInstance();
  if (!storage->contact_ex_provider()) return {};
  const std::string text = platform::ToLowerAscii(given);
  const auto counts = [&](const auto& row) {
    return row.ContactType != entity::kContactGroup && accounts.contains(row.AccountId);
  };
  std::array<std::vector<MatchContactResult>, kRanks> ranks;
  // Shared by both loops, so a contact that matches by name is not listed again for its address.
  // The loop over names must come first, or the contact would get the lower rank.
  std::set<int64_t> found;

  std::vector<entity::ContactExData> names;
  storage->contact_ex_provider()->MatchContacts(text, false, 0, &names);
  for (const entity::ContactExData& name : names) {
    if (!counts(name) || !found.insert(name.CID).second) continue;
    const std::vector<std::string>& emails = storage->contact_view_provider()->GetEmails(name.CID);
    ranks[GetRank(name, text)].push_back(
        {.LocalId = name.CID, .Name = name.Data[1], .Email = emails.empty() ? "" : emails.front()});
  }
  std::vector<entity::ContactView> addresses;
  storage->contact_view_provider()->MatchEmail(text, &addresses);
  // Of two matching addresses of one contact, the first stands for it. Email is the address that
  // matched here, while a match by name shows the first that the contact has.
  for (const entity::ContactView& view : addresses) {
    if (!counts(view) || !found.insert(view.CID).second) continue;
    ranks[kAddress].push_back({.LocalId = view.CID, .Name = view.Name, .Email = view.email});
  }

  std::vector<MatchContactResult> contacts;
  // Sorting stays within a rank, so rank goes before name: for "li", Lisa as kNameBegins stands
  // ahead of Charlie as kNameContains.
  for (std::vector<MatchContactResult>& rank : ranks) {
    ContactOrder::SortByName(&rank);
    contacts.insert(contacts.end(), std::make_move_iterator(rank.begin()), std::make_move_iterator(rank.end()));
  }
  return contacts;
}

GroupSearch::Groups ReadGroups(const std::string& text) {
  storage::ContactExProvider* const provider = ContactsStorage::GetInstance()->contact_ex_provider();
  std::vector<entity::ContactExData> names;
  std::map<int64_t, std::string> uids;
  // This reads the UIDs of the groups at large, so it is done only when some name has matched. A
  // match that has no UID among them is left out below.
  if (provider && provider->MatchContacts(text, true, 0, &names) && !names.empty())
    provider->GetUidsByType(true, &uids);
  GroupSearch::Groups groups;
  for (const entity::ContactExData& name : names) {
    const auto uid = uids.find(name.CID);
    if (uid == uids.end()) continue;
    // Fields that are not named here keep their defaults, AccountId among them.
    groups.push_back(std::make_shared<entity::ContactEx>(entity::ContactEx{.CID = name.CID,
                                                                           .NameIndex = name.Data[0],
                                                                           .Name = name.Data[1],
                                                                           .ContactType = entity::kContactGroup,
                                                                           .Uid = uid->second}));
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
  // The capture calls GetActiveAccountIds now, on the calling thread; the task works on that copy.
  shared::PostTaskForResult(
      shared::QX_DB, [=, accounts = cache::GetActiveAccountIds(true)] { return ReadContacts(limit, text, accounts); },
      std::move(callback));
}

void AddressBookSearch::Search(const std::string& text,
                               std::function<void(const std::vector<MatchContactResult>& contacts)> callback) {
  if (!callback) return;
  shared::PostTaskForResult(
      shared::QX_DB, [=, accounts = cache::GetActiveAccountIds(true)] { return ReadAddressBook(text, accounts); },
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
  // This calls back before Search returns, unlike the way through QX_DB, so the caller must be
  // ready for the answer by then.
  if (!cache::GetAppCloudCache()->HasAnyBinding()) return callback({});
  shared::PostTaskForResult(
      shared::QX_DB, [text] { return ReadMailGroups(text); }, std::move(callback));
}

}  // namespace qx
