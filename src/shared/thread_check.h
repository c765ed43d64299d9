#pragma once

#include "platform/base/check.h"
#include "shared/thread_manager.h"

namespace shared {

bool MayRunOnThisThread(ThreadIndex home);
[[noreturn]] void EndOnWrongThread(ThreadIndex home, const From& from);

// What a header says of its thread, as a fact: a call on another one ends a test with the names of both (see
// platform/base/check.h). While `home` does not run, everybody may.
inline void CheckThread(ThreadIndex home, From from = From::current()) {
  if (platform::kChecked && !MayRunOnThisThread(home)) EndOnWrongThread(home, from);
}

}  // namespace shared
