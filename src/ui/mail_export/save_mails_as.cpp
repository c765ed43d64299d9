/*
 * Asks where mails are to go and hands them to qx::MailExportManager, which writes them: several
 * into a folder, a single one to a named file. An empty answer from either dialog ends it without
 * an export.
 */
#include "ui/mail_export/save_mails_as.h"

#include "engine/care/export_mail_job.h"
#include "engine/care/mail_export_manager.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "ui/framework/global_resources.h"
#include "ui/utils/file_dialogs.h"

namespace ui {

void SaveMailsAs(const entity::MailMetas& mails, platform::WindowId owner) {
  if (mails.empty()) return;
  qx::MailExportManager* const manager = qx::MailExportManager::GetInstance();
  if (mails.size() > 1) {
    const std::string title = GetStringById("STRID_ATTACHMENT_CHOOSE_SAVE_PATH");
    const std::string folder = shared::win::BrowseForFolder(title, std::nullopt, owner);
    if (!folder.empty()) manager->ExportMails(folder, mails);
    return;
  }
  const std::string type = platform::GetTypeName(".eml");
  const shared::win::FileFilters filters = {{type.empty() ? "EML" : type, "*.eml"}, {"所有文件", "*.*"}};
  const auto ask = [&](const std::string& suggested) {
    return shared::win::ShowSaveFileDialog(owner, GetStringById("STRID_SAVE_AS"), filters, suggested);
  };
  std::string path = ask(qx::MakeMailFileName(mails[0]->Subject));
  // "a.txt" becomes "a.txt.eml". If that is free, the loop ends with it; if it exists, the dialog
  // asks again with it as the suggestion, and the new answer is checked in the same way.
  while (!path.empty() && platform::ExtensionOf(path) != ".eml") {
    path += ".eml";
    if (platform::PathExists(path)) path = ask(path);  // only the dialog may replace it
  }
  if (!path.empty()) manager->ExportMail(path, mails[0]);
}

}  // namespace ui
