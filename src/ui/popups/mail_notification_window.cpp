/*
 * Shows the new mail of one account in a corner popup, as rows with subjects or as a single
 * number, and carries out what the user clicks. mails_ is the one source for the rows, the count
 * and the target to open, so whatever changes it calls SetMails to rebuild the list or destroys
 * the window when nothing is left. Locking the client switches with_subject_ off, and nothing here
 * turns it on again. MarkShown notes when and where the wait began, and CanAutoClose compares the
 * user's later activity with that.
 */
#include "ui/popups/mail_notification_window.h"

#include <algorithm>

#include "engine/uplink/sync_mail.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/list_box.h"
#include "ui/framework/string_util.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/popups/mail_notification_queue.h"
#include "ui/tray/tray_icon.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr size_t kMostRows = 3;
constexpr int64_t kStayMs = 5000;

void MoveToDeleted(const entity::MailMetaPtr& mail) {
  FindTrash(mail->account_id, [mail](const std::string& trash) {
    MailOperationScheduler::GetInstance()->SetOperation(
        std::make_unique<MailOperationMove>(entity::MailMetas{mail}, trash, true));
  });
}

}  // namespace

MailNotificationWindow* MailNotificationWindow::Find() {
  return WindowsManager::GetInstance()->FindWindow<MailNotificationWindow>(kClassName);
}

MailNotificationWindow::MailNotificationWindow(int64_t account, entity::MailMetas mails, bool with_subject)
    : account_(account), mails_(std::move(mails)), with_subject_(with_subject) {
  SetWindowId(kClassName);
  CloseOnAccountEvent(account);
  // SetMails lists mails from the front, so this order decides which three get a row.
  qx::MailUtil::SortMailsByDate(&mails_, true);
  // The destructor takes the observer off again, so the locker does not keep a pointer to a dead
  // window.
  qx::AppLocker::GetInstance()->AddObserver(this);
}

MailNotificationWindow::~MailNotificationWindow() {
  qx::AppLocker::GetInstance()->RemoveObserver(this);
}

void MailNotificationWindow::InitWindow() {
  list_ = FindControl<ListBox>("mail_list");
  FindControl("btn_total_mails")->AttachClick([this](const EventArgs&) { return OpenTarget(); });
  SetMails();
  MarkShown();
  StartCheckMouse(kStayMs);
}

void MailNotificationWindow::OnFinalMessage() {
  // The callback makes the queue open its next popup, so it is posted to run after this window's
  // final message has been handled.
  if (closed_) shared::PostTask(shared::QX_MAIN, closed_);
  CornerPopup::OnFinalMessage();
}

// The lock hides every window. This one comes back with the number, for the user who is away.
void MailNotificationWindow::OnAppLocked() {
  // This comes first: SetMails then builds the number instead of the rows, and IsShownWhenLocked
  // answers true by the time the window is shown again.
  with_subject_ = false;
  // The constructor already registers for the lock, so the notice can arrive before InitWindow has
  // found the list.
  if (!list_) return;
  SetMails();
  shared::PostTask(shared::QX_MAIN, ToWeakCallback([this] { ShowAtCorner(); }));
}

// What it shows.

bool MailNotificationWindow::AddMails(int64_t account, const entity::MailMetas& mails) {
  if (with_subject_ || account != account_ || IsClosing()) return false;
  mails_.insert(mails_.end(), mails.begin(), mails.end());
  RemoveDuplicateMails(account_, &mails_);
  SetMails();
  // Mail that has just been counted in has not been seen, so the wait for the user starts over.
  MarkShown();
  return true;
}

void MailNotificationWindow::ChangeMails(const std::function<bool(entity::MailMetas* mails)>& change) {
  // If nothing of this window was touched, its rows stay as they are; a rebuild would replace them
  // for no gain.
  if (!change(&mails_)) return;
  if (mails_.empty()) return Destroy();
  SetMails();
  MoveToCorner();
}

void MailNotificationWindow::SetMails() {
  list_->RemoveAll();
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
  const bool names_account = with_subject_ && account && cache::GetAccountCount() > 1;
  FindControl<Label>("title")->SetText(names_account ? account->email : GetStringById("STRID_NOTIFICATION_TITLE"));
  // With five mails the window has three rows and a button that counts all five; with three or
  // fewer the rows say it all.
  FindControl("box_total_mails")->SetVisible(with_subject_ && mails_.size() > kMostRows);
  if (!with_subject_) return AddItem()->SetMailCount(mails_.size());

  FindControl<Button>("btn_total_mails")
      ->SetText(FormatString(GetStringById("STRID_NOTIFICATION_NEW_MAILS_COUNT"), mails_.size()));
  for (size_t i = 0; i < std::min(mails_.size(), kMostRows); ++i) {
    // The row remembers the mail's id and not its index, since mails_ can shrink or be replaced
    // between the building of the row and the click.
    const auto act = [this, id = mails_[i]->LocalId](MailNotificationItem::Action action) { OnItemAction(id, action); };
    AddItem()->SetMail(*mails_[i], ToWeakCallback(act));
  }
}

MailNotificationItem* MailNotificationWindow::AddItem() {
  auto* const item = new MailNotificationItem;
  list_->Add(item);
  item->AttachClick([this](const EventArgs&) { return OpenTarget(); });
  return item;
}

// How long it stays.

void MailNotificationWindow::MarkShown() {
  shown_ticks_ = platform::TicksMs();
  shown_pointer_ = platform::GetCursorPosition();
  RestartStay();
}

// Not every desktop tells of input to other programs; a pointer that has moved is a user, too.
bool MailNotificationWindow::CanAutoClose() const {
  // Now less the idle time is the moment of the last input. Shown at 10000 and asked at 16000, an
  // idle time of 2000 puts the input at 14000, so it may close; an idle time of 9000 puts it at
  // 7000, before the popup, so it stays. Waiting batches end the wait in any case, or one unseen
  // popup would hold up the rest.
  return MailNotificationQueue::GetInstance()->HasPending() || platform::GetCursorPosition() != shown_pointer_ ||
         platform::TicksMs() - platform::GetIdleMs() > shown_ticks_;
}

// What the user does.

void MailNotificationWindow::OnItemAction(int64_t id, MailNotificationItem::Action action) {
  const auto found = std::ranges::find(mails_, id, &entity::MailMeta::LocalId);
  // The click arrives by way of a task, so by now the mail may have left the list or the lock may
  // have reduced the window to a number; either way the click is dropped.
  if (found == mails_.end() || !with_subject_) return;
  // This copy keeps the mail alive after it is erased from mails_; what follows the erasing uses
  // only locals and the parameter, no members.
  const entity::MailMetaPtr mail = *found;
  ChangeMails([&](entity::MailMetas* mails) { return std::erase(*mails, mail) > 0; });  // the window may be gone now
  if (action == MailNotificationItem::kMarkRead) {
    qx::SyncMail::MarkRead({mail});
    qx::Statistics::IncreaseCount("op_mail_notify_mark_read");
  } else {
    MoveToDeleted(mail);
    qx::Statistics::IncreaseCount("op_mail_notify_mark_delete");
  }
}

NotificationTarget MailNotificationWindow::BuildOpenTarget() const {
  NotificationTarget target{.account = account_};
  // Mails spread over several mailboxes have no common place to lead to, so the target names the
  // account alone and keeps its default kind.
  if (!GetMailSelectionScope(mails_).one_mailbox) return target;
  const bool opens_mail = mails_.size() == 1;
  target.kind = opens_mail ? NotificationTarget::kOpenMail : NotificationTarget::kSelectMail;
  target.mailbox = mails_[0]->Mailbox;
  if (mails_.size() == 1) target.mail = mails_[0];
  return target;
}

bool MailNotificationWindow::OpenTarget() {
  // The fade takes a while and the rows can still be clicked; a second click must not open the
  // target again.
  if (IsClosing()) return false;
  FadeAway();
  OpenNotificationTarget(BuildOpenTarget());
  GetTrayIcon()->SetState(TrayIcon::kNormal);
  return false;
}

}  // namespace ui
