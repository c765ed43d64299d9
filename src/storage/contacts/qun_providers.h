#pragma once

#include <memory>
#include <string>
#include <vector>

#include "entity/contact.h"

namespace storage {

class Connection2;
class QunMemberTable;
class QunTable;

class QunProvider {  // mail groups
 public:
  explicit QunProvider(Connection2* connection);
  ~QunProvider();
  bool Initialize();
  bool GetAll(std::vector<entity::QunProfile>* groups);
  bool Get(const std::string& address, entity::QunProfile* group);  // false: none
  bool Save(const std::vector<entity::QunProfile>& groups);
  bool Delete(const std::string& address);
  // Name or initials contain the text, or pinyin or address begin with it. "": false.
  bool MatchQuns(const std::string& text, std::vector<entity::QunProfile>* groups);

 private:
  Connection2* const connection_;
  const std::unique_ptr<QunTable> table_;
};
class QunMemberProvider {
 public:
  explicit QunMemberProvider(Connection2* connection);
  ~QunMemberProvider();
  bool Initialize();
  bool GetMembers(const std::string& qun_address, std::vector<entity::QunMember>* members);
  bool Get(const std::string& qun_address, const std::string& email, entity::QunMember* member);
  bool Save(const std::vector<entity::QunMember>& members);  // replaces the same group and e-mail
  bool Delete(const std::string& qun_address, const std::string& email);
  bool DeleteAll(const std::string& qun_address);

 private:
  Connection2* const connection_;
  const std::unique_ptr<QunMemberTable> table_;
};

}  // namespace storage
