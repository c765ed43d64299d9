#include "install/desktop_files.h"

#include <map>

#include "install/app_distribution.h"
#include "install/install_util.h"
#include "install/shell_util.h"
#include "install/shortcuts.h"
#include "platform/base/command_line.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/mail_reader.h"
#include "platform/system/process.h"

namespace installer {
namespace {

using platform::RegistryRoot;
using ShellUtil::kDesktopEntryName;

constexpr const char* kTypes[] = {"x-scheme-handler/mailto", "message/rfc822"};
constexpr char kReaderName[] = "quorvane";

std::string GetDataPath(const std::string& relative) {
  return platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kData), relative);
}

bool Starts(const std::string& entry_file, const std::string& program) {
  const auto entry = platform::ReadDesktopEntry(entry_file);
  return entry && !entry->command.empty() && platform::IsSameFile(entry->command.front(), program);
}

// Several copies may be registered: the default one, else the installed one, else any. "" when none of them is there.
std::string FindRegisteredProgram() {
  const std::string clients = "Software\\Clients\\Mail";
  std::vector<std::string> names = {InstallUtil::ReadText(RegistryRoot::kCurrentUser, clients, ""),
                                    InstallUtil::ReadText(RegistryRoot::kLocalMachine, clients, ""),
                                    AppDistribution::GetProductName()};
  for (std::string& name : platform::Registry::GetInstance()->GetSubkeys(RegistryRoot::kLocalMachine, clients)) {
    names.push_back(std::move(name));
  }
  for (const std::string& name : names) {
    if (name.empty()) continue;
    const std::string command =
        InstallUtil::ReadText(RegistryRoot::kLocalMachine, clients + "\\" + name + "\\shell\\open\\command", "");
    const std::string program = platform::CommandLine::Parse(command).program();
    if (!program.empty() && platform::HasProgram(program)) return program;
  }
  return {};
}

// Some desktops offer a program for a type only when it stands in the list that this makes. False: nothing makes it.
bool UpdateListOfTypes() {
  constexpr char kLister[] = "update-desktop-database";
  return platform::HasProgram(kLister) && platform::StartProcess({kLister, GetDataPath("applications")}) != 0;
}

}  // namespace

std::string ShellUtil::GetIconFile() {
  return GetDataPath("icons/hicolor/128x128/apps/quorvane.png");
}

bool IsDesktopEntryWritten() {
  const auto entry = platform::ReadDesktopEntry(platform::FindDesktopEntry(kDesktopEntryName));
  return entry && !entry->command.empty() && platform::HasProgram(entry->command.front());
}

void ShellUtil::NotifyAssociationsChanged() {
  const std::string program = FindRegisteredProgram(), folder = GetDataPath("applications");
  const std::string file = platform::JoinPath(folder, kDesktopEntryName);
  if (program.empty()) {
    if (platform::PathExists(file)) platform::DeletePath(file, false);
    platform::ForgetApp(kDesktopEntryName);
    platform::ForgetMailReader(kReaderName);
    if (platform::PathExists(GetIconFile()) && platform::DeletePath(GetIconFile(), false)) {
      platform::DeleteEmptyFolders(platform::FolderOf(GetIconFile()), GetDataPath("icons"));
    }
    UpdateListOfTypes();
    return;
  }
  // Where nobody has chosen, the programs of the user come before those of the computer.
  std::map<std::string, std::string> defaults;
  if (!platform::PathExists(file)) {
    for (const char* type : kTypes) defaults[type] = platform::NameOf(platform::GetDefaultApp(type));
  }
  const bool written = platform::CreateFolder(folder) &&
                       platform::WriteDesktopEntry(file, {.name = AppDistribution::GetVisibleName(),
                                                          .comment = AppDistribution::GetShortDescription(),
                                                          .icon = GetIconFile(),
                                                          .command = {program, "--", "%u"},
                                                          .mime_types = {std::begin(kTypes), std::end(kTypes)},
                                                          .no_display = HasMenuShortcut(program)});
  if (!written) return;
  const bool listed = UpdateListOfTypes();
  for (const auto& [type, entry] : defaults) {
    if (!entry.empty()) {
      platform::SetDefaultApp(type, entry);
    } else if (!listed) {
      platform::SetDefaultApp(type, kDesktopEntryName);  // or nothing would open it
    }
  }
}

bool IsDesktopDefault(const std::string& program) {
  for (const char* type : kTypes) {
    const std::string entry = platform::GetDefaultApp(type);
    if (entry.empty() || !Starts(entry, program)) return false;
  }
  return platform::IsMailReader(kReaderName);
}

bool MakeDesktopDefault() {
  bool done = true;
  for (const char* type : kTypes) done &= platform::SetDefaultApp(type, kDesktopEntryName);
  const auto entry = platform::ReadDesktopEntry(platform::FindDesktopEntry(kDesktopEntryName));
  return done && entry && platform::SetMailReader(kReaderName, *entry);
}

}  // namespace installer
