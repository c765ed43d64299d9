#pragma once

#include <cstdint>

// What the launcher hands to the client's library. The layout is fixed: the two may be of different versions.
struct QXEntryParams {
  uint8_t log_flag_a, log_flag_b;  // either of them: write a log file
  uint8_t reserved[2];
  void* sandbox_info;
};

// The library's one function: runs the client and returns the exit code. The first argument means nothing.
extern "C" __attribute__((visibility("default"))) int QXEntry(int, const QXEntryParams* params);
