#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "ui/base/tab_pages.h"
#include "ui/base/window_ex.h"

namespace ui {

// What other windows ask of the main one, which stands above them all (main_window/main_window.h). Does nothing where
// the page that it needs is not there. UI thread.
class MainWindowBase : public WindowEx {
 public:
  static constexpr char kName[] = "MainWindow";

  // Tabs and pages. A page is null until its tab was entered.
  virtual void SwitchToTab(MainTab tab) = 0;
  virtual bool IsCurrentTab(MainTab tab) const = 0;
  virtual TabPage* GetPage(MainTab tab) const = 0;
  MailTabPage* GetMailPage() const { return dynamic_cast<MailTabPage*>(GetPage(kTabMail)); }
  int64_t GetCurrentAccountId() const;  // 0: none, or all together
  entity::Mailbox GetCurrentMailbox() const;

  // Life.
  virtual void ShowMainWindow() = 0;  // and to the front; a locked client asks for its code first
  virtual void DeferredSaveWindowPos() = 0;
  virtual void Quit() = 0;  // asks nobody: whoever calls it has seen to unsaved work

  // Those that belong to the cloud account, to be added here.
  virtual void ShowCloudPage(const std::vector<std::string>& addresses) = 0;

  // Settings.
  virtual void GotoSettingsLabel(const std::string& label) = 0;  // "account", "calendar", "proxy" …; "": none
  virtual void ShowAccountSettings(int64_t account) = 0;
  // True: it is the default client now, or the user did not want it.
  virtual bool SetDefaultMailClient(bool wanted) = 0;

  // The tips at its bottom.
  virtual void ShowBottomTip(bool visible) = 0;  // the one that offers reminders for more folders
  virtual void RetestProxy() = 0;                // when its tip shows
};

MainWindowBase* GetMainWindow();  // null: there is none

}  // namespace ui
