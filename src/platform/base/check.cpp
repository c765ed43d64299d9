/*
 * Ends the process with a reason when a rule is broken, and names the calling thread.
 */
#include "platform/base/check.h"

#include <pthread.h>

#include <cstdlib>

#include "platform/base/check_stack.h"
#include "platform/base/log.h"

// Weak, so that it links without a sanitizer; its address is then null, which EndBroken tests
// before the call.
extern "C" __attribute__((weak)) void __sanitizer_print_stack_trace();

namespace platform {

bool ends_with_stack = true;

void EndBroken(const std::string& reason, std::source_location from) {
  if (ends_with_stack && __sanitizer_print_stack_trace) __sanitizer_print_stack_trace();
  LOG(FATAL) << from.function_name() << ": " << reason;
  abort();
}

std::string GetThreadName() {
  char name[16] = "";
  pthread_getname_np(pthread_self(), name, sizeof name);
  return name;
}

}  // namespace platform
