#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/application/startup_command.h"
#include "entity/mailbox.h"
#include "platform/window/events.h"

// Which window the user sees first, and what a further start finds. UI thread.
namespace ui {

// What the import of the earlier product's data is started with.
struct MigrationRequest {
  std::string path;            // "": it goes on with the one that was interrupted
  std::function<void()> done;  // the accounts are there
  std::function<void(int64_t account, const entity::Mailboxes& mailboxes)> mailboxes_imported;
  std::function<void(int64_t account, const std::string& mailbox, const std::vector<int64_t>& mails)> mails_listed;
  std::function<void(int64_t account, const std::string& mailbox)> mailbox_synchronised;
};

// The import when there is one, else the entrance of a first run, else the main window or the login.
void RunStartupMigrationIfNeed();
// `result` tells whether an import has started; only then `done` follows.
void MigrationIfNeed(const std::string& path, std::function<void()> done, const std::function<void(bool)>& result);
void ShowMainWindowAfterStart(bool by_autorun);
void ImportFromLoadWindow(const std::string& path);  // the folder that the user chose there

qx::StartupCommandWindows GetStartupCommandWindows();

void SyncAutoRunConfig();  // the setting follows the desktop's autostart folder
void OfferToDesktop();     // its menus and lists of programs
void ShowNeedUpgradeMsgBox(platform::WindowId parent);

}  // namespace ui
