#pragma once

#include <cstdint>
#include <functional>

#include "engine/lock/app_locker.h"
#include "entity/mail_meta.h"
#include "ui/popups/mail_notification_item.h"
#include "ui/popups/notification_target.h"
#include "ui/toast/corner_popup.h"

namespace ui {

class ListBox;

// The new mails of one account: the newest three with sender and subject, or only their number. It waits for a user who
// is away. Only the number is ever seen on a locked client.
class MailNotificationWindow final : public CornerPopup, private qx::AppLockerObserver {
 public:
  static constexpr char kClassName[] = "MailNotificationWindow";
  static MailNotificationWindow* Find();  // null: none is open

  MailNotificationWindow(int64_t account, entity::MailMetas mails, bool with_subject);
  ~MailNotificationWindow() override;

  void SetClosedCallback(std::function<void()> closed) { closed_ = std::move(closed); }  // runs in a task
  // Counts them in. False: it lists subjects, is for another account, or is going.
  bool AddMails(int64_t account, const entity::MailMetas& mails);
  // `change` answers whether it has changed something. Without mails the window closes.
  void ChangeMails(const std::function<bool(entity::MailMetas* mails)>& change);
  NotificationTarget BuildOpenTarget() const;
  bool CanAutoClose() const override;

  std::string GetWindowClassName() const override { return kClassName; }
  std::string GetSkinFolder() const override { return "mail_notification_window"; }
  std::string GetSkinFile() const override { return "mail_notification_window.xml"; }
  bool IsShownWhenLocked() const override { return !with_subject_; }

 private:
  void InitWindow() override;
  void OnFinalMessage() override;
  void OnAppLocked() override;

  void SetMails();
  MailNotificationItem* AddItem();
  void MarkShown();
  void OnItemAction(int64_t mail, MailNotificationItem::Action action);
  bool OpenTarget();

  const int64_t account_;
  entity::MailMetas mails_;
  bool with_subject_;
  std::function<void()> closed_;
  ListBox* list_ = nullptr;
  // Since when it waits to be seen, and where the pointer was then.
  int64_t shown_ticks_ = 0;
  Point shown_pointer_;
};

}  // namespace ui
