#include "ui/application/startup_report.h"

#include "engine/application/startup_state.h"
#include "model/cache/accounts.h"
#include "shared/thread_manager.h"
#include "storage/search/search_storage.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

std::string DescribeStart(const qx::StartupState& state, const FailedIndexes& indexes) {
  std::string text;
  const auto add = [&text](const char* id, const std::string& what, const std::string& where) {
    text += (text.empty() ? "" : "\n\n") + FormatString(GetStringById(id), what, where);
  };
  for (const qx::UnavailableAccount& account : state.unavailable_accounts) {
    const char* const text = account.folder_missing ? "STRID_MAIN_ACCOUNT_FOLDER_MISSING"
                             : account.in_use       ? "STRID_MAIN_ACCOUNT_IN_USE"
                                                    : "STRID_MAIN_ACCOUNT_UNREADABLE";
    add(text, account.email, account.folder);
  }
  for (const auto& [id, count] : state.interrupted_mails) {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
    if (account) add("STRID_MAIN_MAILS_INTERRUPTED", account->email, std::to_string(count));
  }
  for (const storage::DamagedDatabase& database : state.damaged_databases) {
    add("STRID_MAIN_DATABASE_PUT_ASIDE", database.name, database.kept_as);
  }
  for (const auto& [id, path] : indexes) {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
    if (account) add("STRID_MAIN_SEARCH_UNAVAILABLE", account->email, path);
  }
  return text;
}

}  // namespace

void ShowStartupReport(const FailedIndexes& indexes) {
  const std::string text = DescribeStart(*qx::StartupState::GetInstance(), indexes);
  if (text.empty()) return;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_KNOWN", "", "");
  const MainWindowBase* const window = GetMainWindow();
  const bool shown = window && platform::IsVisible(window->GetHandle());
  box->ShowModal(shown ? window->GetHandle() : 0, {});
}

// The indexes open after all else. By the time that their thread answers, each has been tried.
void ReportStart() {
  shared::PostTaskForResult(
      shared::QX_SEARCH, [] { return storage::SearchStorageManager::GetInstance()->failed(); }, ShowStartupReport);
}

}  // namespace ui
