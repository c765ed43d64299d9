/*
 * Gives all callers the same WindowHooks object, held by platform::Lazy.
 */
#include "ui/base/window_hooks.h"

#include "platform/base/exit_manager.h"

namespace ui {

WindowHooks& GetWindowHooks() {
  return *platform::Lazy<WindowHooks>::Get();
}

}  // namespace ui
