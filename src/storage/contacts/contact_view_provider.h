#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "entity/contact.h"

namespace storage {

class Connection2;

class ContactViewProvider {  // view contact_view
 public:
  explicit ContactViewProvider(Connection2* connection);
  bool Initialize();
  bool GetAll(std::vector<entity::ContactView>* views);  // by CID
  bool GetAllByEmail(std::map<std::string, std::vector<entity::ContactView>>* views);
  bool GetByEmails(const std::set<std::string>& emails, std::vector<entity::ContactView>* views);
  bool MatchEmail(const std::string& prefix, std::vector<entity::ContactView>* views);
};

}  // namespace storage
