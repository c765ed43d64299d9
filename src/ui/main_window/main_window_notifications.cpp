/*
 * Connects events from the mail, network, clock, calendar and update services to the main window.
 * The constructor registers the callbacks, and each event then runs a handler that refreshes
 * pages, shows a tip or opens a box. Hooks set on shared singletons outlive this object unless
 * cleared, so the destructor takes back those that point to it or its window. Work that waits runs
 * through the member timers or through weak_. A change of date and a resume from sleep share
 * start_time_, which decides whether the daily backup check is due.
 */
#include "ui/main_window/main_window_notifications.h"

#include "engine/application/store_config.h"
#include "engine/arrival/mail_notification_flow.h"
#include "engine/care/import_eml_files.h"
#include "engine/care/mail_backup_manager.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/sending/schedule_mail_checker.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/sound.h"
#include "platform/window/screen.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_app_storage.h"
#include "ui/base/window_hooks.h"
#include "ui/calendar/calendar_page.h"
#include "ui/calendar/reminder_window.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_export/mail_export_window.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/main_window/sync_calendar_helper.h"
#include "ui/msgbox/msg_box.h"
#include "ui/popups/attachment_notification_window.h"
#include "ui/popups/mail_notification_queue.h"
#include "ui/popups/notification_target.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/update/update_msg_box.h"
#include "ui/utils/mailbox_names.h"

namespace ui {
namespace {

constexpr int kShortList = 100;  // a longer one is not disturbed by a refresh
constexpr int64_t kOutdatedPromptMs = 3000;
constexpr int64_t kSecondsPerDay = 86'400;
constexpr int64_t kNetworkAfterSleepMs = 30'000;
constexpr int64_t kStoreConfigAnswerMs = 5000;

void PlayNewMailSound() {
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
  platform::PlaySoundFile(platform::JoinPath(folder, "res/audio/new_mail_notify.wav"));
}

// Names at most ten files and ends a longer list with an ellipsis, while the number in the text
// stays the full count: 12 failed files give ten names, the ellipsis and the number 12.
void ShowImportFailures(const entity::Mailbox& mailbox, const std::vector<std::string>& files) {
  constexpr size_t kMost = 10;
  std::string names;
  for (size_t i = 0; i < std::min(files.size(), kMost); ++i) names += "\n" + platform::NameOf(files[i]);
  if (files.size() > kMost) names += "\n…";
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_MAIL_IMPORT_FAILED"), static_cast<int>(files.size()),
                               GetMailboxDisplayName(mailbox), names));
  box->SetButtonTexts("STRID_OK", "", "");
  box->SetIconType(MsgBox::kIconWarning);
  box->Show();
}

}  // namespace

// The bottom strip is handed to missing_mails_ right here, so the window must have created it
// before it creates this object.
MainWindowNotifications::MainWindowNotifications(MainWindow* window)
    : window_(window), start_time_(platform::NowSeconds()), missing_mails_(window->GetBottomTips()) {
  ListenToMails();
  ListenToAccounts();
  ListenToNetwork();
  ListenToClock();
  ListenToCalendars();
  updater::QuorvaneUpdater::GetInstance()->AddObserver(this);
}

// The singletons keep callbacks bound to plain pointers to this object and its window. Left in
// place, they would be called after both are gone.
MainWindowNotifications::~MainWindowNotifications() {
  qx::NewMailNotifier::GetInstance()->SetWindows({});
  qx::SetImportFailures({});
  qx::ScheduleMailChecker::GetInstance()->SetOutdatedCallback({});
  updater::QuorvaneUpdater::GetInstance()->RemoveObserver(this);
}

void MainWindowNotifications::ListenToMails() {
  // One batch of mails can have two effects: the tip inside the mail list, decided by the window,
  // and the sound and popup, decided by OnNewMails.
  qx::NewMailNotifier::GetInstance()->SetWindows({
      .show_tip = std::bind_front(&MainWindow::ShowNewMailTips, window_),
      .announce = std::bind_front(&MainWindowNotifications::OnNewMails, this),
  });
  qx::ScheduleMailChecker::GetInstance()->SetOutdatedCallback(
      std::bind_front(&MainWindowNotifications::OnScheduleOutdatedMails, this));
  // Whichever account the new name belongs to, open settings go back to account 0.
  sender_name_.OnSenderNameChanged = [this](int64_t, const std::string&, const std::string&) {
    if (SettingsViewController* settings = window_->GetSettingsViewController()) settings->SelectAccount(0);
  };
  attachment_.OnAttachmentSaved = [](int64_t, int64_t, int64_t, const std::string& path) {
    if (auto* popup = ShowAttachmentNotificationWindow()) popup->AddSavedItem(path);
  };
  // A failed item carries the three ids besides the path, where a saved one needs the path alone.
  attachment_.OnAttachmentSaveFailed = [](int64_t account, int64_t mail, int64_t attachment, const std::string& path) {
    if (auto* popup = ShowAttachmentNotificationWindow()) popup->AddFailedItem(account, mail, attachment, path);
  };
  qx::SetImportFailures(ShowImportFailures);
  mail_export_.OnMailExportStarted = [](int32_t total) { ShowMailExportWindow(total); };
}

void MainWindowNotifications::OnNewMails(int64_t account, const entity::MailMetas& mails) {
  // A full-screen app silences both the sound and the popup, so this test comes before either
  // setting is read.
  if (mails.empty() || platform::IsFullScreenAppActive()) return;
  if (config::GetAppBool("PlayAudio")) PlayNewMailSound();
  // Sound and popup are separate settings. With PlayAudio on and NewMailFloatWindow off, three
  // mails make a sound but are neither queued nor counted.
  if (!config::GetAppBool("NewMailFloatWindow")) return;
  MailNotificationQueue::GetInstance()->Push(account, mails);
  // Counts mails, not popups: a batch of three adds 3. It stands after the setting's check so that
  // mails kept out of the queue do not count.
  qx::Statistics::GetAccountStat(account)->new_mails_notification_count += static_cast<int32_t>(mails.size());
}

void MainWindowNotifications::OnMailboxRefreshed(int64_t account, const std::string& mailbox,
                                                 const std::vector<int64_t>& mails) {
  qx::MailboxUtil::GetMailboxUnreads(cache::GetMailboxById(account, mailbox));
  MailTabPage* const page = window_->GetMailPage();
  // A list of 99 mails takes the refreshed result, one of 100 is left as it is.
  if (page && page->GetListState().count < kShortList) page->OnMailsListed(account, mailbox, mails);
}

void MainWindowNotifications::OnScheduleOutdatedMails(const std::vector<entity::MailKey>& mails) {
  if (mails.empty()) return;
  // The prompt deals with one account, that of the first mail, even when the batch holds mails of
  // several.
  const int64_t account = mails.front().account_id;
  // The task can come due after the window has closed, so it is bound through weak_ and not to a
  // bare this.
  shared::PostDelayedTask(shared::QX_MAIN, weak_.Bind([this, account] { ShowOutdatedMailsPrompt(account); }),
                          kOutdatedPromptMs);
}

void MainWindowNotifications::ShowOutdatedMailsPrompt(int64_t account) {
  auto* box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_TIMED_MAIL_OUTTIME");
  box->SetButtonTexts("STRID_SEND_MAIL_ERROR_VIEW", "STRID_CANCEL", "");
  box->SetIconType(MsgBox::kIconWarning);
  // The account is captured by value, because the box is answered long after this method has
  // returned. The drafts mailbox is looked up at the click, and an answer other than yes does
  // nothing.
  box->Show(weak_.Bind([account](int result) {
    if (result != MsgBox::kYes) return;
    OpenNotificationTarget({.account = account, .mailbox = cache::GetMailboxByType(account, entity::kDrafts).Id});
  }));
}

void MainWindowNotifications::ListenToNetwork() {
  // Each callback below takes its own copy of this lambda, so it may outlive the method. The
  // copies still hold this.
  const auto show_proxy_tip = [this](bool on) {
    window_->GetBottomTips()->Show(MainBottomTips::kProxyError, on, true);
  };
  proxy_.OnProxyConnected = std::bind_front(show_proxy_tip, false);
  proxy_.OnProxyDisconnected = std::bind_front(show_proxy_tip, true);
  // Removing the custom proxy leaves nothing to complain about, so the tip goes. Setting one
  // changes nothing here; the connected and disconnected events decide then.
  proxy_.OnCustomProxyChanged = [show_proxy_tip](bool has_proxy) {
    if (!has_proxy) show_proxy_tip(false);
  };
  network_.network_status_changed = [this](bool offline) { OnNetworkChanged(offline); };
}

void MainWindowNotifications::OnNetworkChanged(bool offline) {
  // Being online again means catching up on what was missed: the open mailbox, new mails of each
  // account, calendars, cloud settings and the mail being read. Going offline skips all this and
  // just updates the tips.
  if (!offline) {
    window_->RefreshCurrentMailbox();
    for (const int64_t account : cache::GetAccountIds()) {
      qx::FlowManager::GetInstance()->Get<qx::MailNotificationFlowScheduler>()->StartFetch(account, false);
    }
    SyncCalendarHelper::FindAndSyncAll();
    qx::GetServices().cloud->SyncSettings();
    if (MailTabPage* page = window_->GetMailPage()) page->ReloadReadView();
  }
  // Runs in both directions. With false it hides the tip and also starts a proxy check, see
  // MainWindow::ShowNetBrokenTip.
  window_->ShowNetBrokenTip(offline);
  missing_mails_.Update();
}

// A changed time affects reminders alone. A new date or a resume also concerns the backup check
// and the store config.
void MainWindowNotifications::ListenToClock() {
  clock_.OnTimeChanged = [this] { RegenerateReminders(); };
  clock_.OnDateChanged = [this] { OnDateChanged(); };
  clock_.OnResumed = [this] { OnPowerBroadcastChanged(); };
}

void MainWindowNotifications::ListenToCalendars() {
  calendars_.OnAlertsDue = AddAlertsToRemindWindow;
  // Neither the account nor the error is looked at: calendars are reloaded after a failed sync as
  // well.
  calendars_.OnCalendarsSynced = [](int64_t, const shared::ErrorPtr&) {
    CalendarUtil::ReloadCalendars();
    CalendarUtil::NotifySettingsCalendars();
  };
  // The hook captures nothing, so it does not depend on this object's lifetime and the destructor
  // need not clear it.
  shared::SetCalendarChangedHook([] {  // perhaps in the calendar of another account
    CalendarUtil::Refresh(CalendarUtil::kRefreshAll);
    for (const int64_t account : CalendarUtil::GetCalendarAccounts()) CalendarUtil::SyncAccountCalendars(account, true);
  });
}

// Alerts worked out under the old clock no longer fit, so they are generated anew before the
// reminders start from them.
void MainWindowNotifications::RegenerateReminders() {
  if (CalendarPage* page = window_->GetCalendarPage()) page->RefreshTime();
  qx::GetServices().calendars->GenerateAlerts(true);
  qx::GetServices().calendars->StartReminders();
}

void MainWindowNotifications::OnDateChanged() {
  // Also resets start_time_, so a resume later on the same day does not repeat the backup check.
  BeginDay();
  RegenerateReminders();
  ReloadStoreConfig();
  if (const auto& request = GetWindowHooks().request_vip_status) request();
}

void MainWindowNotifications::OnPowerBroadcastChanged() {
  // A computer may sleep through the change of date, so elapsed time is tested here. Waking 25
  // hours after start_time_ gives 90,000 s, above 86,400, and begins a new day; after two hours,
  // 7,200 s, it does not.
  if (platform::NowSeconds() - start_time_ >= kSecondsPerDay) BeginDay();
  RegenerateReminders();
  LOG(INFO) << "OnPowerBroadcastChanged : Do reload store config.";
  // Waits 30 seconds, since the network is often not back at the moment of waking.
  store_config_.Start(kNetworkAfterSleepMs, [this] { ReloadStoreConfig(); });
}

// Both callers rely on the time being reset together with the check; without it each resume after
// the first day would check again.
void MainWindowNotifications::BeginDay() {
  qx::MailBackupManager::GetInstance()->Check();
  start_time_ = platform::NowSeconds();
}

void MainWindowNotifications::ReloadStoreConfig() {
  qx::LoadStoreConfig();
  // The button is set from whatever the config holds five seconds after the request, which leaves
  // time for the answer. An answer that takes longer shows at the next reload.
  questionnaire_.Start(kStoreConfigAnswerMs, [this] { window_->UpdateQuestionnaireButton(); });
}

void MainWindowNotifications::OnUpdaterStateChanged(int state, bool silent) {
  using updater::QuorvaneUpdater;
  const WindowHooks& hooks = GetWindowHooks();
  // The hooks are optional. Without show_update_box there is nothing to show, while a missing
  // is_updating counts as no update running. The observer override passes silent for a nonzero
  // error, so a failure opens no box.
  if (silent || !hooks.show_update_box || (hooks.is_updating && hooks.is_updating())) return;
  if (state == QuorvaneUpdater::kWaitingForUser) hooks.show_update_box(kUpdateOffered, product_text_);
  if (state != QuorvaneUpdater::kInstalled) return;
  // If updates may install by themselves, the user did not ask for this one and is told what it
  // brings. Otherwise, or if the hook is missing, the box confirms the user's wish and carries no
  // product text.
  const bool unasked = hooks.can_install_updates && hooks.can_install_updates();
  hooks.show_update_box(unasked ? kUpdateInstalled : kUpdateInstalledAsWished, unasked ? product_text_ : "");
}

}  // namespace ui
