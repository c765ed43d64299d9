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
  using Members = std::map<std::string, entity::QunMember>;  // by address
  std::shared_ptr<const entity::QunProfile> info;            // null: only members are known
  Members members;
};
using MailQunPtr = std::shared_ptr<const MailQunEntity>;

class MailQunCache {
 public:
  using Quns = std::map<std::string, MailQunPtr, std::less<>>;  // by address

  const Quns& GetAllQuns() const { return quns_; }
  MailQunPtr GetQun(std::string_view address) const;  // null: none
  void SetQun(const std::string& address, const MailQunPtr& qun) { quns_[address] = qun; }
  void RemoveQun(std::string_view address);
  void Clear() { quns_.clear(); }

  std::shared_ptr<const entity::QunProfile> GetQunInfo(std::string_view address) const;  // null: none
  MailQunEntity::Members GetMembers(std::string_view address) const;
  // These three make the group when it is not there.
  void SetQunInfo(const std::string& address, std::shared_ptr<const entity::QunProfile> info);
  void AddMember(const std::string& address, const entity::QunMember& member);  // replaces one with its address
  void RemoveMember(const std::string& address, const std::string& member);
  void SetMemberName(const std::string& address, const std::string& member, const std::string& name);

  // As whom the user writes to the group: the account of its owner, else of the first member who has one.
  struct OwnAccount {
    int64_t account_id = 0;  // 0: none
    std::string name, address;
  };
  OwnAccount FindOwnAccount(std::string_view address) const;

 private:
  void Change(const std::string& address, const std::function<void(MailQunEntity* qun)>& change);

  Quns quns_;
};

}  // namespace cache
