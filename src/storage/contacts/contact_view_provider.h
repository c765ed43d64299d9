#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/contact.h"

namespace storage {

class Connection2;
class ContactViewTable;

class ContactViewProvider {  // view contact_view
 public:
  explicit ContactViewProvider(Connection2* connection);
  ~ContactViewProvider();
  bool Initialize();
  bool GetAll(std::vector<entity::ContactView>* views);  // by CID
  bool GetAllByEmail(std::map<std::string, std::vector<entity::ContactView>>* views);
  // Letter case does not count here.
  bool GetByEmails(const std::set<std::string>& emails, std::vector<entity::ContactView>* views);
  bool MatchEmail(const std::string& prefix, std::vector<entity::ContactView>* views);

 private:
  const std::unique_ptr<ContactViewTable> table_;
};

}  // namespace storage
