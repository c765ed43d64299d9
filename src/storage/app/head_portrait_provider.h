#pragma once

#include <memory>
#include <string>
#include <vector>

#include "entity/portrait.h"
#include "storage/base/statement_values.h"

namespace storage {

class Connection2;
class HeadPortraitTable;

class HeadPortraitProvider {  // index of contact pictures
 public:
  explicit HeadPortraitProvider(Connection2* connection);
  ~HeadPortraitProvider();
  bool Initialize();
  // None or one row; the letter case of the address does not count.
  bool Get(const std::string& email, std::vector<entity::HeadPortraitData>* rows);
  bool Save(const std::vector<entity::HeadPortraitData>& rows);

 private:
  Connection2* const connection_;
  const std::unique_ptr<HeadPortraitTable> table_;
  KeptStatement select_;
};

}  // namespace storage
