/*
 * Turns the pointer, wheel, keys and buttons of the main window into actions. OnKey offers a key
 * to OnShortcut first, then to the mail page and last to the framework; OnPageKey leads the keys
 * of a web view into the same OnShortcut. True means that a key is used up, false that the next in
 * the chain may have it. Hotkeys of the desktop come in through OnHotkey, and clicks are told
 * apart by the name of the control. last_closed_ and walks_by_keys_ are shared with OnActivate,
 * which sets the one and reads the other.
 */
#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"
#include "platform/window/keys.h"
#include "ui/base/service_page.h"
#include "ui/base/sys_setting.h"
#include "ui/base/unsaved_mails.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/calendar/calendar_page.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/menu/menu_ex.h"
#include "ui/remind/mailbox_remind_window.h"
#include "ui/screenshot/tracker_window.h"
#include "ui/skin/skin_window.h"
#include "ui/tray/main_tray_menu.h"

namespace ui {
namespace {

// Does nothing without a mail or for one in the drafts, the outbox or an unclassified mailbox; the
// shortcut counts as used all the same.
void AnswerReceivedMail(const entity::MailMetaPtr& mail, MailWriteType write_type) {
  if (!mail) return;
  const int type = qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox);
  if (type != entity::kUnclassified && type != entity::kDrafts && type != entity::kOutbox)
    AnswerMail(mail->key(), write_type);
}

}  // namespace

// The pointer.

platform::HitArea MainWindow::HitTest(Point position) {
  using platform::HitArea;
  const HitArea area = WindowEx::HitTest(position);
  const Control* const strip = FindControl("tab_box");
  // Only a point inside the visible strip of tabs is judged anew; elsewhere the answer of the
  // framework stands, so the borders still resize.
  if (area != HitArea::kClient || !strip || !strip->IsVisible() || !strip->GetPos().Contains(position)) return area;
  const Control* const control = FindControlAtPoint(position);
  // Controls that drag the window pass for its caption. The others must stay client area, or they
  // would get no clicks.
  return control && control->DragsWindow() ? HitArea::kCaption : HitArea::kClient;
}

bool MainWindow::OnPointer(const platform::PointerEvent& event) {
  using platform::PointerEvent;
  // OnActivate hands this to FocusPage, so a press of the button ends what Tab began.
  if (event.type == PointerEvent::kDown) walks_by_keys_ = false;
  if (MailTabPage* page = GetActiveMailPage()) {
    const bool on_frame = event.area != platform::HitArea::kClient;
    // A press on the frame hits no control that could take the focus from the search field, so it
    // is taken away here.
    if (event.type == PointerEvent::kDown && on_frame && page->IsSearchFocused()) KillFocus();
    if (event.type == PointerEvent::kMove) page->OnPointerAt(event.position, on_frame);
    if (event.type == PointerEvent::kLeave) page->OnPointerAt({}, false);
  }
  return WindowEx::OnPointer(event);
}

bool MainWindow::OnWheel(const platform::WheelEvent& event) {
  MailTabPage* const page = GetActiveMailPage();
  const MailTabPage::ListState list = page ? page->GetListState() : MailTabPage::ListState();
  if (list.count > 0 && list.rect.Contains(event.position)) {
    // A negative delta turns towards the end of the list. At -120 with the last mail in view more
    // are loaded; at +120 on the top the helper gets a knock. The event still goes on to the
    // framework, so the list scrolls as usual.
    if (event.delta < 0 && list.at_end) page->LoadingMore();
    if (event.delta > 0 && list.at_top) wheel_helper_.Knock();
  }
  return WindowEx::OnWheel(event);
}

// Keys.

bool MainWindow::OnKey(const platform::KeyEvent& event) {
  // Noted before the shortcuts, which may use the key up.
  if (event.key == platform::kKeyTab) walks_by_keys_ = true;
  if (OnShortcut(event)) return true;
  MailTabPage* const page = GetActiveMailPage();
  return (page && event.down && page->HandleKey(event)) || WindowEx::OnKey(event);
}

// Escape leads out of what the user is writing in the page, and not out of the window.
bool MainWindow::OnPageKey(const platform::KeyEvent& event) {
  if (event.key != platform::kKeyEscape || !platform::IsTextFieldFocused()) return OnShortcut(event);
  // The field gets this Escape. The time is kept so that a second press, when the field has lost
  // the focus, does not close the window within the next second.
  if (event.down) last_closed_ = platform::TicksMs();
  return false;
}

bool MainWindow::OnShortcut(const platform::KeyEvent& event) {
  // While a shortcut is being edited, keys must pass untouched, or the one to be recorded would
  // run instead. Releases are not handled here either.
  if (!event.down || qx::ShortcutManager::GetInstance()->IsEditing()) return false;
  // From here on the order matters: a locked window swallows each press, then the guide does, and
  // only after them may a key act on the pages.
  if (qx::AppLocker::GetInstance()->IsLocked()) return true;
  if (guide_->IsShown()) {
    if (event.key == platform::kKeyReturn && !event.repeated) guide_->ShowNextPage();
    return true;
  }
  // Decided whatever the modifiers are, and before FindHotkey is asked. While the user types,
  // false leaves the key to the field.
  if (event.key == platform::kKeyDelete) return DeleteSelection(event.repeated);
  if (OnKeyShortcut(event)) return true;
  if (event.key != platform::kKeyEscape) return false;
  // Who closes a popup or dialog with this key may press it once more than it takes, or still hold it.
  constexpr int64_t kTooSoonMs = 1000;
  // After a popup closed at tick 5000, Escape at 5400 is swallowed, and at 6000 it may close the
  // window, as 1000 is no longer less than 1000.
  const bool too_soon = platform::TicksMs() - last_closed_ < kTooSoonMs;
  MailTabPage* const mails = GetActiveMailPage();
  ContactsTabPage* const contacts = IsCurrentTab(kTabContacts) ? GetContactsPage() : nullptr;
  const bool taken = (mails && mails->ClosePopups()) || (contacts && contacts->LeaveField());
  // A key that is held keeps moving the time on, so the second counts from its last repeat. A
  // single press that comes too soon does not move it.
  if (taken || event.repeated) {
    last_closed_ = platform::TicksMs();
  } else if (!too_soon && GetTrayIcon()->IsVisible()) {  // else nothing would lead back
    Close(1);
  }
  return true;
}

// Knows only the fields of this framework; for those in a web view OnPageKey asks the platform.
// Without a focused control the cast gives null, which is false.
bool MainWindow::IsTyping() const {
  return dynamic_cast<const RichEdit*>(GetFocusControl());
}

// One press, one deletion: what is selected next was not meant.
bool MainWindow::DeleteSelection(bool held) {
  if (IsTyping()) return false;
  if (MailTabPage* page = GetActiveMailPage()) {
    // A repeat deletes nothing but is still used up, so it does not wander on to the page.
    if (!held) page->DeleteSelectedMails();
    return true;
  }
  ContactsTabPage* const page = IsCurrentTab(kTabContacts) ? GetContactsPage() : nullptr;
  if (page && !held) page->DeleteSelectedContacts();
  // The pointer serves as the answer: true on the contacts tab with its page, otherwise false.
  return page;
}

bool MainWindow::OnKeyShortcut(const platform::KeyEvent& event) {
  const auto [ctrl, shift, alt] = event.modifiers;
  // The pages of the other tabs have fields, too.
  const bool types =
      (IsTyping() || !IsMailTabActive()) && qx::IsTyped(qx::MakeKeyCombination(event.key, event.modifiers));
  // -1 stands for no shortcut. A shortcut on a key that types text thus runs from the mail list,
  // but writes its letter in a field or on another tab.
  const int shortcut = types ? -1 : qx::ShortcutManager::GetInstance()->FindHotkey(ctrl, shift, alt, event.key);
  // Stands before RunMailShortcut, which needs the mail tab in front; fetching works from the
  // other tabs, too.
  if (shortcut == qx::kShortcutRecvMail) {
    if (MailTabPage* const page = GetMailPage()) page->FetchAllAccounts();
    return true;
  }
  // The first that takes the key ends the search. A mail shortcut placed on Ctrl+F therefore wins
  // over the find bar.
  return RunMailShortcut(shortcut, event.repeated) ||
         (ctrl && !shift && !alt && RunFixedShortcut(event.key, event.repeated)) ||
         (IsMailTabActive() && MailReadView::ZoomByKey(event));
}

// A key that is held writes one mail.
bool MainWindow::RunMailShortcut(int shortcut, bool held) {
  MailTabPage* const page = GetActiveMailPage();
  if (!page || (shortcut == qx::kShortcutUndo && IsTyping())) return false;  // it is the text's
  // Used up and not refused, since a refused repeat would go on to the fixed shortcuts and the
  // page.
  if (held && shortcut >= 0) return true;
  switch (shortcut) {
    case qx::kShortcutWriteMail:
      WriteMail(page->GetCurrentAccountId());
      return true;
    case qx::kShortcutReply:
    case qx::kShortcutReplyAll:
      AnswerReceivedMail(page->GetAnsweredMail(),
                         shortcut == qx::kShortcutReply ? MailWriteType::Reply : MailWriteType::ReplyAll);
      return true;
    case qx::kShortcutForward:
      // With the focus in the search nothing is forwarded, yet the key is still used up.
      if (!page->IsSearchFocused()) AnswerReceivedMail(page->GetAnsweredMail(), MailWriteType::Forward);
      return true;
    case qx::kShortcutSearchMail:
      if (!page->IsSearchFocused()) page->FocusSearch();
      return true;
    case qx::kShortcutUndo:
      page->Undo();
      return true;
    default:
      return false;
  }
}

// With Ctrl.
bool MainWindow::RunFixedShortcut(int key, bool held) {
  // The tab in front decides what N makes. Where nothing fits, false lets MailReadView try the key
  // for its zoom.
  if (key == 'F' && GetActiveMailPage()) {
    GetMailPage()->ShowFindBar();
  } else if (key == 'N' && IsCurrentTab(kTabContacts) && GetContactsPage()) {
    if (!held) GetContactsPage()->NewContact();
  } else if (key == 'N' && IsCurrentTab(kTabCalendar) && GetCalendarPage()) {
    if (!held) GetCalendarPage()->NewEvent();
  } else {
    return false;
  }
  return true;
}

// Of the whole desktop.
void MainWindow::OnHotkey(int shortcut) {
  const WindowId active = platform::GetActiveWindow();
  if (shortcut == qx::kShortcutShowMainWindow) {
    // The hotkey toggles. A window that is active but hidden or minimised does not count as in
    // front and is shown.
    const bool in_front = active == GetHandle() && platform::IsVisible(active) &&
                          platform::GetState(active) != platform::WindowState::kMinimized;
    return in_front ? PutAway() : ShowMainWindow();
  }
  // One screenshot at a time: while a tracker window is open the hotkey does nothing.
  if (shortcut != qx::kShortcutScreenShot || TrackerWindow::Find()) return;
  WindowEx* const window = WindowsManager::GetInstance()->GetWindow(active);
  auto* const writing = dynamic_cast<MailWriteWindow*>(window);
  // A compose window in front takes the screenshot itself; with another window, or none of ours,
  // the tracker starts on its own.
  writing ? writing->TakeScreenshot() : TrackerWindow::Start({});
}

// Buttons, also those of the pages and tips.

bool MainWindow::OnClick(const EventArgs& args) {
  const std::string name = args.sender->GetName();
  if (name == "max_restore_btn") {
    // maximized_ is not changed here. OnSize does that when the platform reports the new state,
    // which also covers maximising by other means.
    ShowWindow(true, maximized_ ? platform::Show::kRestore : platform::Show::kMaximized);
  } else if (name == "btn_skin") {
    qx::Statistics::IncreaseCount("op_skin_setting_click_count");
    SetSysSetting(&config::SysSettingConfigValue::SkinFuncDot, false);
    FindControl("skin_func_dot")->SetVisible(false);
    ShowSkinWindow();
  } else if (name == "btn_feedback") {
    ShowHelpMenu();
  } else if (name == "btn_questionnaire") {
    OpenWebPage(config::GetAppString("QuestionnaireUrl"));
  } else if (name == "btn_lock") {
    LockByButton();
  } else if (name == "btn_close_guide") {
    guide_->Close();
  } else if (args.sender->GetDataID() == "guide_page") {
    guide_->ShowNextPage();
  } else {
    OnTipClick(name);
  }
  return true;
}

void MainWindow::OnTipClick(const std::string& name) {
  if (name == "btn_set_as_default_client") {
    SetDefaultMailClient(true);
  } else if (name == "btn_ignore_default_client") {
    // The question stays open if the answer could not be carried out.
    if (SetDefaultMailClient(false)) ShowDefaultClientTip(kDefaultClientHidden, true);
  } else if (name == "btn_show_proxy_pages") {
    GotoSettingsLabel("proxy");
  } else if (name == "btn_remind_open" || name == "btn_remind_close") {
    // Opening and closing both count as an answer, so the tip is marked as done before the window
    // opens.
    SetSysSetting(&config::SysSettingConfigValue::NeverShowRemindTip, true);
    ShowBottomTip(false);
    if (name == "btn_remind_open") ShowMailboxRemindWindow(GetHandle());
  } else if (name == "btn_close_contact_tips" || name == "btn_login_now") {
    SetSysSetting(&config::SysSettingConfigValue::NeverShowSyncCloudContactTip, true);
    // The tip goes before the login starts, and it stays away even if that login is given up.
    bottom_tips_->Show(MainBottomTips::kSyncCloudContacts, false, true);
    const auto& log_in = GetWindowHooks().show_cloud_login_window;
    if (name == "btn_login_now" && log_in) log_in(GetHandle(), {});
  }
}

void MainWindow::LockByButton() {
  constexpr int kBalloonMs = 3000;
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  // The hint is marked as given only if the balloon really appeared; otherwise the next lock by
  // this button tries again.
  if (!locker->GetBalloonTipped() &&
      GetTrayIcon()->ShowBalloonTip("", GetStringById("STRID_BALLOON_LOCK_MSG"), kBalloonMs)) {
    locker->SetBalloonTipped(true);
  }
  locker->Lock();
}

void MainWindow::ShowHelpMenu() {
  MenuItems items = {{.menu_name = "HELP_CENTER",
                      .text_id = "STRID_MAIN_HELP_CENTER",
                      .disabled = !HasServicePage("help"),
                      .chosen = [] { OpenServicePage("help"); }},
                     {.menu_name = "CONTACT_US",
                      .text_id = "STRID_MAIN_CONTACT_US",
                      .disabled = !CanWriteFeedback(),
                      .chosen = WriteFeedback}};
  if (!GetTrayIcon()->IsVisible()) {  // whose menu is the way out otherwise
    items.push_back({.separator = true});
    // The weak callback does nothing if the window has gone while the menu was open.
    items.push_back({.menu_name = "QUIT", .text_id = "STRID_MAIN_QUIT", .chosen = ToWeakCallback([this] {
                                                                          RunLater(0, MainTrayMenu::Quit);
                                                                        })});  // when the menu is gone
  }
  const Rect button = FindControl("btn_feedback")->GetPos();
  auto* const menu = new MenuEx;
  // The position of the button is relative to the window, the menu wants that of the screen. It
  // opens upward from the lower right corner of the button.
  const Point corner = platform::ToScreen(GetHandle(), {button.right, button.bottom});
  if (menu->Show(items, corner, MenuEx::kUpward)) menu->AdjustPosition();
}

}  // namespace ui
