#include "engine/pages/default_mail_client.h"

#include <map>

#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/mail_reader.h"
#include "platform/system/process.h"

namespace qx {
namespace {

constexpr const char* kTypes[] = {"x-scheme-handler/mailto", "message/rfc822"};
constexpr char kEntryName[] = "quorvane.desktop", kName[] = "quorvane";

bool StartsThisProgram(const std::string& entry_file) {
  const auto entry = platform::ReadDesktopEntry(entry_file);
  return entry && !entry->command.empty() && platform::IsSameFile(entry->command.front(), platform::GetProgramFile());
}

std::string GetDataPath(const std::string& relative) {
  return platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kData), relative);
}

std::string GetIconFile() {
  return GetDataPath("icons/hicolor/128x128/apps/quorvane.png");
}

bool WriteEntry() {
  const std::string program = platform::GetProgramFile(), folder = GetDataPath("applications");
  const bool written = !program.empty() && platform::CreateFolder(folder) &&
                       platform::WriteDesktopEntry(platform::JoinPath(folder, kEntryName),
                                                   {.name = "Quorvane",
                                                    .icon = platform::PathExists(GetIconFile()) ? GetIconFile() : "",
                                                    .command = {program, "%u"},
                                                    .mime_types = {std::begin(kTypes), std::end(kTypes)}});
  // Some desktops offer a program for a type only when it stands in the list that this makes.
  constexpr char kLister[] = "update-desktop-database";
  if (written && platform::HasProgram(kLister)) platform::StartProcess({kLister, folder});
  return written;
}

}  // namespace

void OfferMailClient(const std::function<std::string()>& draw_icon) {
  const auto known = platform::ReadDesktopEntry(platform::FindDesktopEntry(kEntryName));
  const bool works = known && !known->command.empty() && platform::HasProgram(known->command.front());
  const bool ours = works && platform::IsSameFile(known->command.front(), platform::GetProgramFile());
  if (works && (!ours || !known->icon.empty())) return;
  const std::string file = GetIconFile(), picture = platform::PathExists(file) ? "" : draw_icon();
  if (!picture.empty() && platform::CreateFolder(platform::FolderOf(file))) platform::WriteFile(file, picture);
  // Where nobody has chosen, the programs of the user come before those of the computer.
  std::map<std::string, std::string> defaults;
  for (const char* type : kTypes) defaults[type] = platform::NameOf(platform::GetDefaultApp(type));
  if (!WriteEntry()) return;
  for (const auto& [type, entry] : defaults) {
    if (!entry.empty() && entry != kEntryName) platform::SetDefaultApp(type, entry);
  }
}

bool IsDefaultMailClient() {
  for (const char* type : kTypes) {
    const std::string entry = platform::GetDefaultApp(type);
    if (entry.empty() || !StartsThisProgram(entry)) return false;
  }
  return platform::IsMailReader(kName);
}

bool MakeDefaultMailClient() {
  if (platform::GetProgramFile().empty()) return false;
  if (!StartsThisProgram(platform::FindDesktopEntry(kEntryName))) WriteEntry();
  for (const char* type : kTypes) platform::SetDefaultApp(type, kEntryName);
  if (const auto entry = platform::ReadDesktopEntry(platform::FindDesktopEntry(kEntryName))) {
    platform::SetMailReader(kName, *entry);
  }
  return true;
}

}  // namespace qx
