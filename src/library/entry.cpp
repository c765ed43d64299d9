#include "library/entry.h"

#include "engine/application/application.h"
#include "engine/application/startup_state.h"
#include "install/setup_util.h"
#include "library/frontend.h"
#include "library/services.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/profile.h"
#include "shared/win.h"

namespace qx {
namespace {

using shared::paths;

// What the browser engine kept does not outlive a change of the system under it.
void ResetWebFolderOnVersionChange() {
  const std::string stamp = shared::win::GetOSVersionString();
  const std::string web = shared::GetPath(paths::DIR_WEB), stamp_file = shared::GetPath(paths::FILE_STARTUP);
  if (platform::ReadFile(stamp_file, 65536) == stamp) return;
  if (platform::IsFolder(web)) {
    if (platform::DeletePath(web, true)) {
      LOG(INFO) << "Delete web dir success!";
    } else {
      PLOG(ERROR) << "Delete web dir failed: " << web;
    }
  }
  platform::CreateFolder(platform::FolderOf(stamp_file));
  platform::WriteFile(stamp_file, stamp);
}

int RunEntry() {
  int exit_code = 0;
  {
    Application application(library::MakeFrontend(), library::MakeServices());
    exit_code = application.Run();
  }
  // Who still works there uses what the exit manager is about to delete. A name server that is silent is not waited
  // for.
  constexpr int64_t kPatienceMs = 2000;
  if (!platform::WorkerPool::Stop(kPatienceMs)) LOG(WARNING) << "Something still waits in the worker pool";
  // A client that is being started again has done this before: its successor runs already.
  if (shared::win::TryCreateRelaunchMutex()) {
    installer::SwapLauncherExecutable(platform::GetKnownFolder(platform::KnownFolder::kProgram));
  }
  return exit_code;
}

}  // namespace
}  // namespace qx

int QXEntry(int, const QXEntryParams* params) {
  platform::CommandLine::StartFromSystem();
  const platform::ExitManager exit_manager;
  const std::string data_folder = shared::ReadDataPathFromProfile();
  shared::RegisterPathProvider(data_folder);
  if (params && (params->log_flag_a || params->log_flag_b)) shared::InitLogging(platform::CommandLine::ForProcess());
  LOG(INFO) << "App.db path: " << data_folder;
  qx::StartupState::GetInstance()->first_run = !platform::PathExists(shared::GetPath(shared::paths::FILE_APP_DB));
  qx::ResetWebFolderOnVersionChange();
  return qx::RunEntry();
}
