/*
 * Turns stored contact rows into one view for each mail address, and keeps the contacts cache and
 * its observers in step with changes. A refresh drops the cached views of the addresses at once,
 * reads their rows on QX_DB, picks the best row for each address and puts the result back through
 * ApplyContactViews. Contacts and groups come ready from the caller; removals go first, then
 * replacements and additions. Observers are told after the cache has changed, so they can read the
 * new state from it.
 */
#include "model/lookup/contact_factory.h"

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_order.h"
#include "model/notify/notification_center.h"
#include "platform/base/ascii.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_view_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace qx {
namespace {

using Observer = notify::ContactsNotification::Observer;
using Rows = std::vector<entity::ContactView>;

// Parameter is deduced from the event alone, which lets an argument be a braced list such as
// {group}.
template <class Parameter>
void Notify(std::function<void(const Parameter&)> Observer::*event, const std::type_identity_t<Parameter>& argument) {
  notify::ContactsNotification::GetList()->Notify(event, argument);
}

// read(provider, &rows) runs on QX_DB.
template <class Read>
void ReadViews(const std::set<int64_t>& accounts, Read read, ContactFactory::ViewsCallback callback) {
  if (!callback) return;
  const auto work = [accounts, read] {
    Rows rows;
    if (auto* provider = storage::ContactsStorage::GetInstance()->contact_view_provider()) read(provider, &rows);
    std::map<std::string, Rows> by_address;
    // Grouped by the lower-case address, so that two spellings of one address compete for a single
    // view. The key of that view is the spelling of the winning row.
    for (entity::ContactView& row : rows) by_address[platform::ToLowerAscii(row.email)].push_back(std::move(row));
    ContactFactory::Views views;
    for (const auto& [address, candidates] : by_address) {
      if (const auto* view = ContactFactory::PickContactView(candidates, accounts)) views[view->email] = *view;
    }
    return views;
  };
  shared::PostTaskForResult(shared::QX_DB, work, std::move(callback));
}

void RemoveCachedViews(const std::set<std::string>& addresses) {
  cache::ContactsCache* const cache = cache::GetContactsCache();
  Rows removed;
  for (const std::string& address : addresses) {
    if (const cache::ContactViewPtr view = cache->GetContactView(address)) {
      removed.push_back(*view);
      cache->RemoveContactViews({*view});  // at once: another spelling may follow
    }
  }
  if (!removed.empty()) Notify(&Observer::OnContactViewsRemoved, removed);
}

}  // namespace

// The result points into `rows` and is good only as long as they are. Null: no row has both an
// address and one of the accounts.
const entity::ContactView* ContactFactory::PickContactView(const Rows& rows, const std::set<int64_t>& accounts) {
  // The lower pair wins, whatever the order of the rows: first the name kind decides, then the
  // smaller CID. So (1, 9) beats (2, 3), and (1, 4) beats (1, 9).
  const auto rank = [](const entity::ContactView& row) { return std::pair(GetNameKind(row.Name, row.email), row.CID); };
  const entity::ContactView* best = nullptr;
  for (const entity::ContactView& row : rows) {
    if (!row.email.empty() && accounts.contains(row.AccountId) && (!best || rank(row) < rank(*best))) best = &row;
  }
  return best;
}

void ContactFactory::GetAllContactViews(const std::set<int64_t>& accounts, ViewsCallback callback) {
  const auto read = [](storage::ContactViewProvider* provider, Rows* rows) { provider->GetAll(rows); };
  ReadViews(accounts, read, std::move(callback));
}

void ContactFactory::ResetContactViews(const std::set<std::string>& addresses, const std::set<int64_t>& accounts,
                                       ViewsCallback callback) {
  const auto read = [=](storage::ContactViewProvider* provider, Rows* rows) { provider->GetByEmails(addresses, rows); };
  ReadViews(accounts, read, std::move(callback));
}

void ContactFactory::RefreshContactViews(const std::set<std::string>& addresses) {
  // Done before the reading starts, so that an outdated view is not shown while it runs.
  RemoveCachedViews(addresses);
  ResetContactViews(addresses, cache::GetActiveAccountIds(true),
                    [addresses](const Views& views) { ApplyContactViews(addresses, views); });
}

void ContactFactory::ApplyContactViews(const std::set<std::string>& addresses, const Views& views) {
  // A reading that began earlier may have put back the view of an address that has none any more.
  std::set<std::string, platform::LessIgnoringCase> gone(addresses.begin(), addresses.end());
  // The set ignores case, as a view may come back in another spelling than the one asked for.
  for (const auto& [address, view] : views) gone.erase(address);
  RemoveCachedViews({gone.begin(), gone.end()});

  cache::ContactsCache* const cache = cache::GetContactsCache();
  auto* const observers = notify::ContactsNotification::GetList();
  Rows added;
  observers->BeginBatch();
  for (const auto& [address, view] : views) {
    // A view that another reading has put here in the meantime is replaced and reported as
    // changed, not as added.
    if (cache->GetContactView(address)) {
      cache->SetContactView(view);
      observers->NotifyContactViewChanged(view);
    } else {
      added.push_back(view);
    }
  }
  observers->EndBatch();
  cache->AddContactViews(added);
  if (!added.empty()) Notify(&Observer::OnContactViewsAdded, added);
}

// An id in both arguments is removed first, then no longer found and so counted as added.
void ContactFactory::UpdateContactViews(const std::vector<int64_t>& removed, const ContactInfos& changed) {
  cache::ContactsCache* const cache = cache::GetContactsCache();
  std::set<std::string> addresses;
  const auto remember = [&](const ContactInfo& info) { addresses.insert(info.emails.begin(), info.emails.end()); };

  ContactInfos gone, added;
  for (const int64_t cid : removed) {
    // An id that is not cached is skipped here; its views are still found through `cids` below.
    if (const ContactInfoPtr cached = cache->FindContactById(cid)) remember(*gone.emplace_back(cached));
  }
  cache->RemoveContacts(gone);
  if (!gone.empty()) Notify(&Observer::OnContactsRemoved, gone);

  for (const ContactInfoPtr& contact : changed) {
    // A copy, because the pinyin is filled in here and the caller's object is to stay as it is.
    const auto info = std::make_shared<ContactInfo>(*contact);
    info->pinyin = GetNamePinyin(info->contact.Name);
    remember(*info);
    if (const ContactInfoPtr cached = cache->FindContactById(info->contact.CID)) {
      // The old addresses count too: when a contact moves from one address to another, the view of
      // the first has to be read again.
      remember(*cached);
      cache->SetContact(info);
      Notify(&Observer::OnContactChanged, info);
    } else {
      added.push_back(info);
    }
  }
  // Views are there from the start, contacts only once a window has listed them: so the views know more old addresses.
  std::set<int64_t> cids(removed.begin(), removed.end());
  for (const ContactInfoPtr& contact : changed) cids.insert(contact->contact.CID);
  // Addresses are only collected here; the refresh removes views and would disturb this loop.
  for (const auto& [address, view] : cache->views()) {
    if (cids.contains(view->CID)) addresses.insert(address);
  }
  if (!addresses.empty()) RefreshContactViews(addresses);
  cache->AddContacts(added);
  if (!added.empty()) Notify(&Observer::OnContactsAdded, added);
}

// Removed groups are reported one by one, new ones together at the end. A group in both arguments
// is removed and then added again.
void ContactFactory::UpdateGroups(const std::vector<int64_t>& removed, const GroupInfos& changed) {
  cache::ContactsCache* const cache = cache::GetContactsCache();
  for (const int64_t cid : removed) {
    if (const GroupInfoPtr group = cache->GetGroup(cid)) {
      cache->RemoveGroups({group});
      Notify(&Observer::OnGroupsRemoved, {group});
    }
  }
  GroupInfos added;
  for (const GroupInfoPtr& group : changed) {
    if (cache->GetGroup(group->cid)) {
      cache->SetGroup(group);
      Notify(&Observer::OnGroupChanged, group);
    } else {
      added.push_back(group);
    }
  }
  cache->AddGroups(added);
  if (!added.empty()) Notify(&Observer::OnGroupsAdded, added);
}

}  // namespace qx
