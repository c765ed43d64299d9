#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>

#include "platform/files/flush.h"

namespace storage {

// The files of one account's attachments, by their ids, and beside them the messages of mails that no server has any
// more, byte for byte, by the ids of the mails. QX_DB; owned by the account's storage.
class Vfs {
 public:
  explicit Vfs(std::string root) : root_(std::move(root)) {}
  ~Vfs();
  Vfs(const Vfs&) = delete;
  bool Initialize();  // false: its folder cannot be written

  std::string PathOf(int64_t key) const;             // root/2C/300
  bool Put(int64_t key, const std::string& source);  // moves the file here; replaces an older one
  bool Delete(int64_t key);                          // true when nothing is there afterwards
  std::string MessagePathOf(int64_t mail) const;     // root/2C/300.eml
  bool PutMessage(int64_t mail, const std::string& source);
  bool DeleteMessage(int64_t mail);
  // Waits until all that was put here is on the disk: before their rows are committed, or a cut of power would leave
  // rows without files.
  bool Flush();

 private:
  bool MoveHere(const std::string& source, const std::string& path);

  const std::string root_;
  platform::BackgroundFlush files_;
  std::set<std::string> unflushed_;  // folders with new names
};

}  // namespace storage
