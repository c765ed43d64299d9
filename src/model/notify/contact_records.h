#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/contact.h"

namespace qx {

// A contact as lists show it.
struct ContactInfo {
  std::string pinyin;  // of the name, in full: lists are sorted by it
  entity::ContactEx contact;
  std::vector<std::string> emails;  // the main address first
};
using ContactInfoPtr = std::shared_ptr<const ContactInfo>;
using ContactInfos = std::vector<ContactInfoPtr>;

struct GroupInfo {
  std::string uid, name;
  int64_t account_id = -1;        // -1: the local address book
  int64_t cid = 0;                // of the group's card
  std::set<std::string> members;  // UIDs of contacts
};
using GroupInfoPtr = std::shared_ptr<const GroupInfo>;
using GroupInfos = std::vector<GroupInfoPtr>;

// What stands behind the names in the list of groups.
struct ContactCounts {
  int local_contacts = 0;
  int mail_groups = 0;                // of a search only
  std::map<int64_t, int> groups;      // members that are there, by the group's cid
  std::map<int64_t, int> enterprise;  // hits by account, of a search only
};

}  // namespace qx
