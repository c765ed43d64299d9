#include "shared/version.h"

namespace shared {
namespace {

// In a section of its own, where installers read it without running the program.
__attribute__((section(".qxversion"), used, retain)) const char kVersion[] = QUORVANE_VERSION;

}  // namespace

std::string CurrentModuleVersionGetter() {
  return kVersion;
}

}  // namespace shared
