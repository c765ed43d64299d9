/*
 * Hands file dialogs to the platform, whose dialog id serves as the runner, so no state is kept
 * here.
 */
#include "ui/base/async_modal_runner.h"

namespace ui {

ModalRunner RunModalAsync(platform::WindowId owner, const platform::FileDialogOptions& options,
                          std::function<void(std::vector<std::string>)> done) {
  // Without `done` no dialog opens.
  return done ? platform::ShowFileDialog(owner, options, std::move(done)) : 0;
}

void QuitModalRunner(ModalRunner runner) {
  platform::CloseDialog(runner);
}

void QuitAllModalRunners() {
  platform::CloseDialogs(0);
}

}  // namespace ui
