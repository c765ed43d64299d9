#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "entity/mail.h"

namespace qx {

// Removes what the receiving of mails has left in the receive folders of accounts. Give it each mail that was stored,
// or that nobody will store; the files go when it does. Any thread.
class RecvTempFileDeleter {
 public:
  RecvTempFileDeleter() = default;
  ~RecvTempFileDeleter() { DeleteAll(); }
  RecvTempFileDeleter(const RecvTempFileDeleter&) = delete;

  void Add(int64_t account, const entity::Mail& mail);
  void DeleteAll();  // in a task of QX_FILE

 private:
  std::map<int64_t, std::vector<std::string>> paths_;  // by account
};

}  // namespace qx
