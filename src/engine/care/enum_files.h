#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/weak.h"

namespace qx {

// Measures the client's data, or moves them while the client runs for that alone: the folder of one account, or what is
// left of the data folder. One piece of work for each object. Destroyed earlier it says nothing, and takes back what it
// has not finished. UI thread.
class EnumFiles {
 public:
  static constexpr int64_t kAppData = 99999999;  // in place of an account: what belongs to none

  EnumFiles() = default;
  ~EnumFiles() { Cancel(); }
  EnumFiles(const EnumFiles&) = delete;

  // An account keeps the name of its folder, in `destination`; the rest of the data takes the place of `destination`
  // itself. accounts: folders that do not go with the rest.
  void SetPaths(int64_t account, const std::string& source, const std::string& destination,
                const std::vector<std::string>& accounts = {});

  void CalcSize(std::function<void(int64_t bytes)> done);  // -1: it cannot be read, or was cancelled
  using Progress = std::function<void(int64_t bytes)>;
  using Finish = std::function<void(bool moved)>;  // false: everything is where it was
  void MoveAccountData(const Progress& progress, const Finish& finish);
  void MoveAppData(const Progress& progress, const Finish& finish);  // with the relocation storage closed
  void Cancel();                                                     // the answer still comes

 private:
  int64_t account_ = 0;
  std::string source_, destination_;
  std::vector<std::string> accounts_;
  std::shared_ptr<std::atomic<bool>> cancelled_ = std::make_shared<std::atomic<bool>>();
  platform::WeakBinder weak_;
};

// Where a path leads through links: a folder must not move into itself.
std::string NormalizeRelocationPath(const std::string& path);

}  // namespace qx
