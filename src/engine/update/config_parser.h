#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "shared/dotted_version.h"
#include "shared/json.h"

namespace updater {

// For whom packages are chosen.
struct Audience {
  bool manual = true, crashed = false;
  shared::DottedVersion os_version, app_version;
  std::vector<std::string> account_domains;  // none: no account, which fits every condition
};

struct Package {
  std::string version, url, md5, sha256, introduction, command_line;
  bool needs_ip_check = false;
};

// The maker's signed list of packages ("update_config.json"). "sign" is the signature, in Base64, of the whole document
// as it is with an empty one; tools/sign-update writes it.
class ConfigParser {
 public:
  ConfigParser(std::string_view document, std::string_view public_key, const Audience& audience);

  bool IsValid() const { return valid_; }  // else nobody trustworthy has written it, and nothing is chosen
  bool HasUpdate() const { return incremental_ || full_; }
  // The first of each list that is meant for this client.
  const std::optional<Package>& GetIncremental() const { return incremental_; }
  const std::optional<Package>& GetFull() const { return full_; }

 private:
  bool valid_ = false;
  std::optional<Package> incremental_, full_;
};

}  // namespace updater
