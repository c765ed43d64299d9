/*
 * Brings the user's desktop into line with the mail programs in the registry: the desktop entry,
 * the defaults by type, the mail reader and the icon. NotifyAssociationsChanged looks for a
 * registered program that exists; without one it takes back what was set up, else it writes the
 * entry. Defaults written down for other programs are recorded under KeptDefaults, so that the
 * removal can forget them too. MakeDesktopDefault reads the entry, which therefore has to be
 * written before.
 */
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

constexpr const char* kMailTypes[] = {"x-scheme-handler/mailto", "message/rfc822"};  // of the default mail program
constexpr const char* kTypes[] = {"x-scheme-handler/mailto", "message/rfc822", "text/calendar", "text/vcard"};
constexpr char kReaderName[] = "quorvane";
constexpr RegistryRoot kRoot = RegistryRoot::kLocalMachine;

std::string GetDataPath(const std::string& relative) {
  return platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kData), relative);
}

bool Starts(const std::string& entry_file, const std::string& program) {
  const auto entry = platform::ReadDesktopEntry(entry_file);
  // Files are compared, not names, so an entry called something else counts as well when it starts
  // this program.
  return entry && !entry->command.empty() && platform::IsSameFile(entry->command.front(), program);
}

// Several copies may be registered: the default one, else the installed one, else any. "" when none of them is there.
std::string FindRegisteredProgram() {
  const std::string clients = "Software\\Clients\\Mail";
  // The order is the preference: the user's default, the computer's, the installed copy, then
  // every registered one. A name may occur twice, which costs only a second look.
  std::vector<std::string> names = {InstallUtil::ReadText(RegistryRoot::kCurrentUser, clients, ""),
                                    InstallUtil::ReadText(RegistryRoot::kLocalMachine, clients, ""),
                                    AppDistribution::GetProductName()};
  if (const auto others = platform::Registry::GetInstance()->GetSubkeys(kRoot, clients)) {
    names.insert(names.end(), others->begin(), others->end());
  }
  for (const std::string& name : names) {
    if (name.empty()) continue;
    const std::string command = InstallUtil::ReadText(kRoot, clients + "\\" + name + "\\shell\\open\\command", "");
    // The command holds arguments too, so the program is parsed out of it. A registration whose
    // program is gone is passed over, and the next name gets its turn.
    const std::string program = platform::CommandLine::Parse(command).program();
    if (!program.empty() && platform::HasProgram(program)) return program;
  }
  return {};
}

// Some desktops offer a program for a type only when it stands in the list that this makes. False: nothing makes it.
bool UpdateListOfTypes() {
  constexpr char kLister[] = "update-desktop-database";
  // True says that the lister was started, not that the list is finished.
  return platform::HasProgram(kLister) && platform::StartProcess({kLister, GetDataPath("applications")}) != 0;
}

// Of programs that stay the default only because we wrote it down.
std::string GetKeptKey() {
  return AppDistribution::GetProductKey() + "\\KeptDefaults";
}

void KeepDefault(const std::string& type, const std::string& entry) {
  // A default that was chosen already needs no help and is not recorded, or the removal would
  // later forget a choice that was not ours. One that could not be set is not recorded either.
  if (platform::IsChosenApp(type, entry) || !platform::SetDefaultApp(type, entry)) return;
  platform::Registry::GetInstance()->CreateKey(kRoot, GetKeptKey());
  // The type is the name of the value and the entry its data; NotifyAssociationsChanged reads them
  // back that way.
  platform::Registry::GetInstance()->SetValue(kRoot, GetKeptKey(), {.name = type, .data = entry});
}

// Brings the list of types up to date, or removes it when it is all that is left there.
void TidyApplications(const std::string& folder) {
  constexpr char kCache[] = "mimeinfo.cache";
  const std::vector<platform::FileInfo> left = platform::ListFolder(folder);
  if (left.size() == 1 && left[0].name == kCache) {
    platform::DeletePath(platform::JoinPath(folder, kCache), false);
  } else if (!left.empty()) {
    UpdateListOfTypes();
  }
}

}  // namespace

std::string ShellUtil::GetIconFile() {
  return GetDataPath("icons/hicolor/128x128/apps/quorvane.png");
}

bool IsDesktopEntryWritten() {
  const auto entry = platform::ReadDesktopEntry(platform::FindDesktopEntry(kDesktopEntryName));
  // An entry alone is not enough: the program that it starts must still exist.
  return entry && !entry->command.empty() && platform::HasProgram(entry->command.front());
}

void ShellUtil::NotifyAssociationsChanged() {
  const std::string program = FindRegisteredProgram(), folder = GetDataPath("applications");
  const std::string file = platform::JoinPath(folder, kDesktopEntryName);
  if (program.empty()) {
    if (platform::PathExists(file)) platform::DeletePath(file, false);
    platform::ForgetApp(kDesktopEntryName);
    // Read before the key is deleted below, as this is the only record of which defaults were
    // written for other programs.
    const auto all_kept = platform::Registry::GetInstance()->GetValues(kRoot, GetKeptKey());
    for (const auto& kept : all_kept.value_or(std::vector<platform::RegistryValue>())) {
      platform::ForgetApp(kept.data, kept.name);
    }
    InstallUtil::DeleteKeyTree(kRoot, GetKeptKey());
    platform::ForgetMailReader(kReaderName);
    if (platform::PathExists(GetIconFile()) && platform::DeletePath(GetIconFile(), false)) {
      platform::DeleteEmptyFolders(platform::FolderOf(GetIconFile()), GetDataPath("icons"));
    }
    // Comes after our entry has been deleted, so that a list of types left alone in the folder is
    // recognized as such.
    if (platform::IsFolder(folder)) TidyApplications(folder);
    return;
  }
  // Where nobody has chosen, the programs of the user come before those of the computer.
  std::map<std::string, std::string> defaults;
  // Asked before our entry exists, since its arrival can change the answer. When the file is there
  // already the map stays empty, and a mere refresh alters no defaults.
  if (!platform::PathExists(file)) {
    for (const char* type : kTypes) defaults[type] = platform::NameOf(platform::GetDefaultApp(type));
  }
  // By convention "--" ends the switches, so an address that begins with a dash is not read as
  // one; the desktop puts the address in place of %u. The entry is kept out of the menus when
  // HasMenuShortcut finds a shortcut for the program.
  const bool written = platform::CreateFolder(folder) &&
                       platform::WriteDesktopEntry(file, {.name = AppDistribution::GetDesktopName(),
                                                          .comment = AppDistribution::GetShortDescription(),
                                                          .icon = GetIconFile(),
                                                          .command = {program, "--", "%u"},
                                                          .mime_types = {std::begin(kTypes), std::end(kTypes)},
                                                          .categories = {"Network", "Email"},
                                                          .no_display = HasMenuShortcut(program)});
  if (!written) return;
  const bool listed = UpdateListOfTypes();
  // If other.desktop opened mailto before, it is written down as the default and stays so. A type
  // that nothing opened is left to the list, and becomes ours outright only when no list could be
  // made.
  for (const auto& [type, entry] : defaults) {
    if (!entry.empty()) {
      KeepDefault(type, entry);
    } else if (!listed) {
      platform::SetDefaultApp(type, kDesktopEntryName);  // or nothing would open it
    }
  }
}

bool IsDesktopDefault(const std::string& program) {
  for (const char* type : kMailTypes) {
    const std::string entry = platform::GetDefaultApp(type);
    // Both mail types must lead to the program; calendars and contacts, which the entry offers as
    // well, do not count here.
    if (entry.empty() || !Starts(entry, program)) return false;
  }
  return platform::IsMailReader(kReaderName);
}

bool MakeDesktopDefault() {
  bool done = true;
  // With &= the second type is still tried when the first one fails.
  for (const char* type : kMailTypes) done &= platform::SetDefaultApp(type, kDesktopEntryName);
  const auto entry = platform::ReadDesktopEntry(platform::FindDesktopEntry(kDesktopEntryName));
  // The mail reader is set only after both types succeeded and the entry could be read, so a
  // failure before leaves it as it was.
  return done && entry && platform::SetMailReader(kReaderName, *entry);
}

}  // namespace installer
