#include <cstdio>
#include <cstdlib>

#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/system/registry.h"

// Stands in for the package that a client downloads and runs: it bears a version, registers what it is told to, and
// ends as it is told to.
//   stand_in_installer [--register=VERSION] [--exit=CODE]
namespace {

__attribute__((section(".qxversion"), used)) const char kVersion[] = "9.0.0.1";
constexpr char kClientsKey[] = "Software\\Brellin\\Quorvane\\Update\\Clients\\{3D7A21C8-6E04-4B5F-A912-7C0E4B9D2F61}";

}  // namespace

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  platform::ExitManager exit_manager;
  const platform::CommandLine& line = platform::CommandLine::ForProcess();
  if (line.Has("register")) {
    platform::Registry* const registry = platform::Registry::GetInstance();
    registry->CreateKey(platform::RegistryRoot::kLocalMachine, kClientsKey);
    registry->SetValue(platform::RegistryRoot::kLocalMachine, kClientsKey, {"version", 1, line.Value("register")});
  }
  return atoi(line.Value("exit").c_str());
}
