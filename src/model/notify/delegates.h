/*
 * Ties membership in an observer list to the lifetime of an object, whose inherited std::function
 * members are the handlers. A delegate joins its list on construction, before a handler is set,
 * which works because the list skips empty functions. Adding and removing check for QX_MAIN, so
 * delegates are created and destroyed on that thread. The template finds its list in the hub by
 * type; cloud data has three lists of one type, so its delegate is handed the list.
 */
#pragma once

#include <functional>

#include "model/notify/notification_center.h"

// How windows and services hear of events: a delegate is in the list of its source for as long as it lives.
//   mails_.OnMailsMoved = [this](const entity::MailMetas& mails) { … };
namespace notify {

template <class List>
class Delegate : public List::Observer {
 public:
  Delegate() { List::GetList()->AddObserver(this); }
  // Runs before the inherited functions are destroyed, so the list has let go of them by then.
  ~Delegate() { List::GetList()->RemoveObserver(this); }
  // A copy would not have been added to the list, yet its destructor would remove it.
  Delegate(const Delegate&) = delete;
};

class AccountNotificationDelegate final : public Delegate<AccountNotification> {};
class AttachmentNotificationDelegate final : public Delegate<AttachmentNotification> {};
class CalendarNotificationDelegate final : public Delegate<CalendarNotification> {};
class ClassificationNotificationDelegate final : public Delegate<ClassificationNotification> {};
class CloudNotificationDelegate final : public Delegate<CloudNotification> {};
class ContactsNotificationDelegate final : public Delegate<ContactsNotification> {};
class FolderNotificationDelegate final : public Delegate<FolderNotification> {};
class MailNotificationDelegate final : public Delegate<MailNotification> {};
class MailQunNotificationDelegate final : public Delegate<MailQunNotification> {};
class MailReadViewNotificationDelegate final : public Delegate<MailReadViewNotification> {};
class MigrateNotificationDelegate final : public Delegate<MigrateNotification> {};
class PhotoNotificationDelegate final : public Delegate<PhotoNotification> {};
class ProxyNotificationDelegate final : public Delegate<ProxyNotification> {};
class SendNotificationDelegate final : public Delegate<SendNotification> {};
class SenderNameNotificationDelegate final : public Delegate<SenderNameNotification> {};
class SwitchesNotificationDelegate final : public Delegate<SwitchesNotification> {};
class TimeChangedNotificationDelegate final : public Delegate<TimeChangedNotification> {};
class MailExportNotificationDelegate final : public Delegate<MailExportNotification> {};
class MailImportNotificationDelegate final : public Delegate<MailImportNotification> {};
class SpellCheckNotificationDelegate final : public Delegate<SpellCheckNotification> {};

// Of signatures, or of mail templates of one kind.
class CloudDataDelegate final : public CloudDataNotificationObserver {
 public:
  // `list` must not be null and must outlive the delegate, since the destructor calls it again.
  explicit CloudDataDelegate(CloudDataNotification* list) : list_(list) { list->AddObserver(this); }
  ~CloudDataDelegate() { list_->RemoveObserver(this); }
  CloudDataDelegate(const CloudDataDelegate&) = delete;

  // Replaces all four handlers and drops ids and count. `changed` must not be empty: the lambdas
  // would still count as set, and throw when called.
  void SetChanged(const std::function<void()>& changed) {  // in whatever way
    OnReloaded = changed;
    OnCreated = OnUpdated = OnDeleted = [changed](const std::vector<std::string>&, int) { changed(); };
  }

 private:
  CloudDataNotification* const list_;
};

}  // namespace notify
