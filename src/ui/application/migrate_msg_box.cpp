/*
 * Turns the error that stopped an import into a message box, and the button pressed into the next
 * step. Describe maps the error to a Problem, ShowMigrateError shows it, and OnAnswer branches on
 * its page, so the page and the button texts chosen in Describe must fit the branch in OnAnswer.
 * Refusals take their own way through OnRefusalAnswer, which may run the start again with or
 * without the import. ShowMigrateReport uses the same kind of box for the end of an import, under
 * another window id.
 */
#include "ui/application/migrate_msg_box.h"

#include <algorithm>

#include "engine/application/startup_state.h"
#include "engine/import/migration.h"
#include "engine/import/qx_info.h"
#include "engine/usage/update_statistics.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/json.h"
#include "shared/paths.h"
#include "ui/application/startup_window.h"
#include "ui/base/main_window_base.h"
#include "ui/base/quit.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/main_window/main_window.h"
#include "ui/utils/byte_count.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using migration::Loss;
using migration::MigrationContext;
using Notification = notify::MigrateNotification;

// The start waits for it.
bool IsAskedForAtStart() {
  // RunStartupMigrationIfNeed sets goes_without_import when it goes on without the import, and
  // from then on this is false.
  return !HasUsableMainWindow() && !qx::StartupState::GetInstance()->goes_without_import &&
         !platform::CommandLine::ForProcess().Value("migration-path").empty();
}

// Without a number of bytes there is no detail, and the box shows its main text alone. A text that
// is no number is logged.
std::string DescribeNeededSpace(const std::string& bytes) {
  const shared::Json number(bytes);
  int64_t size = 0;
  if (bytes.empty()) return "";
  if (!number.Read(&size)) LOG(ERROR) << "ShowSpaceNotEnoughError: trans size to int failed.";
  const ByteCount count = GetByteCount(size);
  return FormatString(GetStringById("STRID_MIGRATE_SPCACE_NOT_ENOUGH_DETAIL"), count.number, count.unit);
}

// Accounts may lie on another disk.
bool IsDiskFull() {
  const auto is_full = [](const std::string& folder) {
    constexpr int64_t kLeastBytes = 32 << 20;
    const int64_t free = platform::FreeBytes(folder);
    // A negative result does not count as full, while 0 does. The limit is 32 << 20, that is
    // 33,554,432 bytes.
    return free >= 0 && free < kLeastBytes;
  };
  return is_full(shared::GetPath(shared::paths::DIR_DATA)) ||
         std::ranges::any_of(cache::GetAccounts(),
                             [&](const auto& account) { return is_full(account->meta.data_path); });
}

// Joins the parts that are not empty: an email, the folder Work and the name Plan give "email ·
// Work · Plan", and a fault follows in brackets. A time of 0 or less is left out.
std::string DescribeLoss(const Loss& loss) {
  // Indexed by Loss::kind, so the order must follow that enum, and a new kind needs its text at
  // the same place.
  static constexpr const char* kTexts[] = {
      "STRID_MIGRATE_LOST_ACCOUNT",  "STRID_MIGRATE_LOST_FOLDER", "STRID_MIGRATE_LOST_MAIL",
      "STRID_MIGRATE_LOST_CONTACT",  "STRID_MIGRATE_LOST_EVENT",  "STRID_MIGRATE_LOST_RULE",
      "STRID_MIGRATE_LOST_FILE",     "STRID_MIGRATE_LOST_SERVER", "STRID_MIGRATE_PART_OF_RULE",
      "STRID_MIGRATE_KNOWN_ACCOUNT", "STRID_MIGRATE_PART_OF_MAIL"};
  std::string where = loss.email;
  const std::string time = loss.time > 0 ? FormatMailTime(loss.time * 1000) : "";
  for (const std::string* part : {&loss.folder, &loss.name, &time}) {
    if (!part->empty()) where += (where.empty() ? "" : " · ") + *part;
  }
  if (loss.fault != migration::AccountFault::kNone) where += "（" + GetStringById(GetFaultTextId(loss.fault)) + "）";
  // The clamp keeps the index within 0 to 10; a kind of 12 would get the last text.
  return FormatString(GetStringById(kTexts[std::clamp<int>(loss.kind, 0, std::ssize(kTexts) - 1)]), where);
}

// Tells OnAnswer how to read the buttons. kNetwork and kGeneral differ in their texts but are
// answered alike.
enum class Page { kGeneral, kNotStarted, kAuthentication, kConnection, kNetwork, kDataGone };

// The defaults are those of a general failure with a relaunch, so the last case of Describe adds
// just the detail. Describe also fills the first six fields by position, so their order matters.
struct Problem {
  Page page = Page::kGeneral;
  const char* text_id = "STRID_MIGRATE_ERROR";
  std::string detail;
  const char *yes = "STRID_MIGRATE_RELAUNCHY", *no = "", *cancel = "";
  int64_t account = 0;    // that could not log in or connect
  std::string info_file;  // tells the earlier product that it stays in use
  std::string folder;     // that is missing
};

// Expects JSON with both "email" and "account_id" in the error's description. If either is
// missing, the box has no detail and the account stays 0.
void DescribeAccount(const shared::Error& error, const char* text_id, Problem* problem) {
  const shared::Json details = shared::JsonRead(error.description);
  std::string email;
  if (details.Get("email", &email) && details.Get("account_id", &problem->account)) {
    problem->detail = FormatString(GetStringById(text_id), email);
  } else {
    LOG(ERROR) << "The import does not say which account has failed.";
  }
}

// Nothing has been imported.
Problem DescribeRefusal(const shared::Error& error, const char* text_id, const std::string& detail) {
  Problem problem{.page = Page::kNotStarted, .text_id = text_id, .detail = detail, .yes = "STRID_OK"};
  // While the start waits, the user chooses between another try and going on without the import;
  // otherwise there is just an OK.
  if (IsAskedForAtStart()) problem.yes = "STRID_MIGRATE_REMIGRATE", problem.cancel = "STRID_MIGRATE_CANCEL";
  // Kept for OnRefusalAnswer, which passes it to WriteQxInfoLater.
  problem.info_file = error.user_info;
  return problem;
}

// Codes have a meaning here just within the category kMigration. An error of another category
// could carry the same number, so it is treated as kCannotStore and ends in the default case.
Problem Describe(const shared::Error& error) {
  Problem problem;
  const bool of_import = error.category == shared::Error::kMigration;
  switch (of_import ? static_cast<int>(error.code) : MigrationContext::kCannotStore) {
    case MigrationContext::kNoSpace:
      return DescribeRefusal(error, "STRID_MIGRATE_SPACE_NOT_ENOUGH", DescribeNeededSpace(error.description));
    case MigrationContext::kNotStarted:
      return DescribeRefusal(error, "STRID_MIGRATE_NOT_STARTED", GetStringById("STRID_MIGRATE_NOT_STARTED_DETAIL"));
    case MigrationContext::kCannotLogIn:
      // This replaces the whole Problem, account included, so DescribeAccount has to run after it.
      problem = {Page::kAuthentication,  "STRID_MIGRATE_AUTH_ERROR",          "",
                 "STRID_MIGRATE_REAUTH", "STRID_MIGRATE_IGNORE_ERROR_ACOUNT", "STRID_MIGRATE_LATER"};
      DescribeAccount(error, "STRID_MIGRATE_AUTH_ERROR_DETAIL", &problem);
      return problem;
    case MigrationContext::kCannotConnect:
      problem = {
          Page::kConnection, "STRID_MIGRATE_CONNECTION_ERROR", "", "STRID_OK", "", "STRID_MIGRATE_IGNORE_ERROR_ACOUNT"};
      DescribeAccount(error, "STRID_MIGRATE_CONNECTION_ERROR_DETAIL", &problem);
      return problem;
    case MigrationContext::kNoNetwork:
      problem.page = Page::kNetwork;
      problem.text_id = "STRID_MIGRATE_NET_ERROR";
      problem.detail = GetStringById("STRID_MIGRATE_NET_ERROR_DETAIL");
      problem.cancel = "STRID_MIGRATE_LATER";
      return problem;
    case MigrationContext::kDataGone:
      problem.page = Page::kDataGone;
      problem.text_id = "STRID_MIGRATE_DATA_GONE";
      problem.detail = FormatString(GetStringById("STRID_MIGRATE_DATA_GONE_DETAIL"), error.description);
      problem.cancel = "STRID_MIGRATE_CANCEL";
      // The detail is text for the user; the bare folder is what OnAnswer hands to GiveUp.
      problem.folder = error.description;
      return problem;
    default:
      // The disk is looked at after the failure, just to choose the text.
      problem.detail = GetStringById(IsDiskFull() ? "STRID_MIGRATE_ERROR_DISK_FULL" : "STRID_MIGRATE_ERROR_NEXT");
      return problem;
  }
}

// Without a main window the client has no other way on.
void OnRefusalAnswer(const Problem& problem, int result) {
  // Here the answer makes no difference, even the cross: the import goes on.
  if (HasUsableMainWindow()) return migration::MigrationManager::GetInstance()->GoOn();
  if (result == MsgBox::kClosed) return QuitApplication();
  const bool again = IsAskedForAtStart() && result == MsgBox::kYes;
  // Written for each answer that does not try again; a closed box has already returned above and
  // leaves the file alone.
  if (!again) migration::WriteQxInfoLater(problem.info_file);
  // Counted before the call below, which may set goes_without_import and so change what
  // IsAskedForAtStart says.
  if (IsAskedForAtStart()) {
    qx::UpdateStatistics* const statistics = qx::UpdateStatistics::GetInstance();
    again ? statistics->CountContinue() : statistics->CountQuit();
    statistics->Save(false);
  }
  // True starts the import anew, false opens the client without it.
  RunStartupMigrationIfNeed(again);
}

// Runs once the box has its answer. The cross arrives as kClosed, which in most branches is
// neither yes, no nor cancel and so changes nothing.
void OnAnswer(const Problem& problem, int result) {
  const auto tell = [&](std::function<void(int64_t)> Notification::Observer::*event) {
    Notification::GetList()->Notify(event, problem.account);
  };
  const bool yes = result == MsgBox::kYes;
  // Takes back the kOpen of ShowMigrateError for whatever answer, and before the observers hear of
  // it.
  if (problem.page == Page::kAuthentication) SetLoginAsked(problem.account, LoginQuestion::kAnswered);
  switch (problem.page) {
    case Page::kNotStarted:
      return OnRefusalAnswer(problem, result);
    case Page::kAuthentication:
      if (yes) tell(&Notification::Observer::OnReverifyAccount);
      if (result == MsgBox::kNo) tell(&Notification::Observer::OnIgnoreInvalidAccount);
      return;
    case Page::kConnection:
      // On this page the button that ignores the account is cancel, while on the authentication
      // page it is no. OK does nothing more.
      if (result == MsgBox::kCancel) tell(&Notification::Observer::OnIgnoreInvalidAccount);
      return;
    case Page::kDataGone:
      if (yes) return ReLaunchApp();
      // Giving up the folder needs the button itself; the cross leaves the data for a later try.
      if (result != MsgBox::kCancel) return;
      migration::MigrationManager::GetInstance()->GiveUp(problem.folder);
      if (MainWindow* const window = MainWindow::Get()) window->ShowMigrationTip(false);
      return;
    case Page::kNetwork:
    case Page::kGeneral:
      if (yes) return ReLaunchApp();
      // Without a usable window the user would be left with nothing on screen, so the start goes
      // on without the import.
      if (!HasUsableMainWindow()) RunStartupMigrationIfNeed(false);
  }
}

}  // namespace

// The second text gets its content and visibility before the base class sets up the rest; an empty
// one is hidden.
void MigrateMsgBox::InitWindow() {
  auto* const detail = FindControl<RichEdit>("re_error");
  detail->SetText(detail_);
  detail->SetVisible(!detail_.empty());
  MsgBox::InitWindow();
}

// Takes the page keys just when the detail can scroll. Everything else, key releases included,
// goes to MsgBox.
bool MigrateMsgBox::OnKey(const platform::KeyEvent& event) {
  auto* const detail = FindControl<RichEdit>("re_error");
  const bool is_long = detail->IsVisible() && detail->GetScrollRange().height > 0;
  if (event.down && is_long && event.key == platform::kKeyPageDown) return detail->PageDown(), true;
  if (event.down && is_long && event.key == platform::kKeyPageUp) return detail->PageUp(), true;
  return MsgBox::OnKey(event);
}

void ShowMigrateError(WindowId owner, const shared::ErrorPtr& error) {
  // There is one error box at a time: the newer error replaces the older. The report has another
  // window id and is not found here.
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MigrateMsgBox>(MigrateMsgBox::kName)) {
    open->Destroy();
  }
  const Problem problem = Describe(*error);
  if (problem.page == Page::kAuthentication) SetLoginAsked(problem.account, LoginQuestion::kOpen);
  auto* const box = new MigrateMsgBox(problem.detail);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(problem.text_id);
  box->SetIconType(MsgBox::kIconWrong);
  box->SetButtonTexts(problem.yes, problem.no, problem.cancel);
  // The callback holds its own copy of the Problem, so it does not depend on the locals of this
  // function.
  box->ShowModal(owner, [problem](int result) { OnAnswer(problem, result); });
}

// `count` is the number of all losses and may exceed the set: with 500 counted and 200 in the set,
// 200 lines and an ellipsis are shown, and the subject says 500.
void ShowMigrateReport(const std::map<std::string, int>& joined, const std::set<Loss>& losses, size_t count) {
  if (joined.empty() && losses.empty()) return;
  std::string names;
  for (const Loss& loss : losses) names += (names.empty() ? "" : "\n") + DescribeLoss(loss);
  if (count > losses.size()) names += "\n…";
  // Together with the line break that the loop below puts before an address, this makes one empty
  // line between the two parts.
  if (!losses.empty() && !joined.empty()) names += "\n";  // they are nothing that is missing
  for (const auto& [email, mails] : joined) {
    names += (names.empty() ? "" : "\n") + email + "：";
    names += mails > 0 ? FormatString(GetStringById("STRID_MIGRATE_JOINED"), mails)
                       : GetStringById("STRID_MIGRATE_JOINED_NOTHING");
  }
  auto* const box = new MigrateMsgBox(names);
  box->SetWindowId("MigrateReport");  // an error does not take its place
  box->SetTitleById("STRID_LMD_LOAD_ZEPHY_RINE");
  box->SetSubject(losses.empty() ? GetStringById("STRID_MIGRATE_DONE")
                                 : FormatString(GetStringById("STRID_MIGRATE_LOSSES"), count));
  box->SetIconType(losses.empty() ? MsgBox::kIconCorrect : MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_KNOWN", "", "");
  // Runs for whatever answer, so the losses are kept until the box has been closed.
  box->ShowModal(GetMainWindowHWND(), [](int) { migration::ForgetLosses(); });
}

}  // namespace ui
