#include <cstdlib>
#include <filesystem>

#include "library/entry.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/instance_channel.h"
#include "platform/system/library.h"
#include "platform/system/plain_box.h"
#include "platform/system/process.h"
#include "shared/channel_name.h"

// A second start only hands its command line to the running client. So that this is quick, the client itself is a
// library that is loaded when it is needed.
namespace {

using platform::CommandLine;

__attribute__((section(".qxversion"), used, retain)) const char kVersion[] = QUORVANE_VERSION;

bool IsAnySet(std::initializer_list<const char*> variables) {
  return std::any_of(variables.begin(), variables.end(), [](const char* name) {
    const char* value = getenv(name);
    return value && *value;
  });
}

[[noreturn]] void Fail(const std::string& text) {
  platform::ShowPlainBox(text);
  platform::EndProcess(1);
}

// A client that starts itself anew names its process, which still has to end.
void WaitForEndingClient(const CommandLine& line) {
  constexpr int64_t kPatienceMs = 30000;
  const std::string process = line.Value("wait-for-relaunch");
  if (!process.empty() && !platform::WaitForProcess(atoi(process.c_str()), kPatienceMs)) {
    LOG(WARNING) << "Process " << process << " has not ended. Starting all the same.";
  }
}

// The running client has another working folder.
std::string MakeAbsolute(const std::string& argument) {
  if (argument.starts_with("mailto:") || !platform::PathExists(argument)) return argument;
  std::error_code error;
  const std::string path = std::filesystem::absolute(argument, error).string();
  return error ? argument : path;
}

CommandLine MakeLineForRunningClient(const CommandLine& line) {
  CommandLine result(line.program());
  for (const std::string& word : line.words()) {
    if (word == "--") break;
    if (!word.starts_with("--")) continue;
    const size_t equals = std::min(word.find('='), word.size());
    result.Append(word.substr(2, equals - 2), equals < word.size() ? word.substr(equals + 1) : "");
  }
  for (const std::string& argument : line.arguments()) result.AppendArgument(MakeAbsolute(argument));
  return result;
}

// In an installation each version has a folder of its own, so an old launcher starts the old one. In a build all lies
// together.
std::string GetLibraryFile() {
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kProgram);
  const std::string installed = platform::JoinPath(platform::JoinPath(folder, kVersion), "libquorvane.so");
  return platform::PathExists(installed) ? installed : platform::JoinPath(folder, "libquorvane.so");
}

}  // namespace

int main(int argc, char** argv) {
  CommandLine::Start(argc, argv);
  const CommandLine& line = CommandLine::ForProcess();
  WaitForEndingClient(line);
  const std::optional<bool> taken =
      platform::InstanceChannel::Send(shared::kInstanceChannelName, MakeLineForRunningClient(line).ToString());
  if (taken == true) platform::EndProcess(0);
  if (taken == false) Fail("Quorvane is running, but it does not answer.");

  if (!IsAnySet({"WAYLAND_DISPLAY", "DISPLAY", "QT_QPA_PLATFORM"})) {
    Fail(
        "Quorvane needs a display, and there is none here. Start it in a desktop session, over \"ssh -X\", or with "
        "\"xvfb-run\".");
  }
  const std::string library = GetLibraryFile();
  if (!platform::PathExists(library))
    Fail("Quorvane cannot start: " + library + " is missing. Please install it again.");
  std::string reason;
  const auto entry = reinterpret_cast<decltype(&QXEntry)>(platform::LoadFunction(library, "QXEntry", &reason));
  if (!entry) {
    Fail("Quorvane cannot start: " + reason + ". Please install Quorvane again: setup says what this computer lacks.");
  }
  const QXEntryParams params = {.log_flag_a = 1, .log_flag_b = 1, .reserved = {}, .sandbox_info = nullptr};
  platform::EndProcess(entry(0, &params));
}
