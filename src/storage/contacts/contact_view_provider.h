#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "entity/contact.h"

namespace storage {

class Connection2;
class ContactExDataTable;
class ContactViewTable;

class ContactViewProvider {  // view contact_view
 public:
  explicit ContactViewProvider(Connection2* connection);
  ~ContactViewProvider();
  bool Initialize();
  bool GetAll(std::vector<entity::ContactView>* views);  // by CID
  // Letter case does not count here.
  bool GetByEmails(const std::set<std::string>& emails, std::vector<entity::ContactView>* views);
  bool MatchEmail(const std::string& prefix, std::vector<entity::ContactView>* views);

  // The addresses of a contact, the main one first. Completion asks for thousands at each key, so those of all contacts
  // are read at once and kept until ForgetEmails, which the storage calls when a contact changes.
  const std::vector<std::string>& GetEmails(int64_t cid);
  void ForgetEmails() { emails_.reset(); }

 private:
  const std::unique_ptr<ContactViewTable> table_;
  const std::unique_ptr<ContactExDataTable> values_;
  std::optional<std::unordered_map<int64_t, std::vector<std::string>>> emails_;  // by CID
};

}  // namespace storage
