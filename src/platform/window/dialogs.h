#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "platform/window/events.h"

namespace platform {

using DialogId = uint32_t;

struct FileDialogOptions {
  enum Kind { kOpen, kOpenSeveral, kSave, kFolder } kind = kOpen;
  std::string title, folder, name;
  std::vector<std::pair<std::string, std::string>> filters;  // description, "*.png;*.jpg"
};
// `done` comes once; no paths: cancelled, closed, refused by the ShowGate, or the owner has gone. kSave asks before it
// replaces a file; where the extension is missing it adds that of the filter that the user chose, or else of `name`.
// The owner takes no input meanwhile.
DialogId ShowFileDialog(WindowId owner, const FileDialogOptions& options,
                        std::function<void(std::vector<std::string> paths)> done);
void CloseDialog(DialogId id);
void CloseDialogs(WindowId owner);  // 0: all, also those of the browser engine

// Both wait; for when no window of ours can open. False: the user chose `no`, or closed it.
void ShowErrorBox(const std::string& title, const std::string& text);
bool AskInBox(const std::string& title, const std::string& text, const std::string& yes, const std::string& no);

}  // namespace platform
