#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "platform/base/exit_manager.h"
#include "platform/base/ids.h"

namespace qx {

// Local files that a mail being written refers to. Any thread.
class MailVirtualPartMapper {
 public:
  static MailVirtualPartMapper* GetInstance() { return platform::Lazy<MailVirtualPartMapper>::Get(); }

  int64_t AddPath(const std::string& path);           // below 0: never a stored id
  bool GetPath(int64_t id, std::string* path) const;  // false: unknown

 private:
  // A pasted text must not guess them, or it would take along the user's files. Scripts count exactly to 2^53.
  const int64_t first_ = -1 - static_cast<int64_t>(platform::Random64() >> 13);
  mutable std::mutex lock_;
  std::map<int64_t, std::string> paths_;
};

}  // namespace qx
