#pragma once

namespace storage {

enum class RowScope { kLive, kAll };  // kLive: without rows marked Deleted

}  // namespace storage
