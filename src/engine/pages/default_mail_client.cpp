#include "engine/pages/default_mail_client.h"

#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"

namespace qx {
namespace {

constexpr const char* kTypes[] = {"x-scheme-handler/mailto", "message/rfc822"};
constexpr char kEntryName[] = "quorvane.desktop";

bool StartsThisProgram(const std::string& entry_file) {
  const auto entry = platform::ReadDesktopEntry(entry_file);
  return entry && !entry->command.empty() && platform::IsSameFile(entry->command.front(), platform::GetProgramFile());
}

}  // namespace

bool IsDefaultMailClient() {
  for (const char* type : kTypes) {
    const std::string entry = platform::GetDefaultApp(type);
    if (entry.empty() || !StartsThisProgram(entry)) return false;
  }
  return true;
}

bool MakeDefaultMailClient() {
  const std::string program = platform::GetProgramFile();
  if (program.empty()) return false;
  const std::string folder = platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kData), "applications");
  const std::string file = platform::JoinPath(folder, kEntryName);
  // An installed entry knows more than we do here: icon, name in the user's language.
  if (!StartsThisProgram(file)) {
    platform::CreateFolder(folder);
    platform::WriteDesktopEntry(
        file, {.name = "Quorvane", .command = {program, "%u"}, .mime_types = {std::begin(kTypes), std::end(kTypes)}});
  }
  for (const char* type : kTypes) platform::SetDefaultApp(type, kEntryName);
  return true;
}

}  // namespace qx
