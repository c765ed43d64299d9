/*
 * Leads the start to its first window, with or without an import, and ties the events of an import
 * to the windows. RunStartupMigrationIfNeed and ImportFromLoadWindow both go through
 * MigrationIfNeed, which builds the request and its callbacks; they differ in what `done` opens.
 * While the import runs, arriving mailboxes refresh the visible list, and OnAccountImported
 * collects joined mails in a static map that OnImportFinished empties for the final report. The
 * last functions serve commands given at the start and the desktop's settings.
 */
#include "ui/application/startup_window.h"

#include <map>
#include <utility>

#include "engine/application/startup_state.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/import/migration.h"
#include "engine/pages/default_mail_client.h"
#include "engine/usage/stored_stat.h"
#include "engine/usage/update_statistics.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "shared/win.h"
#include "ui/application/migrate_msg_box.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/image.h"
#include "ui/framework/resource_package.h"
#include "ui/login_window/entrance_window.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/mail_page/mail_page.h"
#include "ui/mail_write_window/compose.h"
#include "ui/main_window/main_window.h"
#include "ui/main_window/main_window_notifications.h"
#include "ui/remind/new_features_window.h"

namespace ui {
namespace {

// A sync without an error shows that the account can reach its server, so it is announced as
// verified, provided that the account still exists by then.
void SyncImportedMailbox(int64_t account, const std::string& id) {
  constexpr int kUserPriority = 2;
  const entity::Mailbox mailbox = cache::GetMailboxById(account, id);
  if (mailbox.Id.empty()) return;
  qx::SyncDownlinkCallbacks callbacks;
  callbacks.done = [account](const shared::ErrorPtr& error) {
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
    if (meta && !error) notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified, *meta);
  };
  qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkFlowScheduler>()->Start(mailbox, kUserPriority, callbacks);
}

// The user may read what has come. Lists begin with the newest, which come last: so the one that he sees is read anew
// from time to time, unless he is at work in it.
void ReloadImportedList(int64_t account, bool is_done) {
  // One clock for all accounts, since just the list on screen is reloaded. Callers make sure that
  // there is a main window.
  static int64_t last_ms = 0;
  constexpr int64_t kPauseMs = 2000;
  auto* const page = dynamic_cast<MailPage*>(MainWindow::Get()->GetMailPage());
  if (!page || page->GetCurrentAccountId() != account || page->GetShownMail()) return;
  const MailTabPage::ListState list = page->GetListState();
  // A list that is scrolled down is left alone, even at the end. The pause does not hold for an
  // empty list or a finished account. After a reload at 10,000 ms, a batch at 11,500 is passed
  // over and one at 12,000 reloads.
  if (!list.at_top || (!is_done && list.count > 0 && platform::TicksMs() - last_ms < kPauseMs)) return;
  last_ms = platform::TicksMs();
  page->ReloadList();
}

void RefreshImportedMailbox(int64_t account, const std::string& mailbox, const std::vector<int64_t>&) {
  if (!MainWindow::Get()) return;
  MainWindow::Get()->GetNotifications()->OnMailboxRefreshed(account, mailbox, {});
  ReloadImportedList(account, false);
}

// Old mails that have come into accounts that were here before, by address, until the user is told.
std::map<std::string, int>& GetJoinedMails() {
  static std::map<std::string, int> mails;
  return mails;
}

void OnAccountImported(int64_t account) {
  const entity::Mailboxes mailboxes = cache::GetMailboxes(account);
  const auto inbox = std::ranges::find(mailboxes, entity::kInbox, &entity::Mailbox::Type);
  // Passes true, so the last mails of the account do not wait for the pause.
  if (MainWindow::Get()) ReloadImportedList(account, true);
  if (inbox != mailboxes.end()) SyncImportedMailbox(account, inbox->Id);
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return;
  // The import has asked for the password, and the user skips this server.
  const auto& record = info->config.MigrationContext;
  // Noted even when no mail was taken, for which the report has its own text.
  if (record && record->wasHere) GetJoinedMails()[info->meta.email] = record->mailsTaken;
  const bool was_asked = record && record->AsksServerFirst() && !info->config.Authentication;
  // Set before kLoginFailed goes out below, so its observers find the question already answered.
  if (was_asked) SetLoginAsked(account, LoginQuestion::kAnswered);
  using Events = notify::AccountNotification;
  Events::GetList()->Invoke(Events::kImported, info->meta);
  if (!info->config.Authentication) Events::GetList()->Invoke(Events::kLoginFailed, info->meta);  // without a server
}

// To a new user everything is new, and the import has more to tell.
void SkipNewFeatures() {
  // Just the value 0 is replaced; a version already stored stays.
  if (GetSysSettingConfig().ShowFeaturesWindow != 0) return;
  SetSysSetting(&config::SysSettingConfigValue::ShowFeaturesWindow, NewFeaturesWindow::kFeaturesVersion);
}

LoadMailDataWindow* FindLoadWindow() {
  return WindowsManager::GetInstance()->FindWindow<LoadMailDataWindow>(LoadMailDataWindow::kName);
}

// What came of each account is told where something was to be expected of it, and has not come.
void OnImportDone(const std::vector<migration::AccountOutcome>& accounts) {
  // Looks for the window when it runs, not now, as the user may have closed it in between.
  const auto show = [accounts] {
    if (LoadMailDataWindow* const window = FindLoadWindow()) window->ShowImported(accounts);
  };
  if (HasUsableMainWindow()) return show();
  // No account has come, so the main window would have nothing to show: the load window stays, and
  // the start goes on when it closes.
  if (LoadMailDataWindow* const window = FindLoadWindow(); window && cache::GetAccountCount() == 0) {
    window->RunWhenClosed([] { ShowMainWindowAfterStart(false); });
    return show();
  }
  ShowMainWindowAfterStart(false);
  // Above the main window, which comes a little later.
  if (cache::GetAccountCount() > 0) MainWindow::Get()->AfterFirstPaint(show);
}

// One after the other: what came of the accounts, then what came into them, and what is missing.
void OnImportFinished(const std::set<migration::Loss>& losses, size_t count) {
  LoadMailDataWindow* const window = FindLoadWindow();
  // Empties the map at the same time, so a later import begins without these numbers.
  const std::map<std::string, int> joined = std::exchange(GetJoinedMails(), {});
  if (!window) return ShowMigrateReport(joined, losses, count);
  std::set<migration::Loss> others = losses;
  // Accounts that the load window already names are not told a second time.
  std::erase_if(others, [&](const migration::Loss& loss) {
    return loss.kind == migration::Loss::kAccount && window->Names(loss.email + loss.name);
  });
  // The total drops by what was removed: with 10 counted, 6 in the set and 4 left, the report gets
  // 10 - (6 - 4) = 8.
  window->RunWhenClosed([joined, others, count = count - (losses.size() - others.size())] {
    if (!GetMainWindow()) return;
    // With no joined mails either, ShowMigrateReport returns without a box, and its callback would
    // not forget the losses.
    if (others.empty()) migration::ForgetLosses();
    ShowMigrateReport(joined, others, count);
  });
}

// Whatever becomes of the window, the import goes on.
void LetUserLogIn(const std::string& email, std::function<void()> done) {
  // The pointer is null and serves for its deleter alone, which a shared_ptr also runs for null (a
  // unique_ptr would not). `done` runs once, when the last copy of the callback below is gone,
  // whether the user logged in or the window was just closed.
  const auto go_on = std::shared_ptr<void>(nullptr, [done = std::move(done)](void*) { done(); });
  const LoadMailDataWindow* const window = FindLoadWindow();
  // The load window goes first, then a usable main window; 0 means no owner.
  const WindowId owner = window ? window->GetHandle() : HasUsableMainWindow() ? GetMainWindow()->GetHandle() : 0;
  ShowRestoringWindow(
      owner, [go_on](bool, const std::string&) {}, email);
}

// Activates the first window of that name; false tells the caller that there is none.
bool ActivateByName(const std::string& name) {
  const std::vector<WindowEx*> windows = WindowsManager::GetInstance()->GetWindowsByName(name);
  if (!windows.empty()) windows.front()->ActivateWindow();
  return !windows.empty();
}

bool BringMainWindow() {
  MainWindowBase* const window = GetMainWindow();
  if (window) window->ShowMainWindow();
  return window;
}

}  // namespace

// MigrationIfNeed returns false when it has started nothing and has not called `show`, so the way
// on has to be opened here: the entrance on a first run, otherwise the main window.
void RunStartupMigrationIfNeed(bool import) {
  const platform::CommandLine& line = platform::CommandLine::ForProcess();
  const auto show = [by_autorun = line.Has("auto-run")] { ShowMainWindowAfterStart(by_autorun); };
  qx::StartupState* const state = qx::StartupState::GetInstance();
  if (import && MigrationIfNeed(line.Value("migration-path"), [show](const auto&) { show(); })) return;
  state->goes_without_import = true;
  state->first_run ? ShowEntranceWindow() : show();
}

// Starts an import from `path`, or with an empty path takes up a pending one. False means that
// nothing was started and `done` will not run.
bool MigrationIfNeed(const std::string& path, ImportDone done) {
  const auto& start = GetWindowHooks().start_migration;
  qx::StartupState* const state = qx::StartupState::GetInstance();
  if ((path.empty() && !state->migration_pending) || !start) return false;
  // The stored numbers are read on the database thread and handed to UpdateStatistics on return.
  shared::PostTaskForResult(
      shared::QX_DB, [] { return qx::ReadStoredStat(qx::kUpdateStatKey); },
      [](const shared::Json& stored) { qx::UpdateStatistics::GetInstance()->Load(stored); });
  MigrationRequest request{.path = path,
                           .events = {.log_in = LetUserLogIn,
                                      .accounts_imported =
                                          [state, done](const std::vector<migration::AccountOutcome>& accounts) {
                                            state->migration_found_no_account = accounts.empty();
                                            state->no_account = cache::GetAccountCount() == 0;
                                            // Must be asked before `done`, which may create the
                                            // main window.
                                            if (!GetMainWindow()) SkipNewFeatures();
                                            done(accounts);
                                          },
                                      .mailboxes_imported = cache::UpdateMailboxes,
                                      .mails_imported = RefreshImportedMailbox,
                                      .account_imported = OnAccountImported,
                                      .finished = OnImportFinished}};
  // With a path, `done` waits for the accounts to be imported.
  if (!path.empty()) return start(std::move(request)), true;
  done({});  // the user works while the rest comes
  const auto go_on = [start, request = std::move(request)] { start(request); };
  // `done` may just have created the main window. If there are accounts to show, its first paint
  // comes before the import; otherwise the import starts at once.
  MainWindow::Get() && cache::GetAccountCount() > 0 ? MainWindow::Get()->AfterFirstPaint(go_on) : go_on();
  return true;
}

// With accounts the main window shows itself. Without one, addresses known from a cloud binding
// lead to the cloud page, and failing these the login window opens, minimized when the system
// started the client.
void ShowMainWindowAfterStart(bool by_autorun) {
  MainWindow* const window = GetOrCreateMainWindow();
  if (!window) return;
  if (cache::GetAccountCount() == 0) {
    const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
    if (cloud->HasAnyBinding() && !cloud->GetRelateEmails().empty()) {
      return window->ShowCloudPage(cloud->GetRelateEmails());
    }
    return ShowFirstLoginWindow(by_autorun ? platform::Show::kMinimized : platform::Show::kNormal);
  }
  window->ShowAtStart(by_autorun);
}

// A main window can exist hidden and without an account, and does not count then.
bool HasUsableMainWindow() {
  return GetMainWindow() && (cache::GetAccountCount() > 0 || platform::IsVisible(GetMainWindow()->GetHandle()));
}

void ImportFromLoadWindow(const std::string& path) {
  // An empty path would make MigrationIfNeed take up a pending import, so it is stopped here.
  if (!path.empty()) MigrationIfNeed(path, OnImportDone);
}

// The entries that need the main window test GetMainWindow() before they use MainWindow::Get(),
// and return false without one.
qx::StartupCommandWindows GetStartupCommandWindows() {
  return {
      .activate = ActivateByName,
      .show_login = [] { ShowLoginWindow(); },
      .show_main_window = BringMainWindow,
      .write_mail_with_attachments =
          [](const std::vector<std::string>& files) {
            return GetMainWindow() && MainWindow::Get()->SendFilesAsAttachment(files, false);
          },
      .open_file =
          [](const std::string& file) { return GetMainWindow() && MainWindow::Get()->OpenExternalFile(file, false); },
      .write_mail_to = [](const std::string& mailto) { return GetMainWindow() && WriteMailToLink(mailto); },
  };
}

void OfferToDesktop() {
  // The path is resolved on the calling thread; loading and encoding the icon is left to the
  // worker.
  platform::WorkerPool::Post([path = ResolveResourcePath("program/101.svg")] {
    qx::OfferMailClient([&] {
      const ImageInfoPtr icon = LoadImage({.dpi = 192, .path = path});
      // If the icon cannot be loaded, an empty text is handed over in place of the image.
      return icon ? platform::EncodeImage(*icon->animation.frames.front(), platform::ImageType::kPng) : "";
    });
  });
}

// The system's own entry decides, and the setting follows it. Looking it up is left to a worker,
// and the setting is saved after a delay of two seconds.
void SyncAutoRunConfig() {
  platform::WorkerPool::PostForResult(shared::win::HasAutoRunEntry, [](bool has_entry) {
    constexpr int64_t kSaveMs = 2000;
    config::SetAppBool("AutoRun", has_entry);
    config::GetAppConfigService()->SerializeAfter(kSaveMs);
  });
}

}  // namespace ui
