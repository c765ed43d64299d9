/*
 * Keeps the address book in memory and answers lookups by address, id and UID. Contacts sit in
 * contacts_ by cid, and by_uid_ lists the cids under each UID that is not empty, so the two must
 * change together, as they do in SetContact, RemoveContacts and ResetContacts. Groups name their
 * members by UID only; GetMembers looks these up at each call, so a group follows later changes of
 * its contacts. Of the changes made here only ReplaceContactViews tells the observers.
 */
#include "model/cache/contacts_cache.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "model/notify/notification_center.h"

namespace cache {
namespace {

// ContactEx::ContactType

template <class Map, class Key>
auto Find(const Map& map, const Key& key) -> typename Map::mapped_type {
  const auto found = map.find(key);
  // nullptr stands for a missing key, so the mapped type has to be a pointer.
  return found == map.end() ? nullptr : found->second;
}

// The result follows the key order of the map, which gives the getters built on it the order of
// ids. Records are dereferenced, so no null one may get into the map.
template <class Map, class Matches>
auto Select(const Map& map, Matches matches) {
  std::vector<typename Map::mapped_type> selected;
  for (const auto& [key, record] : map) {
    if (matches(*record)) selected.push_back(record);
  }
  return selected;
}

}  // namespace

ContactViewPtr ContactsCache::GetContactView(std::string_view address) const {
  return Find(views_, address);
}

void ContactsCache::AddContactViews(const std::vector<entity::ContactView>& views) {
  for (const entity::ContactView& view : views) {
    // An unknown address gets a null entry here, which tells it from one whose view is to stay.
    auto& cached = views_[view.email];
    if (!cached) cached = std::make_shared<const entity::ContactView>(view);
  }
}

void ContactsCache::SetContactView(const entity::ContactView& view) {
  views_[view.email] = std::make_shared<const entity::ContactView>(view);
}

void ContactsCache::RemoveContactViews(const std::vector<entity::ContactView>& views) {
  for (const entity::ContactView& view : views) views_.erase(view.email);
}

// Builds views_ anew and takes every address found again out of old, so what is left there at the
// end was removed. With a and b before, b and c now: c is added, a removed, and b changed only if
// its Name differs.
void ContactsCache::ReplaceContactViews(std::map<std::string, entity::ContactView> views) {
  ContactViews old = std::exchange(views_, {});
  std::vector<entity::ContactView> added, removed;
  std::vector<ContactViewPtr> changed;
  // But for capitals all three maps have one order, so thousands of addresses take no search each.
  auto before = old.begin();
  for (auto& [address, view] : views) {
    ContactViewPtr& entry = views_.try_emplace(views_.end(), address)->second;
    // Addresses that differ only in capitals share one entry, and the first of them in the given
    // map wins. Without this check the second would be looked up in old again and reported as
    // added.
    if (entry) continue;
    entry = std::make_shared<const entity::ContactView>(std::move(view));
    // After a match, before stands at the next old entry, which often fits the next address. The
    // comparison is exact, so other capitals lead to a search, which ignores them.
    if (before == old.end() || before->first != address) before = old.find(address);
    if (before == old.end()) {
      added.push_back(*entry);
    } else {
      if (before->second->Name != entry->Name) changed.push_back(entry);
      before = old.erase(before);
    }
  }
  for (const auto& [address, view] : old) removed.push_back(*view);

  // views_ is complete by now, so an observer that reads the cache sees the new state.
  auto* contacts = notify::ContactsNotification::GetList();
  using Observer = notify::ContactsNotification::Observer;
  if (!added.empty()) contacts->Notify(&Observer::OnContactViewsAdded, added);
  if (!changed.empty()) {
    contacts->BeginBatch();
    for (const ContactViewPtr& view : changed) contacts->NotifyContactViewChanged(*view);
    contacts->EndBatch();
  }
  if (!removed.empty()) contacts->Notify(&Observer::OnContactViewsRemoved, removed);
}

qx::ContactInfoPtr ContactsCache::FindContactById(int64_t cid) const {
  return Find(contacts_, cid);
}

qx::ContactInfoPtr ContactsCache::GetContact(std::string_view uid) const {
  const auto found = by_uid_.find(uid);
  // A UID leaves by_uid_ with its last cid, so the set has a first element: the lowest cid.
  return found == by_uid_.end() ? nullptr : FindContactById(*found->second.begin());
}

qx::ContactInfos ContactsCache::GetContactsOfAccount(int64_t account_id) const {
  return Select(contacts_, [=](const qx::ContactInfo& info) { return info.contact.AccountId == account_id; });
}

qx::ContactInfos ContactsCache::GetLocalContactViews() const {
  return Select(contacts_,
                [](const qx::ContactInfo& info) { return info.contact.ContactType == entity::kPersonalContact; });
}

qx::ContactInfos ContactsCache::GetEnterpriseContactViews(int64_t account_id,
                                                          const std::set<std::string>& addresses) const {
  // The main address is the first one, hence the check for an empty list. Capitals count in this
  // comparison, unlike in views_.
  return Select(contacts_, [&](const qx::ContactInfo& info) {
    return info.contact.ContactType == entity::kEnterpriseContact && info.contact.AccountId == account_id &&
           !info.emails.empty() && addresses.contains(info.emails.front());
  });
}

void ContactsCache::AddContacts(const qx::ContactInfos& contacts) {
  for (const qx::ContactInfoPtr& contact : contacts) SetContact(contact);
}

void ContactsCache::SetContact(const qx::ContactInfoPtr& contact) {
  // The cached contact may bear another UID than the new one. Without the removal its cid would
  // stay listed under the old UID as well.
  RemoveContacts({contact});
  contacts_[contact->contact.CID] = contact;
  if (!contact->contact.Uid.empty()) by_uid_[contact->contact.Uid].insert(contact->contact.CID);
}

void ContactsCache::RemoveContacts(const qx::ContactInfos& contacts) {
  for (const qx::ContactInfoPtr& contact : contacts) {
    const auto cached = contacts_.extract(contact->contact.CID);
    // The UID is that of the cached record, since the argument may carry a newer one. A contact
    // without a UID is not in by_uid_ and needs nothing more.
    const auto same = cached ? by_uid_.find(cached.mapped()->contact.Uid) : by_uid_.end();
    if (same == by_uid_.end()) continue;
    same->second.erase(cached.key());
    if (same->second.empty()) by_uid_.erase(same);
  }
}

void ContactsCache::ResetContacts(const qx::ContactInfos& contacts) {
  contacts_.clear();
  by_uid_.clear();
  AddContacts(contacts);
}

qx::GroupInfos ContactsCache::GetAllGroups() const {
  return Select(groups_, [](const qx::GroupInfo&) { return true; });
}

qx::GroupInfoPtr ContactsCache::GetGroup(int64_t cid) const {
  return Find(groups_, cid);
}

qx::GroupInfoPtr ContactsCache::FindGroup(std::string_view uid) const {
  // There is no index by UID, so this walks the groups; of several with one UID the lowest cid
  // wins.
  const auto found = std::ranges::find_if(groups_, [uid](const auto& entry) { return entry.second->uid == uid; });
  return found == groups_.end() ? nullptr : found->second;
}

bool ContactsCache::HasGroupName(std::string_view name) const {
  return std::ranges::any_of(groups_, [name](const auto& entry) { return entry.second->name == name; });
}

void ContactsCache::AddGroups(const qx::GroupInfos& groups) {
  for (const qx::GroupInfoPtr& group : groups) SetGroup(group);
}

void ContactsCache::SetGroup(const qx::GroupInfoPtr& group) {
  groups_[group->cid] = group;
}

void ContactsCache::RemoveGroups(const qx::GroupInfos& groups) {
  for (const qx::GroupInfoPtr& group : groups) groups_.erase(group->cid);
}

void ContactsCache::ResetGroups(const qx::GroupInfos& groups) {
  groups_.clear();
  AddGroups(groups);
}

qx::ContactInfos ContactsCache::GetGroupContactViews(std::string_view group_uid) const {
  return GetMembers(FindGroup(group_uid));
}

// An address that members share is listed once, under the name of the first. Members A with x, y
// and B with x, z give A x, A y, B z; with main addresses only, A x alone, since B does not fall
// back to z.
ContactsCache::NamesAndAddresses ContactsCache::GetGroupContacts(std::string_view group_uid,
                                                                 bool main_addresses_only) const {
  NamesAndAddresses people;
  std::set<std::string_view> addresses;
  for (const qx::ContactInfoPtr& member : GetGroupContactViews(group_uid)) {
    for (const std::string& address : member->emails) {
      if (addresses.insert(address).second) people.emplace_back(member->contact.Name, address);
      if (main_addresses_only) break;
    }
  }
  return people;
}

bool ContactsCache::GroupHasMailAddress(std::string_view group_uid) const {
  return !GetGroupContacts(group_uid, true).empty();
}

qx::ContactCounts ContactsCache::GetContactCounts() const {
  qx::ContactCounts counts;
  for (const auto& [cid, info] : contacts_)
    counts.local_contacts += info->contact.ContactType == entity::kPersonalContact;
  // This counts contacts, not addresses. A group of whose members none is there gets an entry of
  // 0.
  for (const auto& [cid, group] : groups_) counts.groups[cid] = GetMembers(group).size();
  return counts;
}

// A UID without a contact is passed over. If one cid of a UID belongs to the group's account, its
// likes elsewhere are dropped, else all stay. With cid 5 in account 1 and cid 9 in account 2, a
// group of account 1 gets 5, and one of account 3 gets both.
qx::ContactInfos ContactsCache::GetMembers(const qx::GroupInfoPtr& group) const {
  qx::ContactInfos members;
  if (!group) return members;
  for (const std::string& uid : group->members) {
    const auto found = by_uid_.find(uid);
    if (found == by_uid_.end()) continue;
    qx::ContactInfos same;
    for (const int64_t cid : found->second) same.push_back(FindContactById(cid));
    const auto is_own = [&](const auto& one) { return one->contact.AccountId == group->account_id; };
    if (std::ranges::any_of(same, is_own)) std::erase_if(same, std::not_fn(is_own));
    std::ranges::move(same, std::back_inserter(members));
  }
  return members;
}

}  // namespace cache
