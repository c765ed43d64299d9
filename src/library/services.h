/*
 * Declares the factory of the engine's services, which the caller owns.
 */
#pragma once

#include <memory>

#include "model/settings/services.h"

namespace library {

std::unique_ptr<qx::Services> MakeServices();

}  // namespace library
