/*
 * Decides whether and when new mail is announced, and keeps the announced mail up to date. Push
 * adds the mails to an open window that shows only a number, or else to the account's batch in
 * pending_. Next takes batches from the front until one gets a window; showing_ then holds it back
 * until that window's closed callback calls it again. Mail events go through ChangeMails, which
 * edits the waiting batches and the open window alike.
 */
#include "ui/popups/mail_notification_queue.h"

#include <algorithm>
#include <map>
#include <set>

#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "ui/base/main_window_base.h"
#include "ui/popups/mail_notification_window.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

MailNotificationQueue::MailNotificationQueue() {
  mail_events_.OnTopicIdChanged = [this](const entity::MailMetaPtr& mail) { UpdateMails({mail}); };
  mail_events_.OnMailMetaChanged = mail_events_.OnTopicIdChanged;
  mail_events_.OnMailsMoved = [this](const entity::MailMetas& mails) { UpdateMails(mails); };
  mail_events_.OnMailsDeleted = [this](const std::vector<entity::MailKey>& mails) { ForgetMails(mails); };
}

bool MailNotificationQueue::IsShowSubject() {
  return config::GetAppBool("FloatWindowShowSubject") && !qx::AppLocker::GetInstance()->IsLocked();
}

void MailNotificationQueue::Push(int64_t account, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  MailNotificationWindow* const open = MailNotificationWindow::Find();
  // AddMails refuses when the window is for another account or is closing; the mails then wait in
  // a batch like any others.
  if (open && !IsShowSubject() && open->AddMails(account, mails)) return;
  auto batch = std::ranges::find(pending_, account, &Batch::account);
  // A new account joins at the back, so accounts are announced in the order they came; more mail
  // for a waiting account keeps that account's place.
  if (batch == pending_.end()) batch = pending_.insert(batch, {.account = account});
  batch->mails.insert(batch->mails.end(), mails.begin(), mails.end());
  RemoveDuplicateMails(account, &batch->mails);
  Next(true);
}

void MailNotificationQueue::Next(bool slide_in) {
  // A batch that Check turns down, or whose window cannot be created, is dropped and the next one
  // tried. The loop therefore ends either with a popup showing or with nothing pending.
  while (!showing_ && !pending_.empty()) {
    const Batch batch = std::move(pending_.front());
    pending_.pop_front();
    showing_ = Check(batch) && ShowFloatWindow(batch, slide_in);
  }
}

bool MailNotificationQueue::Check(const Batch& batch) {
  const MainWindowBase* const window = GetMainWindow();
  if (!window || !cache::GetAccountMeta(batch.account)) {
    LOG(WARNING) << (window ? "Next: Account doesn't exist" : "Check: Main window doesn't exist");
    return false;
  }
  const WindowId handle = window->GetHandle();
  if (platform::GetActiveWindow() != handle || !platform::IsVisible(handle) ||
      platform::GetState(handle) == platform::WindowState::kMinimized) {
    return true;
  }
  // Another tab shows no mail at all, the view of all accounts shows those of any.
  if (!window->IsCurrentTab(kTabMail) || !window->GetMailPage()) return true;
  const int64_t shown_account = window->GetCurrentAccountId();
  // Zero or less stands for the view of all accounts, where the mail is already in sight; a
  // positive id is some other account, so a popup is wanted.
  if (shown_account != batch.account) return shown_account > 0;
  const std::string shown = window->GetCurrentMailbox().Id;
  // One mail outside the open mailbox is enough: with three new mails, two of them in the mailbox
  // on screen, the popup still comes and lists all three.
  return std::ranges::any_of(batch.mails, [&](const entity::MailMetaPtr& mail) { return mail->Mailbox != shown; });
}

bool MailNotificationQueue::ShowFloatWindow(const Batch& batch, bool slide_in) {
  auto* const window = new MailNotificationWindow(batch.account, batch.mails, IsShowSubject());
  if (!window->CreatePopup()) {
    LOG(ERROR) << "ShowFloatWindow: Xml file parse failed.";
    return false;
  }
  window->SetClosedCallback(weak_.Bind([this] { OnFloatWindowClosed(); }));
  window->ShowAtCorner(slide_in);
  return true;
}

void MailNotificationQueue::OnFloatWindowClosed() {
  // This must be cleared before Next, whose loop does nothing while it is set. If the setting was
  // turned off in the meantime, the waiting batches are dropped unseen.
  showing_ = false;
  if (!config::GetAppBool("NewMailFloatWindow")) pending_.clear();
  Next(false);
}

// What is opened or deleted from a popup is the mail as it is now, in the folder where it lies now.
void MailNotificationQueue::UpdateMails(const entity::MailMetas& changed) {
  // Next leaves nothing pending unless a popup is showing, so without one there is nothing to
  // update.
  if (!showing_) return;
  std::map<entity::MailKey, entity::MailMetaPtr> by_key;
  for (const entity::MailMetaPtr& mail : changed) by_key[mail->key()] = mail;
  ChangeMails([&](entity::MailMetas* mails) {
    bool any = false;
    for (entity::MailMetaPtr& mail : *mails) {
      const auto found = by_key.find(mail->key());
      if (found == by_key.end()) continue;
      mail = found->second;
      any = true;
    }
    return any;
  });
}

void MailNotificationQueue::ForgetMails(const std::vector<entity::MailKey>& deleted) {
  if (!showing_) return;
  const std::set<entity::MailKey> keys(deleted.begin(), deleted.end());
  ChangeMails([&](entity::MailMetas* mails) {
    return std::erase_if(*mails, [&](const entity::MailMetaPtr& mail) { return keys.contains(mail->key()); }) > 0;
  });
}

void MailNotificationQueue::ChangeMails(const std::function<bool(entity::MailMetas* mails)>& change) {
  for (Batch& batch : pending_) change(&batch.mails);
  // An emptied batch must not stay: Check can approve it without looking at its mails, and a popup
  // with none would follow.
  std::erase_if(pending_, [](const Batch& batch) { return batch.mails.empty(); });
  if (MailNotificationWindow* const open = MailNotificationWindow::Find()) open->ChangeMails(change);
}

}  // namespace ui
