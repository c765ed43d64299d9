#include "ui/base/async_modal_runner.h"

#include "platform/base/task_runner.h"
#include "ui/base/windows_manager.h"

namespace ui {

ModalRunner RunModalAsync(platform::WindowId owner, const platform::FileDialogOptions& options,
                          std::function<void(std::vector<std::string>)> done) {
  if (!done) return 0;
  if (!WindowsManager::GetInstance()->IsLocked()) return platform::ShowFileDialog(owner, options, std::move(done));
  platform::TaskRunner::Current()->Post([done = std::move(done)] { done({}); });
  return 0;
}

void QuitModalRunner(ModalRunner runner) {
  platform::CloseDialog(runner);
}

void QuitAllModalRunners() {
  platform::CloseDialogs(0);
}

}  // namespace ui
