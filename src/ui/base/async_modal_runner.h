#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/window/dialogs.h"

// File dialogs during which the client goes on. They need no thread: the desktop's dialogs do not block.
namespace ui {

using ModalRunner = platform::DialogId;  // 0: none

// `done` comes once, later. No paths: cancelled, ended from here, or the client is or gets locked.
ModalRunner RunModalAsync(platform::WindowId owner, const platform::FileDialogOptions& options,
                          std::function<void(std::vector<std::string> paths)> done);
void QuitModalRunner(ModalRunner runner);  // nothing when it has ended
void QuitAllModalRunners();

}  // namespace ui
