#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "model/notify/contact_records.h"
#include "platform/base/ascii.h"

namespace cache {

using ContactViewPtr = std::shared_ptr<const entity::ContactView>;

// The address book: contacts, their groups, and for every address the name under which it is shown.
class ContactsCache {
 public:
  // By address. The letter case of ASCII does not count.
  using ContactViews = std::map<std::string, ContactViewPtr, platform::LessIgnoringCase>;
  const ContactViews& views() const { return views_; }
  ContactViewPtr GetContactView(std::string_view address) const;        // null: none
  void AddContactViews(const std::vector<entity::ContactView>& views);  // one that is there stays as it is
  void SetContactView(const entity::ContactView& view);
  void RemoveContactViews(const std::vector<entity::ContactView>& views);
  // Tells the observers what differs.
  void ReplaceContactViews(std::map<std::string, entity::ContactView> views);

  // Contacts, in the order of their ids. One card may lie in two address books, and another has no UID at all.
  qx::ContactInfoPtr FindContactById(int64_t cid) const;      // null: none
  qx::ContactInfoPtr GetContact(std::string_view uid) const;  // the first with this UID; null: none
  qx::ContactInfos GetContactsOfAccount(int64_t account_id) const;
  qx::ContactInfos GetLocalContactViews() const;  // of the personal address books
  // Enterprise contacts whose main address is one of these.
  qx::ContactInfos GetEnterpriseContactViews(int64_t account_id, const std::set<std::string>& addresses) const;
  void AddContacts(const qx::ContactInfos& contacts);  // replaces those that are there
  void SetContact(const qx::ContactInfoPtr& contact);
  void RemoveContacts(const qx::ContactInfos& contacts);
  void ResetContacts(const qx::ContactInfos& contacts);  // these and no others

  // Groups, in the order of their ids.
  qx::GroupInfos GetAllGroups() const;
  qx::GroupInfoPtr GetGroup(int64_t cid) const;            // null: none
  qx::GroupInfoPtr FindGroup(std::string_view uid) const;  // null: none
  bool HasGroupName(std::string_view name) const;
  void AddGroups(const qx::GroupInfos& groups);  // replaces those that are there
  void SetGroup(const qx::GroupInfoPtr& group);
  void RemoveGroups(const qx::GroupInfos& groups);
  void ResetGroups(const qx::GroupInfos& groups);

  // The members of a group that are there: those of its own address book before their likes in others.
  qx::ContactInfos GetGroupContactViews(std::string_view group_uid) const;
  using NamesAndAddresses = std::vector<std::pair<std::string, std::string>>;
  NamesAndAddresses GetGroupContacts(std::string_view group_uid, bool main_addresses_only) const;
  bool GroupHasMailAddress(std::string_view group_uid) const;
  qx::ContactCounts GetContactCounts() const;

 private:
  qx::ContactInfos GetMembers(const qx::GroupInfoPtr& group) const;

  ContactViews views_;
  std::map<int64_t, qx::ContactInfoPtr> contacts_;                // by cid
  std::map<std::string, std::set<int64_t>, std::less<>> by_uid_;  // their cids
  std::map<int64_t, qx::GroupInfoPtr> groups_;                    // by cid
};

}  // namespace cache
