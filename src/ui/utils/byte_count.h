#pragma once

#include <cstdint>

namespace ui {

// A size in the unit in which people read it: 1.5 and "GB".
struct ByteCount {
  double number = 0;
  const char* unit = "B";
};

constexpr ByteCount GetByteCount(int64_t bytes) {
  ByteCount count{static_cast<double>(bytes)};
  for (const char* unit : {"KB", "MB", "GB"}) {
    if (count.number < 1024) break;
    count = {count.number / 1024, unit};
  }
  return count;
}

}  // namespace ui
