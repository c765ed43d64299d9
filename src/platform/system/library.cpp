/*
 * Looks up one function in a shared library; the handle is never closed, so the returned pointer
 * stays valid.
 */
#include "platform/system/library.h"

#include <dlfcn.h>

#include "platform/base/log.h"

namespace platform {

void* LoadFunction(const std::string& path, const char* name, std::string* reason) {
  void* const library = dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL);
  void* const function = library ? dlsym(library, name) : nullptr;
  if (function) return function;
  // Asking dlerror clears the message, so one answer serves both the log and the caller.
  const char* const error = dlerror();
  LOG(ERROR) << error;
  if (reason) *reason = error;
  return nullptr;
}

}  // namespace platform
