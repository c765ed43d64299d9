#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace migration {

// An account in the list of the earlier product.
struct OldAccount {
  int64_t id = 0;      // 0: the list does not say
  std::string stored;  // the folder, as it stands there
  std::string folder;  // that of today; "" when it is missing
};
std::vector<OldAccount> ListOldAccounts(const std::string& data_folder);

// The data folder that the user means by this one: itself, or one in it; "": there is none.
std::string FindOldDataFolder(const std::string& folder);

struct OldDataSize {
  int accounts = 0;
  int64_t bytes = 0;
};
OldDataSize MeasureOldData(const std::string& data_folder);  // looks at every file

// For what is numbered in its file alone: the same each time that this content is met.
std::string MakeLastingUid(std::string_view content);

}  // namespace migration
