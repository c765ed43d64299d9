#include "ui/main_window/unsaved_mails.h"

#include <memory>

#include "ui/base/windows_manager.h"

namespace ui {
namespace {

constexpr char kComposeWindow[] = "MailWriteWindow";

// Answers when its last holder lets go.
struct Saving {
  ~Saving() { done(unsaved == 0); }
  std::function<void(bool)> done;
  int unsaved = 0;
};

// Held by the callback of one window. It lets go with the answer, also when the window keeps the callback.
struct Waiting {
  std::shared_ptr<Saving> saving;
};

}  // namespace

std::vector<ComposeWindow*> GetComposeWindows() {
  std::vector<ComposeWindow*> found;
  for (WindowEx* window : WindowsManager::GetInstance()->GetWindowsByName(kComposeWindow)) {
    if (auto* compose = dynamic_cast<ComposeWindow*>(window)) found.push_back(compose);
  }
  return found;
}

void SaveAllDrafts(std::function<void(bool all_saved)> done) {
  const auto saving = std::make_shared<Saving>();
  saving->done = std::move(done);
  const std::vector<WindowEx*> open = WindowsManager::GetInstance()->GetWindowsByName(kComposeWindow);
  for (const auto& window : std::vector<WeakReference<WindowEx>>(open.begin(), open.end())) {
    auto* const compose = dynamic_cast<ComposeWindow*>(window.get());
    if (!compose) continue;
    ++saving->unsaved;
    compose->SaveDraftAndClose([waiting = std::make_shared<Waiting>(saving)](bool saved) {
      if (const auto answered = std::exchange(waiting->saving, nullptr); answered && saved) --answered->unsaved;
    });
  }
}

}  // namespace ui
