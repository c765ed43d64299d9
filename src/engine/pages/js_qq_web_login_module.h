#pragma once

#include "engine/pages/js_ui_module.h"

namespace qx {

// Module "qq" with the one method "eventHandler": what the script beside a login page has seen.
class JsQQWebLoginModule : public JsModule {
 public:
  explicit JsQQWebLoginModule(JsUIModule::EventCallback handler);
};

}  // namespace qx
