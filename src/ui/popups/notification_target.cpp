/*
 * Takes the user to the mail or mailbox a notification stands for, once the client is unlocked.
 */
#include "ui/popups/notification_target.h"

#include "engine/lock/app_locker.h"
#include "engine/uplink/sync_mail.h"
#include "ui/base/main_window_base.h"
#include "ui/mail_read_window/mail_read_window.h"

namespace ui {

void OpenNotificationTarget(const NotificationTarget& target) {
  qx::AppLocker::GetInstance()->RunWhenUnlocked([target] {
    // The window is looked up inside the callback, because it may have gone by the time the client
    // is unlocked; target is captured by value for the same reason.
    MainWindowBase* const window = GetMainWindow();
    if (!window) return;
    const bool opens_mail = target.kind == NotificationTarget::kOpenMail;
    // A mail opens in a window of its own, so the main window is brought up only when a mailbox is
    // the goal.
    if (!opens_mail) window->ShowMainWindow();
    window->SwitchToTab(kTabMail);
    if (opens_mail) {
      // What nobody could show has not been read.
      if (target.mail && ShowMailReadWindow(target.mail, false, false)) qx::SyncMail::MarkRead({target.mail});
    } else if (MailTabPage* page = window->GetMailPage()) {
      const bool with_mail = target.kind == NotificationTarget::kSelectMail && target.mail;
      page->SelectMailbox(target.account, target.mailbox, with_mail ? target.mail->LocalId : 0);
    }
  });
}

}  // namespace ui
