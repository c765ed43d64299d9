#pragma once

#include <cstdint>
#include <string>

namespace qx {

// Given to the caches, which name the groups of settings to fetch and to send. It only collects; who gives it sends.
class CloudSettingsRequester {
 public:
  virtual ~CloudSettingsRequester() = default;
  // Account 0 and an empty address: a group of the whole client (0 cloud info, 1 hotkeys, 2 profile).
  virtual void Download(int64_t account, int kind, const std::string& address, const std::string& tag) = 0;
  virtual void Upload(int64_t account, int kind, const std::string& address, const std::string& payload,
                      const std::string& tag) = 0;  // payload: a JSON object
};

}  // namespace qx
