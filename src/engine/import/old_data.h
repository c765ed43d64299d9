#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace migration {

// An account in the list of the earlier product.
struct OldAccount {
  int64_t id = 0;      // 0: the list does not say
  std::string stored;  // the folder, as it stands there
  std::string folder;  // that of today; "" when it is missing
};
std::vector<OldAccount> ListOldAccounts(const std::string& data_folder);

// What a folder holds.
struct OldData {
  std::string folder;  // the data folder itself: the user may have chosen the one around it
  int accounts = 0;
  int64_t bytes = 0;
};
std::optional<OldData> LookIntoOldData(const std::string& folder);  // none: no data of the earlier product. Blocks

}  // namespace migration
