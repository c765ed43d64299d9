/*
 * Brings the client up and takes it down around one Application::Run. QXEntry lays the ground
 * first: the command line, the exit manager and the data folder, from which the path of App.db
 * follows. RunEntry then builds the application from the frontend and the services, runs it, and
 * stops the worker pool before the process may end in the normal way.
 */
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
#include "platform/window/desktop_loop.h"
#include "shared/paths.h"
#include "shared/profile.h"
#include "shared/win.h"

namespace qx {
namespace {

int RunEntry() {
  int exit_code = 0;
  {
    // The inner block destroys the application while the worker pool still runs.
    Application application(library::MakeFrontend(), library::MakeServices());
    exit_code = application.Run();
  }
  // A name server that is silent is not waited for.
  constexpr int64_t kPatienceMs = 2000;
  const bool at_rest = platform::WorkerPool::Stop(kPatienceMs);
  // A client that is being started again has done this before: its successor runs already.
  if (shared::win::TryCreateRelaunchMutex()) {
    installer::SwapLauncherExecutable(platform::GetKnownFolder(platform::KnownFolder::kProgram));
  }
  // Returning would run the exit manager's destructor in QXEntry under a task that is still busy,
  // so the process ends here with the same exit code.
  if (!at_rest) {
    LOG(WARNING) << "Something still works in the worker pool, and may use what the exit manager would delete";
    platform::LeaveDesktop();
    platform::EndProcess(exit_code);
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
  // A missing App.db marks a first run. This is asked before RunEntry, as the application may
  // create the file.
  qx::StartupState::GetInstance()->first_run = !platform::PathExists(shared::GetPath(shared::paths::FILE_APP_DB));
  return qx::RunEntry();
}
