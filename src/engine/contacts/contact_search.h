#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/search_hit.h"

// Searches by name, its pinyin or its initials. UI thread; they read on QX_DB and answer once, with nothing when the
// database cannot be read.
namespace qx {

class ContactSearch {
 public:
  // Name and Email of every address of the newest `limit` contacts (0: of all), but for those of accounts that are
  // away.
  static void Search(int limit, const std::string& text,
                     std::function<void(const std::vector<MatchContactResult>& contacts)> callback);
};

// The address books as their page lists them, companies' too, also by address: each contact once, with its id as
// LocalId. Those come first whose name begins with the text, then those whose pinyin or initials do.
class AddressBookSearch {
 public:
  static void Search(const std::string& text,
                     std::function<void(const std::vector<MatchContactResult>& contacts)> callback);
};

// Groups of the address book.
class GroupSearch {
 public:
  using Groups = std::vector<std::shared_ptr<entity::ContactEx>>;
  static void Search(const std::string& text, std::function<void(const Groups& groups)> callback);
};

// Mail groups, also by their address. They belong to the cloud account: without one it answers at once.
class MailQunSearch {
 public:
  static void Search(const std::string& text,
                     std::function<void(const std::vector<entity::QunProfile>& groups)> callback);
};

}  // namespace qx
