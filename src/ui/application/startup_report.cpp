/*
 * Gathers what went wrong at the start into one text and shows it in one box. ReportStart sets up
 * the watchers and asks the QX_SEARCH thread for the indexes that failed; ShowStartupReport gets
 * the answer and adds what StartupState holds. While that box is open, InterruptedMails rebuilds
 * it when a mail it counted is deleted. Databases found damaged later go through TellDamage, in a
 * box of its own that offers a relaunch.
 */
#include "ui/application/startup_report.h"

#include <algorithm>

#include "engine/application/startup_state.h"
#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "shared/thread_manager.h"
#include "storage/search/search_storage.h"
#include "ui/base/quit.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// An empty kept_as means that the database was not put aside, and selects the other text.
std::string DescribeDamage(const storage::DamagedDatabase& database) {
  const char* const text = database.kept_as.empty() ? "STRID_MAIN_DATABASE_DAMAGED" : "STRID_MAIN_DATABASE_PUT_ASIDE";
  return FormatString(GetStringById(text), database.name, database.kept_as);
}

// Returns an empty text when there is nothing to tell, which the caller takes as "no box". Entries
// are parted by an empty line.
std::string DescribeStart(const qx::StartupState& state, const FailedIndexes& indexes) {
  std::string text;
  const auto add_text = [&text](const std::string& more) { text += (text.empty() ? "" : "\n\n") + more; };
  const auto add = [&](const char* id, const std::string& what, const std::string& where) {
    add_text(FormatString(GetStringById(id), what, where));
  };
  for (const qx::UnavailableAccount& account : state.unavailable_accounts) {
    // The first reason that holds is told, so a missing folder goes before an account in use;
    // unreadable is what remains.
    const char* const text = account.folder_missing ? "STRID_MAIN_ACCOUNT_FOLDER_MISSING"
                             : account.in_use       ? "STRID_MAIN_ACCOUNT_IN_USE"
                             : account.is_later     ? "STRID_MAIN_ACCOUNT_LATER"
                                                    : "STRID_MAIN_ACCOUNT_UNREADABLE";
    add(text, account.email, account.folder);
  }
  // One entry per account, not per mail: mails of accounts 1, 1 and 2 give the counts 2 and 1.
  // Accounts without meta data are left out.
  std::map<int64_t, int> interrupted;
  for (const entity::MailKey& mail : state.interrupted_mails) ++interrupted[mail.account_id];
  for (const auto& [id, count] : interrupted) {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
    if (account) add("STRID_MAIN_MAILS_INTERRUPTED", account->email, std::to_string(count));
  }
  for (const storage::DamagedDatabase& database : state.damaged_databases) add_text(DescribeDamage(database));
  for (const auto& [id, path] : indexes) {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
    if (account) add("STRID_MAIN_SEARCH_UNAVAILABLE", account->email, path);
  }
  return text;
}

// InterruptedMails finds the open report by this id.
constexpr char kBoxId[] = "StartupReport";

// An interrupted mail goes from the outbox when it is found among the sent ones.
class InterruptedMails {
 public:
  static InterruptedMails* GetInstance() { return platform::Lazy<InterruptedMails>::Get(); }
  // Keeps the failed indexes, because a rebuilt report has to name them again.
  void Watch(const FailedIndexes& indexes) { indexes_ = indexes; }

 private:
  friend class platform::Lazy<InterruptedMails>;
  InterruptedMails() {
    mails_.OnMailsDeleted = [this](const std::vector<entity::MailKey>& mails) {
      const auto has_gone = [&](const entity::MailKey& mail) { return std::ranges::count(mails, mail) > 0; };
      // The mails are dropped from the state even when no box is open, so a report shown later
      // does not count them.
      if (std::erase_if(qx::StartupState::GetInstance()->interrupted_mails, has_gone) == 0) return;
      MsgBox* const box = WindowsManager::GetInstance()->FindWindow<MsgBox>(kBoxId);
      if (!box) return;
      box->Destroy();
      // Builds the text anew from the shorter list. If nothing is left to tell, the box just stays
      // away.
      ShowStartupReport(indexes_);
    };
  }

  FailedIndexes indexes_;
  notify::MailNotificationDelegate mails_;
};

// Gives 0, no owner, when the main window is missing or hidden.
platform::WindowId GetOwner() {
  const MainWindowBase* const window = GetMainWindow();
  return window && platform::IsVisible(window->GetHandle()) ? window->GetHandle() : 0;
}

// What showed while the client runs.
void TellDamage() {
  std::string text;
  for (const storage::DamagedDatabase& database : storage::TakeDamagedDatabases()) {
    text += (text.empty() ? "" : "\n\n") + DescribeDamage(database);
  }
  // A task that finds nothing left to take shows no box.
  if (text.empty()) return;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_UPDATE_RELAUNCH", "STRID_UPDATE_NO_RELAUNCH", "");
  box->ShowModal(GetOwner(), [](int answer) {
    if (answer == MsgBox::kYes) ReLaunchApp();
  });
}

}  // namespace

void ShowStartupReport(const FailedIndexes& indexes) {
  // Reads the state at each call, so a second call shows what is true by then.
  const std::string text = DescribeStart(*qx::StartupState::GetInstance(), indexes);
  if (text.empty()) return;
  InterruptedMails::GetInstance()->Watch(indexes);
  auto* const box = new MsgBox;
  box->SetWindowId(kBoxId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_KNOWN", "", "");
  box->ShowModal(GetOwner(), {});
}

// The indexes open after all else. By the time that their thread answers, each has been tried.
void ReportStart() {
  // Creates the instance now, so that it hears of deleted mails even before the report is shown.
  InterruptedMails::GetInstance();
  storage::WatchDamagedDatabases([] { shared::PostTaskToMain(TellDamage); });
  shared::PostTaskForResult(
      shared::QX_SEARCH, [] { return storage::SearchStorageManager::GetInstance()->failed(); }, ShowStartupReport);
}

}  // namespace ui
