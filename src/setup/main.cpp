#include "install/setup_entry.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/system/process.h"
#include "setup/setup_ui.h"

namespace {

__attribute__((section(".qxversion"), used, retain)) const char kVersion[] = QUORVANE_VERSION;

int Run() {
  const platform::ExitManager exit_manager;
  return installer::RunSetupEntry(installer::ShowSetupUI);
}

}  // namespace

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  return Run();
}
