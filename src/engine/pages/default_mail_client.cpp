#include "engine/pages/default_mail_client.h"

#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/mail_reader.h"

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

}  // namespace

bool OfferMailClient(const std::function<std::string()>& draw_icon) {
  const auto known = platform::ReadDesktopEntry(platform::FindDesktopEntry(kEntryName));
  if (known && !known->icon.empty() && !known->command.empty() &&
      platform::IsSameFile(known->command.front(), platform::GetProgramFile())) {
    return true;
  }
  const std::string program = platform::GetProgramFile(), file = GetDataPath("applications/" + std::string(kEntryName));
  if (program.empty()) return false;
  const std::string icon = GetDataPath("icons/hicolor/128x128/apps/quorvane.png");
  const std::string picture = platform::PathExists(icon) ? "" : draw_icon();
  const bool has_icon = picture.empty()
                            ? platform::PathExists(icon)
                            : platform::CreateFolder(platform::FolderOf(icon)) && platform::WriteFile(icon, picture);
  return platform::CreateFolder(platform::FolderOf(file)) &&
         platform::WriteDesktopEntry(file, {.name = "Quorvane",
                                            .icon = has_icon ? icon : "",
                                            .command = {program, "%u"},
                                            .mime_types = {std::begin(kTypes), std::end(kTypes)}});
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
  if (!StartsThisProgram(platform::FindDesktopEntry(kEntryName))) OfferMailClient([] { return std::string(); });
  for (const char* type : kTypes) platform::SetDefaultApp(type, kEntryName);
  if (const auto entry = platform::ReadDesktopEntry(platform::FindDesktopEntry(kEntryName))) {
    platform::SetMailReader(kName, *entry);
  }
  return true;
}

}  // namespace qx
