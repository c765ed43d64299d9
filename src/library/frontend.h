#pragma once

#include "engine/application/application.h"

namespace library {

// Windows and web pages for the engine: the one place that knows both sides.
qx::Frontend MakeFrontend();

}  // namespace library
