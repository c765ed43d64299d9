// For tests by the address sanitizer, which hardly ever uses memory twice: they meet a new page at every turn, and
// where the machine is a virtual one, waiting for each costs them a tenth of their time. So what the sanitizer adds to
// its heap comes with all its pages. Its function is wrapped by the linker (tests/CMakeLists.txt); where another
// version has another one, everything works as without this.
#include <sys/mman.h>

#include <cstdint>

extern "C" {
// As the compiler names __sanitizer::internal_mmap.
__attribute__((weak)) uintptr_t __real__ZN11__sanitizer13internal_mmapEPvmiiiy(void*, size_t, int, int, int, uint64_t);

// Runs before anything else does, and also where the sanitizer holds its locks.
__attribute__((disable_sanitizer_instrumentation)) uintptr_t __wrap__ZN11__sanitizer13internal_mmapEPvmiiiy(
    void* place, size_t size, int protection, int flags, int file, uint64_t offset) {
  constexpr size_t kMost = 256 << 10;  // the pieces of the heap; its tables, which are mostly empty, are larger
  if (flags == (MAP_PRIVATE | MAP_FIXED | MAP_ANONYMOUS) && size <= kMost) flags |= MAP_POPULATE;
  return __real__ZN11__sanitizer13internal_mmapEPvmiiiy(place, size, protection, flags, file, offset);
}
}
