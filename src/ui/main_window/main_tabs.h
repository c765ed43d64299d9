#pragma once

#include <array>

#include "platform/base/timer.h"
#include "ui/base/tab_pages.h"
#include "ui/framework/label.h"

namespace ui {

class CalendarPage;
class CloudPage;
class SettingsPage;
class Window;

// The tabs of the main window and their pages, of which one shows. A page is made when its tab is first entered and
// stays; only the cloud page goes with its tab. A tab whose page nobody makes shows that it is empty.
class MainTabs {
 public:
  // `changed` runs after every switch.
  MainTabs(Window* window, PageViewParams view_params, std::function<void(MainTab left)> changed);

  MainTab current() const { return current_; }
  void SwitchTo(MainTab tab);
  // Unless the user types in a field, or in another window. `keep`: or anything in this window has the focus.
  void FocusPage(bool keep = false);
  void InitWebViews();  // the browser engine is there

  // Null: it is not made.
  TabPage* page(MainTab tab) const { return PageAs<TabPage>(tab); }
  MailTabPage* mail() const;
  ContactsTabPage* contacts() const;
  CalendarPage* calendar() const;
  SettingsPage* settings() const;
  CloudPage* cloud() const;

 private:
  Box* MakePage(MainTab tab);
  void Leave(MainTab tab);
  void Enter(MainTab tab);
  template <class Page>
  Page* PageAs(MainTab tab) const {
    return dynamic_cast<Page*>(pages_[tab].get());
  }

  const PageViewParams view_params_;
  const std::function<void(MainTab left)> changed_;
  Box* const content_;
  Box* const button_box_;
  std::array<Option*, kTabCloud + 1> buttons_{};  // both by tab
  std::array<WeakReference<Box>, kTabCloud + 1> pages_;
  MainTab current_ = kTabNone;
  platform::Timer focus_timer_;
};

}  // namespace ui
