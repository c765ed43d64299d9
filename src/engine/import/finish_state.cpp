/*
 * Ends the import of one old folder and decides what follows: the next folder, a check of accounts
 * that are still open, or the end. With do_finish_ set it first removes autostart entries and
 * marks the old installation as imported, then stores the context in a database task whose reply
 * picks the next state. Without it Run goes straight to End, which reports either a missing folder
 * or success.
 */
#include "engine/import/cfg_table.h"
#include "engine/import/migration_states.h"
#include "engine/import/qx_info.h"
#include "engine/usage/update_statistics.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/system/autostart.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "shared/version.h"

namespace migration {
namespace {

// The earlier product no longer starts with the session.
void ClearStartSetting(const std::string& data_folder) {
  const std::string file = platform::FindIgnoringCase(data_folder, "global.cfg");
  const CfgTable settings = ReadCfgTable(file);
  const auto stored = settings.find("startset");
  int64_t bits = 0;
  // Only the lowest bit is cleared: 5 is written back as 4, while 4 leaves the file untouched.
  if (stored == settings.end() || !shared::Json(stored->second).Read(&bits) || !(bits & 1)) return;
  WriteCfgTable(file, kConfigTable, {{"startset", std::to_string(bits & ~int64_t{1})}});
}

// It need not tell the user of its successor any more.
void SetTipShown(const std::string& data_folder) {
  const std::string file = platform::FindIgnoringCase(data_folder, "data/setting.dat");
  if (file.empty()) return;
  const CfgTable settings = ReadCfgTable(file);
  const auto stored = settings.find("QXMigration");
  shared::Json state = stored == settings.end() ? shared::Json() : shared::JsonRead(stored->second);
  // Anything but an object is left as it is. In an object only one member is set, so the others
  // survive.
  if (!state.IsObject()) return;
  state.Set("tiped", shared::GetAppVersion());
  WriteCfgTable(file, kConfigTable, {{"QXMigration", shared::JsonWrite(state)}});
}

}  // namespace

void FinishState::Run() {
  LOG(INFO) << "Migration finish.";
  if (!do_finish_) return End();
  // Of the earlier product, and of an older installation; ours has another name.
  for (const char* name : {"Zephyrine", "Quorvane"}) {
    if (!platform::RemoveAutostart(name)) LOG(WARNING) << "Migration remove " << name << " autorun failure.";
  }
  if (!context_->appPath.empty()) UpdateOldSettings();
  shared::PostTaskToMain([] { qx::UpdateStatistics::GetInstance()->StartCheck(); });
  // Empty when no other folder waits; then the present context is stored instead, and the reply
  // takes this folder for the last.
  const std::string next = context_->SaveNextFolder();
  shared::PostTaskForResult(
      shared::QX_DB, [text = next.empty() ? context_->Save() : next] { return StoreContext(text); },
      binder_.Bind([this, is_last = next.empty()](bool stored) {
        if (!stored) return context_->FailToStore("The end of the import cannot be stored");
        if (!is_last) return context_->ContinueWith(std::make_unique<RecoverState>());
        // Set before the next state starts: from here on ErrorState reports the migration as
        // finished before it reports an error, and CheckOldFolder sets an unreachable account
        // aside instead of failing.
        context_->is_late = true;
        context_->HasOpenAccount() ? context_->ContinueWith(std::make_unique<CheckAccountsState>()) : End();
      }));
}

void FinishState::UpdateOldSettings() {
  WriteQxInfo(context_->appPath, MakeQxInfo(kImportFinished));
  ClearStartSetting(context_->appPath);
  SetTipShown(context_->appPath);
}

void FinishState::End() {
  // CheckOldFolder may have set an account aside while the others went on. That comes out here,
  // after their import, as the final error.
  if (!context_->missing_folder.empty()) {
    return context_->Fail(std::make_shared<shared::Error>(shared::Error::kMigration, MigrationContext::kDataGone,
                                                          "Migration", context_->missing_folder));
  }
  context_->MigrateFinished();
  context_->ReportProgress(MigrationContext::kEnd, 1);
  context_->quit_callback();
}

}  // namespace migration
