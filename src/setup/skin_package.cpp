/*
 * The assembler places the archive that QUORVANE_SETUP_SKINS names in read-only data, and the view
 * returned over it holds as long as the program runs.
 */
#include "setup/skin_package.h"

asm(R"(
.section .rodata
.balign 16
.local skin_package_begin
skin_package_begin:
.incbin ")" QUORVANE_SETUP_SKINS R"("
.local skin_package_end
skin_package_end:
.previous
)");

extern "C" {
[[gnu::visibility("hidden")]] extern const char skin_package_begin[], skin_package_end[];
}

namespace installer {

std::string_view GetSkinPackage() {
  return {skin_package_begin, static_cast<size_t>(skin_package_end - skin_package_begin)};
}

}  // namespace installer
