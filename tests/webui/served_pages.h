#pragma once

#include <string>

#include "platform/web/scheme_request.h"

namespace test {

// The pages as the build packs them, with harness.js and `script`, a file of this folder, before their own scripts.
// Bodies of mails lie in data/<mail>.html.
void ServePages(const std::string& script, const platform::web::SchemeRequestPtr& request);

}  // namespace test
