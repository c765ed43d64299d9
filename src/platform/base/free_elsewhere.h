#pragma once

#include <utility>

#include "platform/base/worker_pool.h"

namespace platform {

// Freeing a hundred thousand records takes longer than using them: let another thread do it.
template <class... T>
void FreeElsewhere(T... values) {
  WorkerPool::Post([... values = std::move(values)] {});
}

}  // namespace platform
