#include "platform/system/plain_box.h"

#include <cstdio>
#include <cstdlib>
#include <vector>

#include "platform/system/process.h"

namespace platform {
namespace {

bool HasDisplay() {
  for (const char* const name : {"WAYLAND_DISPLAY", "DISPLAY"}) {
    const char* const value = getenv(name);
    if (value && *value) return true;
  }
  return false;
}

}  // namespace

void ShowPlainBox(const std::string& text) {
  fprintf(stderr, "%s\n", text.c_str());
  if (!HasDisplay()) return;
  const std::vector<std::string> boxes[] = {
      {"zenity", "--error", "--no-markup", "--text=" + text}, {"kdialog", "--error", text}, {"xmessage", text}};
  for (const std::vector<std::string>& box : boxes) {
    if (HasProgram(box[0]) && StartProcess(box) != 0) return;
  }
}

}  // namespace platform
