#pragma once

#include <string>

#include "storage/base/connection.h"

namespace storage {

// The connection of a database that holds what nobody else has. When one of its statements finds the file damaged, it
// is marked for its rescue, and the user is told.
class WatchedConnection final : public Connection2 {
 public:
  explicit WatchedConnection(std::string path) : path_(std::move(path)) {}

 protected:
  void OnError(int code, const std::string& sql) override;

 private:
  const std::string path_;
};

}  // namespace storage
