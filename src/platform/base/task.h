#pragma once

#include <functional>
#include <memory>

namespace platform {

using Task = std::move_only_function<void()>;

// To be shared by several callbacks: `last` runs when the last copy goes, on the thread that drops it.
std::shared_ptr<void> AtLastRelease(Task last);

}  // namespace platform
