/*
 * Switches the main window between its tabs. A selected button, the cloud page's way back to the
 * inbox and other callers go through SwitchTo, which marks the button, leaves the old page, makes
 * the new one if need be, shows it and then tells the owner. The accessors cast what pages_ holds,
 * so they give null both for a tab that was not entered and for one filled by an EmptyPage.
 */
#include "ui/main_window/main_tabs.h"

#include "engine/usage/statistics.h"
#include "ui/base/window_hooks.h"
#include "ui/calendar/calendar_page.h"
#include "ui/cloud_page/cloud_page.h"
#include "ui/contacts/contacts_page.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window.h"
#include "ui/main_window/empty_page.h"
#include "ui/main_window/settings_page.h"

namespace ui {

MainTabs::MainTabs(Window* window, PageViewParams view_params, std::function<void(MainTab left)> changed)
    : view_params_(std::move(view_params)),
      changed_(std::move(changed)),
      content_(window->FindControl<Box>("main_content")),
      button_box_(window->FindControl<Box>("tab_button_box")) {
  constexpr std::pair<MainTab, const char*> kButtons[] = {{kTabMail, "op_mail"},
                                                          {kTabContacts, "op_contact"},
                                                          {kTabSettings, "op_settings"},
                                                          {kTabCalendar, "op_calendar"}};
  for (const auto& [tab, name] : kButtons) {
    buttons_[tab] = window->FindControl<Option>(name);
    buttons_[tab]->AttachSelect([this, tab](const EventArgs&) {
      SwitchTo(tab);
      if (tab == kTabCalendar) qx::Statistics::IncreaseCount("op_calendar_tab_click_count");
      return true;
    });
  }
}

void MainTabs::SwitchTo(MainTab tab) {
  if (tab == current_ || tab == kTabNone) return;
  for (Option* button : buttons_) {
    // The cloud tab has no entry in buttons_, so switching there deselects all of them.
    if (button) button->Selected(button == buttons_[tab]);
  }
  button_box_->SetVisible(tab != kTabCloud);
  const MainTab left = current_;
  Leave(left);
  current_ = tab;
  Enter(tab);
  // Last, so that the callback finds current() and the new page in place.
  changed_(left);
}

void MainTabs::Leave(MainTab tab) {
  // Else a switch from mail to contacts within 100 ms would still end in TakeFocus on the contacts
  // page, which sees to its focus itself.
  focus_timer_.Stop();
  if (!pages_[tab]) return;
  pages_[tab]->SetVisible(false);
  if (TabPage* page = PageAs<TabPage>(tab)) page->OnLeave();
  // The entry is emptied along with the removal, so that Enter makes a new cloud page the next
  // time.
  if (tab == kTabCloud) content_->Remove(std::exchange(pages_[tab], {}).get());
}

void MainTabs::Enter(MainTab tab) {
  if (!pages_[tab]) {
    pages_[tab] = MakePage(tab);
    content_->Add(pages_[tab].get());
  }
  pages_[tab]->SetVisible(true);
  if (TabPage* page = PageAs<TabPage>(tab)) page->OnEnter();
  if (tab != kTabContacts) FocusPage();  // they take it themselves, also later
}

Box* MainTabs::MakePage(MainTab tab) {
  const WindowHooks& hooks = GetWindowHooks();
  if (tab == kTabMail && hooks.make_mail_page) return hooks.make_mail_page();
  if (tab == kTabContacts) return new ContactsPage;
  if (tab == kTabCalendar) return new CalendarPage(view_params_);
  if (tab == kTabSettings) {
    auto* const page = new SettingsPage;
    page->SetParams(view_params_);
    return page;
  }
  // The mail tab ends here too when there is no hook to make its page.
  if (tab != kTabCloud) return new EmptyPage(tab);
  auto* const page = new CloudPage;
  page->SetGoInboxCallback([this] { SwitchTo(kTabMail); });
  return page;
}

// A moment later: a web view that has just been shown, or whose window has just become active, does not keep it.
void MainTabs::FocusPage(bool keep) {
  constexpr int64_t kSettleMs = 100;
  focus_timer_.Start(kSettleMs, [this, keep] {
    // All is asked when the timer fires, not when it is set: page, active window and focus may
    // have changed in the meantime.
    TabPage* const page = PageAs<TabPage>(current_);
    if (!page || platform::GetActiveWindow() != page->GetWindow()->GetHandle()) return;
    const Control* const focus = page->GetWindow()->GetFocusControl();
    if (keep ? !focus : !dynamic_cast<const RichEdit*>(focus)) page->TakeFocus();
  });
}

void MainTabs::InitWebViews() {
  constexpr uint32_t kListColor = 0xF5F6F7;
  if (!mail()) return;
  mail()->InitReadView({kListColor, view_params_.on_key});
}

MailTabPage* MainTabs::mail() const {
  return PageAs<MailTabPage>(kTabMail);
}

ContactsTabPage* MainTabs::contacts() const {
  return PageAs<ContactsTabPage>(kTabContacts);
}

CalendarPage* MainTabs::calendar() const {
  return PageAs<CalendarPage>(kTabCalendar);
}

CloudPage* MainTabs::cloud() const {
  return PageAs<CloudPage>(kTabCloud);
}

SettingsPage* MainTabs::settings() const {
  return PageAs<SettingsPage>(kTabSettings);
}

}  // namespace ui
