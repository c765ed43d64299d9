#pragma once

#include <functional>
#include <tuple>

#include "model/notify/observers.h"
#include "platform/base/timer.h"

// The hub through which changes of the model reach windows and services: one list for each source of events. UI thread.
namespace notify {

// A list of which the hub has one.
template <class Kind, class AnObserver>
class SingleList : public NotificationList<AnObserver> {
 public:
  static Kind* GetList();
};

class AccountNotification : public SingleList<AccountNotification, AccountNotificationObserver> {
 public:
  enum Kind { kLoaded, kAdded, kRemoved, kVerified, kLoginFailed, kImported };
  void Invoke(int kind, const entity::AccountMeta& account);  // any other kind tells nobody
};

class MigrateNotification : public SingleList<MigrateNotification, MigrateNotificationObserver> {
 public:
  static constexpr int kFinishedState = 6;
  // These end the mark that an import runs: after the observers, and for the progress in a task of its own.
  void InvokeMigrateFinished(const shared::ErrorPtr& error);
  void InvokeMigrateProgress(int stage, const std::string& email, double fraction);
  std::function<void()> clear_running;  // set by the import
};

class TimeChangedNotification : public SingleList<TimeChangedNotification, TimeChangedNotificationObserver> {
 public:
  void NotifyTimeChanged();        // the system's time or zone was set
  void NotifyResumed();            // after sleep
  void StartDateChangedChecker();  // tells each new day, from the next local midnight on

 private:
  void CheckDate();
  platform::Timer midnight_;
  int64_t next_day_ = 0;
};

class ContactsNotification : public SingleList<ContactsNotification, ContactsNotificationObserver> {
 public:
  void NotifyContactViewChanged(const entity::ContactView& view);
  void BeginBatch() { in_batch_ = true; }
  void EndBatch();  // tells once that the changes have ended

 private:
  bool in_batch_ = false;
};

class AttachmentNotification : public SingleList<AttachmentNotification, AttachmentNotificationObserver> {};
class CalendarNotification : public SingleList<CalendarNotification, CalendarNotificationObserver> {};
class ClassificationNotification : public SingleList<ClassificationNotification, ClassificationNotificationObserver> {};
class CloudNotification : public SingleList<CloudNotification, CloudNotificationObserver> {};
class FolderNotification : public SingleList<FolderNotification, FolderNotificationObserver> {};
class MailNotification : public SingleList<MailNotification, MailNotificationObserver> {};
class MailQunNotification : public SingleList<MailQunNotification, MailQunNotificationObserver> {};
class MailReadViewNotification : public SingleList<MailReadViewNotification, MailReadViewNotificationObserver> {};
class PhotoNotification : public SingleList<PhotoNotification, PhotoNotificationObserver> {};
class ProxyNotification : public SingleList<ProxyNotification, ProxyNotificationObserver> {};
class SendNotification : public SingleList<SendNotification, SendNotificationObserver> {};
class SenderNameNotification : public SingleList<SenderNameNotification, SenderNameNotificationObserver> {};
class SwitchesNotification : public SingleList<SwitchesNotification, SwitchesNotificationObserver> {};
class MailExportNotification : public SingleList<MailExportNotification, MailExportNotificationObserver> {};
class MailImportNotification : public SingleList<MailImportNotification, MailImportNotificationObserver> {};
class SpellCheckNotification : public SingleList<SpellCheckNotification, SpellCheckNotificationObserver> {};

class CloudDataNotification : public NotificationList<CloudDataNotificationObserver> {};

class NotificationCenter {
 public:
  static NotificationCenter* GetInstance();  // not here: every file would build its twenty lists

  template <class Kind>
  Kind* Get() {
    return &std::get<Kind>(lists_);
  }
  CloudDataNotification* mail_templates(int kind) { return &templates_[kind == 1]; }  // 0 or 1
  CloudDataNotification* signatures() { return &signatures_; }

 private:
  std::tuple<AccountNotification, AttachmentNotification, CalendarNotification, ClassificationNotification,
             CloudNotification, ContactsNotification, FolderNotification, MailNotification, MailQunNotification,
             MailReadViewNotification, MigrateNotification, PhotoNotification, ProxyNotification, SendNotification,
             SenderNameNotification, SwitchesNotification, TimeChangedNotification, MailExportNotification,
             MailImportNotification, SpellCheckNotification>
      lists_;
  CloudDataNotification templates_[2], signatures_;
};

template <class Kind, class AnObserver>
Kind* SingleList<Kind, AnObserver>::GetList() {
  return NotificationCenter::GetInstance()->Get<Kind>();
}

}  // namespace notify
