#pragma once

// New mail goes to MailNotificationQueue, which shows one account at a time, and on a locked client only a number.
// Saved files are opened through shared::win::ShellOpenFile alone, which never runs one.

#include <cstdint>
#include <deque>
#include <functional>
#include <vector>

#include "entity/mail_meta.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace ui {

// Announces new mails that the user cannot see in the main window: one popup at a time, for one account, while the
// mails of the others wait. UI thread.
class MailNotificationQueue {
 public:
  static MailNotificationQueue* GetInstance() { return platform::Lazy<MailNotificationQueue>::Get(); }

  void Push(int64_t account, const entity::MailMetas& mails);
  bool HasPending() const { return !pending_.empty(); }
  static bool IsShowSubject();  // else only the number of mails: by the user's wish, or because the client is locked

 private:
  friend class platform::Lazy<MailNotificationQueue>;
  struct Batch {
    int64_t account = 0;
    entity::MailMetas mails;
  };

  MailNotificationQueue();
  void Next(bool slide_in);
  static bool Check(const Batch& batch);  // a popup is wanted
  bool ShowFloatWindow(const Batch& batch, bool slide_in);
  void OnFloatWindowClosed();
  void UpdateMails(const entity::MailMetas& mails);
  void ForgetMails(const std::vector<entity::MailKey>& mails);
  void ChangeMails(const std::function<bool(entity::MailMetas* mails)>& change);  // waiting and shown ones

  bool showing_ = false;
  std::deque<Batch> pending_;  // at most one for each account
  notify::MailNotificationDelegate mail_events_;
  platform::WeakBinder weak_;
};

}  // namespace ui
