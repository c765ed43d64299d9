#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/application/startup_command.h"
#include "engine/import/migration_context.h"
#include "entity/mailbox.h"
#include "platform/window/events.h"

// Which window the user sees first, and what a further start finds. UI thread.
namespace ui {

// What the import of the earlier product's data is started with. path "": it goes on with the one that was interrupted.
struct MigrationRequest {
  std::string path;
  migration::MigrationEvents events;
};

// The import when there is one and `import` allows it, else the entrance of a first run, else the main window or the
// login.
void RunStartupMigrationIfNeed(bool import = true);
// `done` follows when the accounts are there, and at once when an interrupted import goes on. False: there is nothing
// to import.
using ImportDone = std::function<void(const std::vector<migration::AccountOutcome>& accounts)>;
bool MigrationIfNeed(const std::string& path, ImportDone done);
void ShowMainWindowAfterStart(bool by_autorun);
bool HasUsableMainWindow();                          // one that waits hidden for its first account is none
void ImportFromLoadWindow(const std::string& path);  // the folder that the user chose there

qx::StartupCommandWindows GetStartupCommandWindows();

void SyncAutoRunConfig();  // the setting follows the desktop's autostart folder
void OfferToDesktop();     // its menus and lists of programs

}  // namespace ui
