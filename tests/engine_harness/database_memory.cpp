/*
 * Keeps large blocks that SQLite frees and hands them out again when the address sanitizer is on;
 * otherwise it does nothing. Allocate and Free share the lists in free_blocks under one lock and
 * pick the list with StepsOf.
 */
#include "tests/engine_harness/database_memory.h"

#include <malloc.h>
#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <vector>

#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#include <sanitizer/asan_interface.h>
#define REUSE_MEMORY
#endif
#endif

namespace test {

#ifdef REUSE_MEMORY
namespace {

constexpr int kStep = 512, kSteps = 256;

std::mutex lock;
// Of 0, 512, 1024... bytes; those of 0 are never used. It outlives the search for leaks.
std::array<std::vector<void*>, kSteps>& free_blocks = *new std::array<std::vector<void*>, kSteps>;

// 0: a block that is not kept.
int StepsOf(int size) {
  // Rounds up: 513 bytes make 2 steps, so a block of 1024. Below 512 and above 130560 bytes the
  // result is 0.
  const int steps = (size + kStep - 1) / kStep;
  return size >= kStep && steps < kSteps ? steps : 0;
}

int SizeOf(void* block) {
  return block ? static_cast<int>(malloc_usable_size(block)) : 0;
}

void* Allocate(int size) {
  const int steps = StepsOf(size);
  if (steps == 0) return malloc(size);
  const std::lock_guard guard(lock);
  std::vector<void*>& blocks = free_blocks[steps];
  if (blocks.empty()) return malloc(steps * kStep);
  void* const block = blocks.back();
  blocks.pop_back();
  ASAN_UNPOISON_MEMORY_REGION(block, steps * kStep);
  return block;
}

void Free(void* block) {
  const int size = SizeOf(block), steps = StepsOf(size);
  if (steps == 0) return free(block);
  // Poisoned before it is in the list, or another thread could take the block and have it
  // forbidden while in use.
  ASAN_POISON_MEMORY_REGION(block, size);
  const std::lock_guard guard(lock);
  free_blocks[steps].push_back(block);
}

void* Resize(void* block, int size) {
  const int old_size = SizeOf(block);
  // realloc is left to blocks that are not kept on either side. If Allocate fails below, the old
  // block stays valid, as SQLite expects.
  if (StepsOf(size) == 0 && StepsOf(old_size) == 0) return realloc(block, size);
  void* const moved = Allocate(size);
  if (!moved) return nullptr;
  memcpy(moved, block, std::min(size, old_size));
  Free(block);
  return moved;
}

}  // namespace

void ReuseDatabaseMemory() {
  static const int code = [] {
    sqlite3_mem_methods methods;
    // Fetches the present methods first, so that those not replaced stay filled in.
    sqlite3_config(SQLITE_CONFIG_GETMALLOC, &methods);
    methods.xMalloc = Allocate;
    methods.xFree = Free;
    methods.xRealloc = Resize;
    methods.xSize = SizeOf;
    return sqlite3_config(SQLITE_CONFIG_MALLOC, &methods);
  }();
  static_cast<void>(code);
}

#else

void ReuseDatabaseMemory() {}

#endif

}  // namespace test
