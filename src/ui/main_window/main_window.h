#pragma once

// InitWindow does only what the first paint shows; the rest belongs into StartServices, which runs after it and may
// make pages. MainTabs makes the page of a tab on its first visit, that of the calendar itself, the others from their
// factory in ui/base/window_hooks.h; what the window asks of a page stands in tab_pages.h, and a tab without a factory
// shows an EmptyPage. Places and column widths of all large windows are one setting (window_size_config.h).
//
// Closing never destroys the main window: it goes to the tray, or without one to the task bar. The client ends by
// MainTrayMenu::Quit, which asks, or by ui/base/quit.h, which does not; both reach unsaved mails through ComposeWindow
// (unsaved_mails.h). The end of the session waits three seconds for drafts and cannot be refused, so a compose window
// keeps its mail among the local drafts while it is written. Tests have pages and a compose window that record:
// tests/ui/main_window/main_window_test_support.h.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/lock/app_locker.h"
#include "entity/mail.h"
#include "platform/base/timer.h"
#include "platform/system/session.h"
#include "shared/error.h"
#include "ui/base/main_window_base.h"
#include "ui/main_window/active_check.h"
#include "ui/main_window/client_guide.h"
#include "ui/main_window/main_tabs.h"
#include "ui/main_window/mouse_wheel_helper.h"
#include "ui/tray/tray_icon.h"

namespace platform {
class CommandLine;
}

namespace ui {

class MainBottomTips;
class MainWindowSending;
class MainWindowNotifications;
class SettingsViewController;
struct ResumePoint;

// The window with the strip of tabs. There is one; closing it does not destroy it, only the end of the client does.
// What it offers does nothing where the page or window that it needs is not there.
//
//   main_window.cpp           how it is made, and what starts after its first paint
//   main_window_life.cpp      showing, closing, its place, the lock, the end
//   main_window_input.cpp     pointer, keys and buttons
//   main_window_services.cpp  mails, files and settings that other windows ask for
//   main_window_tips.cpp      questions and tips
class MainWindow final : public MainWindowBase,
                         private TrayIcon::TrayIconObserver,
                         private qx::AppLockerObserver,
                         private platform::SessionObserver {
 public:
  static MainWindow* Get();  // null: there is none

  MainWindow();
  ~MainWindow() override;

  // Tabs and pages.
  void SwitchToTab(MainTab tab) override { tabs_->SwitchTo(tab); }
  void SelectMailTab() { SwitchToTab(kTabMail); }
  void ShowContactsTab() { SwitchToTab(kTabContacts); }
  bool IsCurrentTab(MainTab tab) const override { return tabs_ && tabs_->current() == tab; }
  bool IsMailTabActive() const { return IsCurrentTab(kTabMail); }
  TabPage* GetPage(MainTab tab) const override { return tabs_ ? tabs_->page(tab) : nullptr; }
  ContactsTabPage* GetContactsPage() const { return tabs_ ? tabs_->contacts() : nullptr; }
  CalendarPage* GetCalendarPage() const { return tabs_ ? tabs_->calendar() : nullptr; }
  SettingsViewController* GetSettingsViewController() const;
  MainWindowNotifications* GetNotifications() const { return notifications_.get(); }

  // Life.
  void AfterFirstPaint(platform::Task task);  // before the window's own later works; at once when it stays hidden
  void ShowAtStart(bool by_autorun);  // as it was left; started with the desktop session it keeps out of the way
  void ShowMainWindow() override;
  void SaveWindowPos();
  void DeferredSaveWindowPos() override;  // the settings are written 3 s after the last call
  void PrepareQuit();
  void Quit() override;

  // Mails and files. False: no account is selected, or there is no window for it.
  void ProcessCommandLine(const platform::CommandLine& line);
  bool OpenExternalFile(const std::string& path, bool fallback);  // fallback: it then waits for an account
  bool SendFilesAsAttachment(const std::vector<std::string>& paths, bool fallback);
  void RefreshCurrentMailbox();
  void ShowNewMailTips(const entity::Mailbox& mailbox, const entity::MailMetas& mails);
  void ShowCloudPage(const std::vector<std::string>& addresses) override;

  // Settings.
  void GotoSettingsLabel(const std::string& label) override;
  void ShowAccountSettings(int64_t account) override;
  bool SetDefaultMailClient(bool wanted) override;
  void ReloadCalendars();  // in the calendar and in the settings

  // Questions and tips.
  MainBottomTips* GetBottomTips() const { return bottom_tips_; }
  void ShowBottomTip(bool visible) override;
  void ShowMigrationTip(bool visible);
  void ShowNetBrokenTip(bool broken);
  enum DefaultClientTip { kDefaultClientHidden, kDefaultClientQuestion, kDefaultClientDone };
  void ShowDefaultClientTip(DefaultClientTip state, bool immediately);
  void RetestProxy() override;
  void UpdateQuestionnaireButton();

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "main_window"; }
  std::string GetSkinFile() const override { return "main_window.xml"; }
  platform::HitArea HitTest(Point position) override;

 private:
  void InitWindow() override;
  void RestoreWindowPlacement();
  void DidSwitchTab(MainTab left);
  void DidFirstPaint();
  void StartServices();
  void DoFinalInit();
  void Resume(const ResumePoint& point);
  void CheckDefaultClient();
  void SyncForeground();
  void RunLater(int64_t ms, std::function<void()> task);  // not when the window is gone

  void OnPaint(platform::Canvas* canvas, const Rect& dirty) override;
  void OnShow(bool shown) override;
  void OnMove(Point screen) override;
  void OnSize(Size size, platform::WindowState state) override;
  void OnActivate(bool active) override;
  bool OnCloseRequest() override;
  void UpdateMaxRestoreButton(bool maximized);
  void PutAway();
  void KeepReachable();
  void OnTrayClick() override;
  void OnTrayRightClick() override;
  void OnTrayGone() override;
  void OnAppLocked() override;
  void OnAppUnlocked() override;
  void OnAppLockEnabled() override;
  void OnAppLockDisabled() override;
  void UpdateLockButton();
  void ShowLockTip();
  void OnSaveRequested() override;

  bool OnPointer(const platform::PointerEvent& event) override;
  bool OnWheel(const platform::WheelEvent& event) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnShortcut(const platform::KeyEvent& event) override;
  bool OnPageKey(const platform::KeyEvent& event);  // before the page of a web view sees it
  bool DeleteSelection(bool held);
  bool OnKeyShortcut(const platform::KeyEvent& event);
  bool RunMailShortcut(int shortcut, bool held);
  bool RunFixedShortcut(int key, bool held);
  void OnHotkey(int shortcut);
  bool OnClick(const EventArgs& args);
  void OnTipClick(const std::string& name);
  void LockByButton();
  void ShowHelpMenu();
  MailTabPage* GetActiveMailPage() const { return IsMailTabActive() ? GetMailPage() : nullptr; }
  bool IsTyping() const;

  std::unique_ptr<MainTabs> tabs_;
  std::unique_ptr<ClientGuide> guide_;
  MainBottomTips* bottom_tips_ = nullptr;
  std::shared_ptr<void> logo_box_;
  std::unique_ptr<MainWindowNotifications> notifications_;
  const std::unique_ptr<MainWindowSending> sending_;
  ActiveCheck active_check_;
  MouseWheelHelper wheel_helper_;

  bool painted_ = false;
  bool started_ = false;  // what waits for the first paint has run
  std::vector<platform::Task> after_first_paint_;
  platform::Timer start_timer_;

  int64_t last_closed_ = 0;              // ticks; something above this window or in it
  bool walks_by_keys_ = false;           // the user has gone on with Tab since the last press of a button
  bool maximized_ = false;               // also while it is hidden or minimised
  bool maximize_when_restored_ = false;  // it was minimised before it had ever shown
  int last_width_ = 0;
  bool show_when_unlocked_ = false;
  platform::Timer save_timer_;
  platform::Timer tray_watch_;  // until it is known whether there is a tray
  bool in_tray_ = false;        // the tray is the way back
};

MainWindow* GetOrCreateMainWindow();  // a new one is hidden. Null: it could not be made

}  // namespace ui
