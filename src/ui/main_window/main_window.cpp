/*
 * Builds the main window and starts the client in two stages, before and after the first paint.
 * InitWindow makes what that paint shows and registers the observers. OnPaint, or a timer if no
 * paint comes, leads to DidFirstPaint, which runs the tasks queued by AfterFirstPaint and goes on
 * to StartServices and DoFinalInit. started_ marks this point: from then on AfterFirstPaint runs a
 * task at once. DidSwitchTab, called by MainTabs after each switch, keeps the tips and the delayed
 * syncs in step with the tab.
 */
#include "ui/main_window/main_window.h"

#include "engine/cloud/qun_flows.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/sending/recover_mail_flow.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/system/system_info.h"
#include "platform/window/hotkeys.h"
#include "ui/base/resume_point.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/base/window_size_config.h"
#include "ui/base/windows_manager.h"
#include "ui/mail_template/mail_template_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window_notifications.h"
#include "ui/main_window/settings_page.h"
#include "ui/main_window/sync_calendar_helper.h"
#include "ui/maintenance/disk_check.h"
#include "ui/remind/new_features_window.h"
#include "ui/sending/main_window_sending.h"
#include "ui/settings_page/settings_view.h"
#include "ui/skin/skin_manager.h"

namespace ui {
namespace {

MainBottomTips::Page GetTipsPage(MainTab tab) {
  switch (tab) {
    case kTabContacts:
      return MainBottomTips::kContactsPage;
    case kTabSettings:
      return MainBottomTips::kSettingsPage;
    case kTabCalendar:
      return MainBottomTips::kCalendarPage;
    case kTabCloud:
      return MainBottomTips::kCloudPage;
    default:
      return MainBottomTips::kMailPage;
  }
}

// Drafts come from two places: those that the recover flow hands to its callback, and those named
// by the resume point, which are opened right here.
void RecoverDrafts() {
  qx::RecoverMailFlow::Recover([](const std::vector<cache::MailId>& drafts) {
    for (const cache::MailId& draft : drafts) EditMail({draft.account_id, draft.mail_id});
  });
  for (const entity::MailKey& draft : ResumePoint::Read(platform::CommandLine::ForProcess()).drafts) EditMail(draft);
  RecoverMailTemplate();
}

}  // namespace

MainWindow* MainWindow::Get() {
  return static_cast<MainWindow*>(GetMainWindow());
}

MainWindow* GetOrCreateMainWindow() {
  if (!GetMainWindow()) (new MainWindow)->Create({.title = "Quorvane"});
  return MainWindow::Get();
}

MainWindow::MainWindow() : sending_(std::make_unique<MainWindowSending>(this)) {
  SetWindowId(kName);
  EnableShadow();
}

MainWindow::~MainWindow() {
  // The hotkey window is first set in StartServices, which runs after started_ is set; before that
  // there is nothing to take back.
  if (started_) qx::ShortcutManager::GetInstance()->SetHotkeyWindow({});
  platform::SessionObservers().Remove(this);
  qx::AppLocker::GetInstance()->RemoveObserver(this);
  GetTrayIcon()->RemoveObserver(this);
}

// Only what the first paint shows; the rest is in StartServices.
void MainWindow::InitWindow() {
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(
      kEventClick, ToWeakCallback([this](const EventArgs& args) { return OnClick(args); }));
  guide_ = std::make_unique<ClientGuide>(this);
  bottom_tips_ = new MainBottomTips;
  FindControl<Box>("box_bottom_tips")->Add(bottom_tips_);
  const auto on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return OnPageKey(event); });
  // DidSwitchTab uses bottom_tips_ and tabs_, so both are set before the first switch below.
  tabs_ =
      std::make_unique<MainTabs>(this, PageViewParams{.on_key = on_key}, [this](MainTab left) { DidSwitchTab(left); });
  SwitchToTab(kTabMail);

  const WindowHooks& hooks = GetWindowHooks();
  if (hooks.attach_logo_box) logo_box_ = hooks.attach_logo_box(FindControl<Box>("logo_box"));
  FindControl("tab_line")->SetVisible(!SkinManager::GetInstance()->GetCurrentSkin().IsDefault());
  FindControl("skin_func_dot")->SetVisible(GetSysSettingConfig().SkinFuncDot);
  UpdateLockButton();
  UpdateQuestionnaireButton();
  RestoreWindowPlacement();

  GetTrayIcon()->AddObserver(this);
  qx::AppLocker::GetInstance()->AddObserver(this);
  platform::SessionObservers().Add(this);
  notifications_ = std::make_unique<MainWindowNotifications>(this);
  // Has to be set before active_check_ is started, as its Start does nothing without a callback.
  active_check_.SetCallback([this] { SyncForeground(); });
  wheel_helper_.SetCallback([this] {
    if (MailTabPage* page = GetMailPage()) page->LoadingTop();
  });
  // Whoever made the window has shown it by then, or will not. A desktop may also keep it covered.
  start_timer_.Start(0, [this] {
    // A window that is visible and not minimized gets 3 seconds for its first paint; OnPaint
    // starts the same timer anew with 0 and so cuts the wait short. A hidden or minimized one goes
    // on without a paint.
    constexpr int64_t kPatienceMs = 3000;
    const bool will_paint =
        platform::IsVisible(GetHandle()) && platform::GetState(GetHandle()) != platform::WindowState::kMinimized;
    start_timer_.Start(will_paint ? kPatienceMs : 0, [this] { DidFirstPaint(); });
  });
}

void MainWindow::RestoreWindowPlacement() {
  constexpr Size kFirstSize{1350, 790};
  const config::WindowSizeConfigValue sizes = GetWindowSizeConfig();
  const Rect place = RestorePlace(this, sizes.MainWindowPos, kFirstSize);
  maximized_ = sizes.MainWindowMaximize;
  last_width_ = GetPos().width();
  UpdateMaxRestoreButton(maximized_);
  if (MailTabPage* page = GetMailPage()) page->SetMaximizedLayout(maximized_);
  // The guide opens only if no position was stored, the window got its full first size, and the
  // command line has migration-path.
  const bool has_room = place.width() == ScaleInt(kFirstSize.width) && place.height() == ScaleInt(kFirstSize.height);
  if (sizes.MainWindowPos.empty() && has_room && platform::CommandLine::ForProcess().Has("migration-path")) {
    guide_->Start();
  }
}

void MainWindow::DidSwitchTab(MainTab left) {
  constexpr int64_t kSyncMs = 1000;
  // True for the tab that was left as well as for the one entered. From contacts to settings both
  // delayed syncs are posted, but RefreshMailQuns does not run, as it wants contacts to be the new
  // tab.
  const auto involves = [&](MainTab tab) { return left == tab || IsCurrentTab(tab); };
  bottom_tips_->SetPage(GetTipsPage(tabs_->current()));
  if (involves(kTabCalendar)) SyncCalendarHelper::OnCalendarShown(IsCurrentTab(kTabCalendar));
  if (involves(kTabContacts)) RunLater(kSyncMs, GetWindowHooks().sync_cloud_contacts);
  if (involves(kTabSettings)) RunLater(kSyncMs, [] { qx::GetServices().cloud->SyncSettings(); });
  if (IsCurrentTab(kTabContacts)) qx::RefreshMailQuns(true);
}

SettingsViewController* MainWindow::GetSettingsViewController() const {
  // Null before InitWindow has made the tabs, and until the settings tab is first entered.
  SettingsView* const view = tabs_ && tabs_->settings() ? tabs_->settings()->GetSettingsView() : nullptr;
  return view ? view->GetController() : nullptr;
}

// After the first paint.

void MainWindow::OnPaint(platform::Canvas* canvas, const Rect& dirty) {
  const WeakFlag alive = GetWeakFlag();
  WindowEx::OnPaint(canvas, dirty);
  // Painting may end the window, so `alive` is tested before the member painted_ is touched. The
  // exchange lets only the first paint pass.
  if (alive.expired() || std::exchange(painted_, true)) return;
  // Through the timer, so that the services start after this paint has returned and not inside it.
  if (!started_) start_timer_.Start(0, [this] { DidFirstPaint(); });
}

void MainWindow::AfterFirstPaint(platform::Task task) {
  if (started_) return task();
  after_first_paint_.push_back(std::move(task));
}

void MainWindow::DidFirstPaint() {
  // Set before the tasks run: one that calls AfterFirstPaint itself is then served at once, and
  // not put in a queue that is not run again.
  started_ = true;
  const WeakFlag alive = GetWeakFlag();
  for (platform::Task& task : std::exchange(after_first_paint_, {})) task();
  // One of the tasks may have ended the window, and StartServices needs its members.
  if (!alive.expired()) StartServices();
}

void MainWindow::StartServices() {
  tabs_->InitWebViews();
  qx::ShortcutManager::GetInstance()->SetHotkeyWindow({
      .register_hotkey = platform::RegisterHotkey,
      .unregister_hotkey = platform::UnregisterHotkey,
      .pressed = ToWeakCallback([this](int shortcut) { OnHotkey(shortcut); }),
      .show_main_window = ToWeakCallback([this] { ShowMainWindow(); }),
  });
  ShowNetBrokenTip(NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline);
  SyncCalendarHelper::DoSync(IsCurrentTab(kTabCalendar));
  DoFinalInit();
}

void MainWindow::DoFinalInit() {
  constexpr int64_t kSoonMs = 2000, kDiskCheckMs = 60'000;
  const WindowHooks& hooks = GetWindowHooks();
  CheckDefaultClient();
  notifications_->CheckCloudLogin();
  if (hooks.request_vip_status) hooks.request_vip_status();
  qx::Statistics::SetValue("stat_tablet_device", platform::HasTouchScreen());
  RunLater(kSoonMs, CreateBuiltinMailTemplates);
  RunLater(kSoonMs, RecoverDrafts);
  if (cache::GetAccountCount() > 0) RunLater(kSoonMs, ShowNewFeaturesWindow);
  RunLater(kSoonMs, platform::TrimMemory);  // what the start alone has needed
  if (GetSysSettingConfig().CheckDiskNotify) RunLater(kDiskCheckMs, CheckDiskEnough);
  Resume(ResumePoint::Read(platform::CommandLine::ForProcess()));
  if (platform::CommandLine::ForProcess().arguments().empty()) return;
  // Unlike the resume point above, the arguments wait until the client is unlocked.
  qx::AppLocker::GetInstance()->RunWhenUnlocked(
      ToWeakCallback([this] { ProcessCommandLine(platform::CommandLine::ForProcess()); }));
}

void MainWindow::Resume(const ResumePoint& point) {
  MailTabPage* const page = GetMailPage();
  if (page && point.mail.mail_id != 0) page->SelectMailbox(point.mail.account_id, point.mailbox, point.mail.mail_id);
  // After the mail is selected, so that the stored tab has the last word; kTabNone keeps the
  // present one.
  if (point.tab != kTabNone) SwitchToTab(static_cast<MainTab>(point.tab));
}

void MainWindow::SyncForeground() {
  constexpr int kBackgroundPriority = 1;
  const entity::Mailbox mailbox = GetCurrentMailbox();
  // The timer may fire with no mailbox chosen, or after the account of the chosen one has gone;
  // then nothing is synced.
  if (mailbox.Id.empty() || !cache::GetAccount(mailbox.account_id)) return;
  LOG(INFO) << "Sync Foreground";
  qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkExFlowScheduler>()->Start(mailbox, kBackgroundPriority, {});
}

void MainWindow::RunLater(int64_t ms, std::function<void()> task) {
  // An empty task is dropped, so a hook that nobody has set can be passed on as it is.
  if (task) platform::TaskRunner::Current()->PostDelayed(ms, ToWeakCallback(std::move(task)));
}

}  // namespace ui
