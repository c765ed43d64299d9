/*
 * Prints a message to standard error and, if there is a display, tries zenity, kdialog and
 * xmessage in this order until one starts. It does not wait for the box to be closed.
 */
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
    // A variable that is set but empty counts as no display.
    if (value && *value) return true;
  }
  return false;
}

// xmessage shows no more of a line than the screen has room for.
std::string BreakLines(std::string text) {
  constexpr size_t kLongest = 72;
  size_t begin = 0, blank = text.npos;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == ' ') blank = i;
    if (text[i] == '\n') {
      begin = i + 1;
      // Each time a line reaches 72 bytes, its last blank becomes the break, so the text keeps its
      // length. A longer word stays whole and the line breaks at the next blank.
      blank = text.npos;
    } else if (i - begin >= kLongest && blank != text.npos) {
      text[blank] = '\n';
      begin = blank + 1;
      blank = text.npos;
    }
  }
  return text;
}

}  // namespace

void ShowPlainBox(const std::string& text) {
  fprintf(stderr, "%s\n", text.c_str());
  if (!HasDisplay()) return;
  const std::vector<std::string> boxes[] = {{"zenity", "--error", "--no-markup", "--text=" + text},
                                            {"kdialog", "--error", text},
                                            {"xmessage", "-center", "-title", "Quorvane", BreakLines(text)}};
  for (const std::vector<std::string>& box : boxes) {
    // An installed program that fails to start is passed over for the next one.
    if (HasProgram(box[0]) && StartProcess(box) != 0) return;
  }
}

}  // namespace platform
