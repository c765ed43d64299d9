/*
 * Enters the program among the desktop's mail clients, and asks for or sets the default one. The
 * installer's shell functions do the registering; the code here decides whether it is needed.
 */
#include "engine/pages/default_mail_client.h"

#include "install/shell_util.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/process.h"

namespace qx {

namespace ShellUtil = installer::ShellUtil;

void OfferMailClient(const std::function<std::string()>& draw_icon) {
  const std::string program = platform::GetProgramFile(), icon = ShellUtil::GetIconFile();
  const auto known = platform::ReadDesktopEntry(platform::FindDesktopEntry(ShellUtil::kDesktopEntryName));
  const bool works = known && !known->command.empty() && platform::HasProgram(known->command.front());
  const bool ours = works && platform::IsSameFile(known->command.front(), program);
  // Goes on only if no entry starts an existing program, or if the entry is ours and its icon is
  // missing.
  if (program.empty() || (works && (!ours || platform::PathExists(known->icon)))) return;
  // The icon is drawn only when its file is missing; failing to write it does not stop the
  // registration.
  const std::string picture = platform::PathExists(icon) ? "" : draw_icon();
  if (!picture.empty() && platform::CreateFolder(platform::FolderOf(icon))) platform::WriteFile(icon, picture);
  ShellUtil::RegisterMailClient(program);
}

bool IsDefaultMailClient() {
  return ShellUtil::GetMailClientDefaultState(platform::GetProgramFile()) == ShellUtil::kDefault;
}

bool MakeDefaultMailClient() {
  const std::string program = platform::GetProgramFile();
  return !program.empty() && ShellUtil::SetAsDefaultMailClient(ShellUtil::kCurrentUser, program);
}

}  // namespace qx
