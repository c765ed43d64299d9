/*
 * Makes random numbers and GUIDs from the system's random source, and tells the process id.
 */
#include "platform/base/ids.h"

#include <stdio.h>
#include <sys/random.h>
#include <unistd.h>

#include "platform/base/log.h"

namespace platform {

uint64_t Random64() {
  uint64_t value = 0;
  // Fewer bytes than asked for are fatal, too, so that no partly filled value is handed out.
  if (getrandom(&value, sizeof value, 0) != sizeof value) PLOG(FATAL) << "getrandom";
  return value;
}

int GetProcessId() {
  return getpid();
}

std::string NewGuid() {
  // Version 4, variant 1.
  const uint64_t high = (Random64() & ~0xF000ull) | 0x4000, low = (Random64() & ~(3ull << 62)) | (2ull << 62);
  // 32 digits, 4 dashes and the closing zero.
  char text[37];
  snprintf(text, sizeof text, "%08X-%04X-%04X-%04X-%012llX", static_cast<unsigned>(high >> 32),
           static_cast<unsigned>(high >> 16) & 0xFFFF, static_cast<unsigned>(high) & 0xFFFF,
           static_cast<unsigned>(low >> 48), static_cast<unsigned long long>(low & 0xFFFFFFFFFFFF));
  return text;
}

}  // namespace platform
