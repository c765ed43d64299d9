#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/account.h"

namespace storage {

class Connection2;
class AccountTable;

class AccountMetaProvider {  // table Account
 public:
  explicit AccountMetaProvider(Connection2* connection);
  ~AccountMetaProvider();
  bool Initialize();

  bool ReadById(entity::AccountMeta* account);  // whose id is set; false: none
  bool ReadAll(std::vector<entity::AccountMeta>* accounts);
  // Sets its id, which no other account ever has and which lies above `highest_known`.
  bool Insert(entity::AccountMeta* account, int64_t highest_known = 0);
  bool DeleteById(int64_t id);
  bool UpdateName(int64_t id, const std::string& name);
  bool UpdateDataPath(int64_t id, const std::string& data_path);  // false also when there is no such account
  bool UpdateValid(int64_t id, int32_t valid);

 private:
  Connection2* const connection_;
  const std::unique_ptr<AccountTable> table_;
};

}  // namespace storage
