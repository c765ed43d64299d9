#pragma once

#include <functional>
#include <string>
#include <vector>

#include "entity/contact.h"

// An address book of the earlier product: an index of 512-byte blocks, and a file with the text of each entry.
namespace migration {

struct OldAddressBook {
  struct Group {
    std::string uid, name;
    std::vector<std::string> members;  // UIDs
  };
  std::vector<entity::ContactDetail> contacts;
  std::vector<Group> groups;
  std::vector<std::string> damaged;  // names of entries that cannot be read, or of the file whose entries nobody knows
};

// "" for a file that is missing. `identity`: whose book it is; the same entry of the same book has the same UID each
// time. The first to end it is `stop`.
void ReadOldAddressBook(const std::string& index, const std::string& texts, const std::string& identity,
                        const std::function<bool()>& stop, OldAddressBook* book);

}  // namespace migration
