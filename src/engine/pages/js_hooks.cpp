/*
 * Holds the one set of hooks, made at the first call and never destroyed.
 */
#include "engine/pages/js_hooks.h"

namespace qx {

JsHooks& GetJsHooks() {
  static auto* hooks = new JsHooks;
  return *hooks;
}

}  // namespace qx
