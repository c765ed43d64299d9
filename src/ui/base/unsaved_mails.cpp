/*
 * Finds the open compose windows and has them save and close, with one answer for all of them.
 * SaveAllDrafts shares one Saving among the requests of the windows. A request lets go of it when
 * its window answers or drops the callback, and the last to let go runs `done` from the
 * destructor.
 */
#include "ui/base/unsaved_mails.h"

#include <memory>

#include "ui/base/windows_manager.h"

namespace ui {
namespace {

constexpr char kComposeWindow[] = "MailWriteWindow";

// Answers when its last holder lets go.
struct Saving {
  // If two of three windows have saved, `unsaved` is 1 and `done` hears false. With no window it
  // is still 0, and `done` hears true as SaveAllDrafts returns.
  ~Saving() { done(unsaved == 0); }
  std::function<void(bool)> done;
  int unsaved = 0;
};

}  // namespace

// Held by the callback of one window. It lets go with the answer, also when the window keeps the callback.
struct ComposeWindow::Request {
  void Answer(bool saved) {
    // The list is emptied first, so a request that has answered no longer counts as running, even
    // if its window keeps the callback. A true takes 1 off the count, a false nothing.
    for (const std::shared_ptr<Saving>& saving : std::exchange(waiting, {})) saving->unsaved -= saved;
  }
  std::vector<std::shared_ptr<Saving>> waiting;
};

std::vector<ComposeWindow*> GetComposeWindows() {
  std::vector<ComposeWindow*> found;
  for (WindowEx* window : WindowsManager::GetInstance()->GetWindowsByName(kComposeWindow)) {
    if (auto* compose = dynamic_cast<ComposeWindow*>(window)) found.push_back(compose);
  }
  return found;
}

std::vector<ComposeWindow*> GetUnsavedMails() {
  std::vector<ComposeWindow*> windows = GetComposeWindows();
  std::erase_if(windows, [](const ComposeWindow* window) { return !window->HasUnsavedChanges(); });
  return windows;
}

void SaveAllDrafts(std::function<void(bool all_saved)> done,
                   const std::shared_ptr<std::vector<entity::MailKey>>& closed) {
  const auto saving = std::make_shared<Saving>();
  saving->done = std::move(done);
  const std::vector<WindowEx*> open = WindowsManager::GetInstance()->GetWindowsByName(kComposeWindow);
  // Weak references, because a window may be destroyed while an earlier one saves; it then reads
  // as null and is skipped.
  for (const auto& window : std::vector<WeakReference<WindowEx>>(open.begin(), open.end())) {
    auto* const compose = dynamic_cast<ComposeWindow*>(window.get());
    if (!compose) continue;
    ++saving->unsaved;
    // This window is still saving for an earlier call. The new Saving waits for the same answer.
    if (const auto running = compose->request_.lock(); running && !running->waiting.empty()) {
      running->waiting.push_back(saving);
      continue;
    }
    const auto request = std::make_shared<ComposeWindow::Request>(std::vector{saving});
    // Set before the call, since the window may be gone after it.
    compose->request_ = request;
    compose->SaveDraftAndClose([=](bool saved) {
      const entity::MailKey draft = saved && window.get() ? compose->GetSavedDraft() : entity::MailKey();
      // Before Answer, which may run `done`: by then the list has to hold this draft.
      if (closed && draft.mail_id != 0) closed->push_back(draft);
      request->Answer(saved);
    });
  }
}

}  // namespace ui
