#pragma once

#include <cstdint>
#include <string>

namespace platform {

// Stands around work on something that might end the program, such as what a stranger has sent, and names it by a
// number. Marks lie in a file that is part of the process's memory: they cost no call of the system, and stay whichever
// way the process ends. The next one knows by them what it should not try again by itself. Any thread.
class CrashMark {
 public:
  explicit CrashMark(uint64_t number);
  // Work that ends well clears its number of suspicion.
  ~CrashMark();
  CrashMark(const CrashMark&) = delete;

  // Once, before the first mark. Without the file nothing is marked, and nothing suspect.
  static bool Open(const std::string& path);
  // What a thread was working on when it ended the process. A process that was killed from outside, maybe because it
  // had taken all memory, blames work that had lasted for a second or more, and only if that happens again.
  static bool IsSuspect(uint64_t number);

 private:
  int place_ = -1;
};

}  // namespace platform
