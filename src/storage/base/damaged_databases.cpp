#include "storage/base/damaged_databases.h"

#include <mutex>
#include <utility>

namespace storage {
namespace {

std::mutex lock;
std::vector<DamagedDatabase> noted;

}  // namespace

void NoteDamagedDatabase(DamagedDatabase database) {
  const std::lock_guard guard(lock);
  noted.push_back(std::move(database));
}

std::vector<DamagedDatabase> TakeDamagedDatabases() {
  const std::lock_guard guard(lock);
  return std::exchange(noted, {});
}

}  // namespace storage
