#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "platform/base/exit_manager.h"

namespace qx {

// Local files that a mail being written refers to. Any thread.
class MailVirtualPartMapper {
 public:
  static MailVirtualPartMapper* GetInstance() { return platform::Lazy<MailVirtualPartMapper>::Get(); }

  int64_t AddPath(const std::string& path);           // -1, -2, …: never a stored id
  bool GetPath(int64_t id, std::string* path) const;  // false: unknown

 private:
  mutable std::mutex lock_;
  std::map<int64_t, std::string> paths_;
};

}  // namespace qx
