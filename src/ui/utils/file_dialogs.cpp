/*
 * Shows file dialogs and waits for the answer in a nested loop, which Ask runs for all of them.
 * The dialogs share one remembered folder in the app's settings: the open dialog only starts
 * there, while the save and folder dialogs also store the new choice if the caller named no place
 * to begin. While the app is locked no dialog appears, and callers get the same empty answer as
 * after a cancel.
 */
#include "ui/utils/file_dialogs.h"

#include "engine/lock/app_locker.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/weak.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/window/dialogs.h"

namespace shared::win {
namespace {

using Options = platform::FileDialogOptions;

constexpr char kRecentFolder[] = "RecentBrowseFolder";

std::vector<std::string> Ask(platform::WindowId owner, const Options& options) {
  if (qx::AppLocker::GetInstance()->IsLocked()) return {};  // it would list the user's files
  std::vector<std::string> chosen;
  // Tells a cancelled dialog, which answers with no paths, from a loop that ended without an
  // answer.
  bool answered = false;
  platform::RunLoop loop;
  platform::WeakBinder waiting;  // when the client ends, the loop returns before the answer
  // The callback refers to the locals above, so it must not run once this function has returned;
  // for that it is bound through waiting.
  const platform::DialogId dialog =
      platform::ShowFileDialog(owner, options, waiting.Bind([&](std::vector<std::string> paths) {
        chosen = std::move(paths);
        answered = true;
        loop.Quit();
      }));
  loop.Run();
  // The loop was ended from elsewhere and the dialog may still be open, with nobody left to take
  // its answer.
  if (!answered) platform::CloseDialog(dialog);
  return chosen;
}

std::string AskForOne(platform::WindowId owner, const Options& options) {
  const std::vector<std::string> chosen = Ask(owner, options);
  return chosen.empty() ? "" : chosen.front();
}

std::string GetRecentFolder() {
  const std::string folder = config::GetAppString(kRecentFolder);
  // The folder may have been deleted or unmounted since it was stored; "" lets the callers choose
  // another.
  return platform::IsFolder(folder) ? folder : "";
}

}  // namespace

std::string GetSaveFolder() {
  if (const std::string last = GetRecentFolder(); !last.empty()) return last;
  const std::string downloads = platform::GetKnownFolder(platform::KnownFolder::kDownloads);
  // The home folder is the last resort and is not checked.
  return platform::IsFolder(downloads) ? downloads : platform::GetKnownFolder(platform::KnownFolder::kHome);
}

void RememberSaveFolder(const std::string& folder) {
  // After a cancel there is no folder, and the remembered one must be kept.
  if (!folder.empty()) config::StoreAppText(kRecentFolder, folder);
}

std::vector<std::string> ShowOpenFileDialog(platform::WindowId owner, const std::string& title,
                                            const FileFilters& filters, bool several) {
  return Ask(owner, {.kind = several ? Options::kOpenSeveral : Options::kOpen,
                     .title = title,
                     .folder = GetSaveFolder(),
                     .filters = filters});
}

std::string ShowSaveFileDialog(platform::WindowId owner, const std::string& title, const FileFilters& filters,
                               const std::string& suggested) {
  // "/a/b.png" opens in "/a" and leaves the remembered folder alone; "b.png" has no folder, so the
  // dialog opens in the one from GetSaveFolder and the choice is stored.
  const std::string folder = platform::FolderOf(suggested);
  const std::string chosen = AskForOne(owner, {.kind = Options::kSave,
                                               .title = title,
                                               .folder = folder.empty() ? GetSaveFolder() : folder,
                                               .name = platform::NameOf(suggested),
                                               .filters = filters});
  if (folder.empty()) RememberSaveFolder(platform::FolderOf(chosen));
  return chosen;
}

std::string BrowseForFolder(const std::string& title, const std::optional<std::string>& initial,
                            platform::WindowId owner) {
  const bool remember = !initial;
  // If nothing usable is remembered this is "" as well, so that case begins on the desktop like an
  // `initial` of "".
  std::string folder = remember ? GetRecentFolder() : *initial;
  if (folder.empty()) folder = platform::GetKnownFolder(platform::KnownFolder::kDesktop);
  if (!platform::IsFolder(folder)) folder = GetSaveFolder();  // not every computer has a desktop
  const std::string chosen = AskForOne(owner, {.kind = Options::kFolder, .title = title, .folder = folder});
  if (remember) RememberSaveFolder(chosen);
  return chosen;
}

}  // namespace shared::win
