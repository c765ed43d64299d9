#pragma once

#include <string>
#include <vector>

#include "entity/portrait.h"

namespace storage {

class Connection2;

class HeadPortraitProvider {  // index of contact pictures
 public:
  explicit HeadPortraitProvider(Connection2* connection);
  bool Initialize();
  // None or one row; the letter case of the address does not count.
  bool Get(const std::string& email, std::vector<entity::HeadPortraitData>* rows);
  bool Save(const std::vector<entity::HeadPortraitData>& rows);
};

}  // namespace storage
