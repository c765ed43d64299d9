#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "entity/contact.h"

// Contacts as other programs write them into files. Any thread.
namespace qx {

struct ContactFile {
  std::vector<entity::ContactDetail> contacts;          // each with a name, and a UID of its own
  int64_t failed = 0;                                   // those that say nothing that could be shown
  std::map<std::string, std::set<std::string>> groups;  // by name: the UIDs of those contacts that are in it
};

// vCards of versions 2.1 to 4.0, in any charset. A broken card costs only itself.
ContactFile ReadContactCards(std::string_view bytes);

// One record of a table, whose columns hold these fields (ContactField). False: it says nothing that could be shown.
bool ReadContactRecord(const std::vector<std::string>& values, const std::vector<int>& fields,
                       entity::ContactDetail* contact);

}  // namespace qx
