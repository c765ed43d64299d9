#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "entity/contact.h"

namespace cache {

// A mail group: many people behind one address.
struct MailQunEntity {
  std::shared_ptr<const entity::QunProfile> info;                 // null: only members are known
  std::map<std::string, entity::QunMember, std::less<>> members;  // by address
};

class MailQunCache {
 public:
  using Quns = std::map<std::string, std::shared_ptr<const MailQunEntity>, std::less<>>;  // by address
  using Members = std::map<std::string, entity::QunMember, std::less<>>;

  const Quns& GetAllQuns() const { return quns_; }
  std::shared_ptr<const MailQunEntity> GetQun(std::string_view address) const;  // null: none
  void SetQun(const std::string& address, MailQunEntity qun);
  void RemoveQun(std::string_view address);
  void Clear() { quns_.clear(); }

  // These four make the group when it is not there.
  std::shared_ptr<const entity::QunProfile> GetQunInfo(std::string_view address) const;  // null: none
  void SetQunInfo(const std::string& address, std::shared_ptr<const entity::QunProfile> info);
  void SetMembers(const std::string& address, Members members);
  void AddMember(const std::string& address, const entity::QunMember& member);  // replaces one with its address

  Members GetMembers(std::string_view address) const;
  void RemoveMember(std::string_view address, std::string_view member);
  void SetMemberName(std::string_view address, std::string_view member, const std::string& name);
  void ClearMembers(std::string_view address);

  // As whom the user writes to the group: the account of its owner, else of the first member who has one.
  struct OwnAccount {
    int64_t account_id = 0;  // 0: none
    std::string name, address;
  };
  OwnAccount FindOwnAccount(std::string_view address) const;

 private:
  Quns quns_;
};

}  // namespace cache
