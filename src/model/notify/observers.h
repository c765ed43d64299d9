#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/account.h"
#include "entity/mail_meta.h"
#include "model/notify/contact_records.h"
#include "model/notify/notification_list.h"
#include "shared/error.h"

namespace ical {
struct Alert;
}

namespace entity {
struct ContactView;
struct Mailbox;
struct QunProfile;
}  // namespace entity

namespace qx {
struct FolderOperationInfo;
struct SendMailResult;
}  // namespace qx

// One interface for each source of events. An observer overrides what it needs and adds itself to the list of that name
// in the notification hub; everything happens on the UI thread.
namespace notify {

class AccountNotificationObserver {
 public:
  virtual ~AccountNotificationObserver() = default;
  virtual void OnAccountLoaded(const entity::AccountMeta& account) {}  // at the start, once for each
  virtual void OnAccountAdded(const entity::AccountMeta& account) {}
  virtual void OnAccountChanged(const entity::AccountMeta& account) {}  // a removal tells it, before OnAccountRemoved
  virtual void OnAccountRemoved(const entity::AccountMeta& account) {}
  virtual void OnAccountVerified(const entity::AccountMeta& account) {}  // its login works again
  virtual void OnAccountLoginFailed(const entity::AccountMeta& account) {}
  virtual void OnAccountImportLoginFailed(const entity::AccountMeta& account) {}  // an import wants a new login
  virtual void OnAccountImported(const entity::AccountMeta& account) {}
};

class AttachmentNotificationObserver {
 public:
  virtual ~AttachmentNotificationObserver() = default;
  virtual void OnAttachmentStates(int64_t account, int64_t mail, const std::vector<std::pair<int64_t, int>>& states) {
  }  // attachment id; 0 not here, 1 here, 2 being fetched, 3 failed
  virtual void OnAttachmentSaved(int64_t account, int64_t mail, int64_t attachment, const std::string& path) {
  }  // to a file of the user; ids 0: from a page
  virtual void OnAttachmentSaveFailed(int64_t account, int64_t mail, int64_t attachment, const std::string& path) {}
};

class CalendarNotificationObserver {
 public:
  virtual ~CalendarNotificationObserver() = default;
  virtual void OnCalendarRemoved(int64_t calendar) {}
  virtual void OnEventRemoved(int64_t event) {}
  // All reminders that ring now and that the user has neither closed nor put off; so a list takes the place of the
  // last.
  virtual void OnAlertsDue(const std::vector<ical::Alert>& alerts) {}
  virtual void OnCalendarsSynced(int64_t account, const shared::ErrorPtr& error) {}  // the store may have changed
};

class ClassificationNotificationObserver {
 public:
  virtual ~ClassificationNotificationObserver() = default;
  virtual void OnClassificationChanged(int64_t account) {}
};

// Mail templates and signatures that a cloud account keeps.
class CloudDataNotificationObserver {
 public:
  virtual ~CloudDataNotificationObserver() = default;
  virtual void OnReloaded() {}
  virtual void OnCreated(const std::vector<std::string>& ids, int count) {}
  virtual void OnUpdated(const std::vector<std::string>& ids, int count) {}
  virtual void OnDeleted(const std::vector<std::string>& ids, int count) {}
};

// The product's own account.
class CloudNotificationObserver {
 public:
  virtual ~CloudNotificationObserver() = default;
  virtual void OnCloudDataChanged() {}  // name, picture, profile
  virtual void OnCloudBindingsChanged() {}
  virtual void OnAccountNameChanged(int64_t account) {}
  virtual void OnAccountTemplatesChanged(int64_t account) {}
  virtual void OnAccountSignatureChanged(int64_t account) {}
  virtual void OnRelatedEmailsRemoved(const std::vector<std::string>& emails) {}
  virtual void OnCloudTokenExpired() {}
  virtual void OnCloudPushed() {}  // nobody tells it yet
  virtual void OnCloudSynced() {}  // nobody tells it yet
  virtual void OnCloudLoginChanged(bool logged_in) {}
};

class ContactsNotificationObserver {
 public:
  virtual ~ContactsNotificationObserver() = default;
  virtual void OnContactViewsAdded(const std::vector<entity::ContactView>& views) {}
  virtual void OnContactViewChanged(const entity::ContactView& view) {}
  virtual void OnContactViewsChangeEnd() {}  // after one change, or after a batch of them
  virtual void OnContactViewsRemoved(const std::vector<entity::ContactView>& views) {}
  virtual void OnContactsAdded(const qx::ContactInfos& contacts) {}
  virtual void OnContactChanged(const qx::ContactInfoPtr& contact) {}
  virtual void OnContactsRemoved(const qx::ContactInfos& contacts) {}
  virtual void OnGroupsAdded(const qx::GroupInfos& groups) {}
  virtual void OnGroupChanged(const qx::GroupInfoPtr& group) {}
  virtual void OnGroupsRemoved(const qx::GroupInfos& groups) {}
  virtual void OnContactsChanged() {}
  virtual void OnGroupsChanged() {}
};

class FolderNotificationObserver {
 public:
  virtual ~FolderNotificationObserver() = default;
  virtual void OnFolderCreated(const entity::AccountMeta& account, const qx::FolderOperationInfo& reference,
                               const qx::FolderOperationInfo& created) {}
  virtual void OnFolderUpdated(const entity::AccountMeta& account, const qx::FolderOperationInfo& before,
                               const qx::FolderOperationInfo& after) {}
  virtual void OnFolderDeleted(const entity::AccountMeta& account, const qx::FolderOperationInfo& folder) {}
  virtual void OnFolderListKnown(const entity::AccountKey& account) {}
  virtual void OnMailboxesChanged(int64_t account, const std::vector<std::string>& added,
                                  const std::vector<std::string>& removed) {}
};

class MailNotificationObserver {
 public:
  virtual ~MailNotificationObserver() = default;
  // Added or changed. conversations: the other stored mails of theirs, in whatever folder; null: nobody has read them.
  virtual void OnMailsUpdated(int64_t account, const entity::MailMetas& mails, const entity::MailMetas* conversations) {
  }
  virtual void OnMailMetasChanged(const entity::MailMetas& mails) {}
  virtual void OnMailMetaChanged(const entity::MailMetaPtr& mail) {}
  virtual void OnMailsDeleted(const std::vector<entity::MailKey>& mails) {}
  virtual void OnMailsMoved(const entity::MailMetas& mails) {}    // with their new mailbox
  virtual void OnMailsRemoved(const entity::MailMetas& mails) {}  // from the mailbox that they name
  virtual void OnAttachmentsAdded(const entity::MailKey& mail) {}
  virtual void OnMailPending(const entity::MailKey& mail) {}  // a change of it waits for the server, or no longer
  virtual void OnUnreadCountChanged(const entity::Mailbox& mailbox, int count) {}
  virtual void OnPromotionListChanged(int64_t account) {}
  virtual void OnTopicIdChanged(const entity::MailMetaPtr& mail) {}
  virtual void OnNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails) {}
  virtual void OnRemindNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails) {
  }  // of a mailbox that reminds
  virtual void OnCloseSysFakeChanged(const entity::MailKey& mail, bool closed) {}
  virtual void OnMailContentChanged(const entity::MailKey& mail) {}
  virtual void OnMailRecalled(const entity::MailKey& mail) {}
  virtual void OnMailManageRulesChanged(int64_t account) {}
  virtual void OnMailsReloaded(int64_t account) {}
};

// Mail groups.
class MailQunNotificationObserver {
 public:
  virtual ~MailQunNotificationObserver() = default;
  virtual void OnQunListChanged() {}
  virtual void OnQunDropped(const std::string& address) {}
  virtual void OnQunCreated(const entity::QunProfile& profile) {}
  virtual void OnQunLeft(const std::string& address) {}
  virtual void OnQunProfileChanged(const std::string& address) {}
  virtual void OnQunMembersChanged(const std::string& address) {}
};

class MailReadViewNotificationObserver {
 public:
  virtual ~MailReadViewNotificationObserver() = default;
  virtual void OnReadViewEvent(int64_t account, int64_t mail, int kind, const std::string& json) {
  }  // 1 meeting, 2 read receipt, 3 recall
};

// The import from the earlier product.
class MigrateNotificationObserver {
 public:
  virtual ~MigrateNotificationObserver() = default;
  virtual void OnMigrateFinished(const shared::ErrorPtr& error) {}
  // What the user wants done about the account that stopped the import.
  virtual void OnReverifyAccount(int64_t account) {}
  virtual void OnIgnoreInvalidAccount(int64_t account) {}
  // fraction: how much of the stage was done since the last report.
  virtual void OnMigrateProgress(int stage, const std::string& email, double fraction) {}
};

// An empty path: there is none, or the download failed.
class PhotoNotificationObserver {
 public:
  virtual ~PhotoNotificationObserver() = default;
  virtual void OnImageReady(const std::string& url, const std::string& path) {}
  virtual void OnPhotoRequested(bool is_new, const std::string& address, const std::string& path) {}
  virtual void OnPhotoLoaded(bool not_found, const std::string& address, const std::string& path) {}
  virtual void OnPhotoReady(const std::string& address, const std::string& path) {}
  virtual void OnMerchPhotoQueried(bool is_new, const std::string& merchant, const std::string& path) {}
  virtual void OnMerchPhotoReady(const std::string& merchant, const std::string& path) {}
  virtual void OnPhotoChanged(const std::string& address) {}
  virtual void OnPhotoInfoUpdated(const std::string& address, const std::string& large_url, const std::string& url) {}
};

class ProxyNotificationObserver {
 public:
  virtual ~ProxyNotificationObserver() = default;
  virtual void OnProxyConnected() {}
  virtual void OnProxyDisconnected() {}
  virtual void OnCustomProxyChanged(bool has_proxy) {}
};

class SendNotificationObserver {
 public:
  virtual ~SendNotificationObserver() = default;
  virtual void OnSendStatusChanged(int64_t account, int64_t mail, int status) {}
  virtual void OnSendProgress(int64_t current, int64_t total, int64_t percent) {}
  virtual void OnSendReport(const std::vector<qx::SendMailResult>& results) {}  // the queue of an account is empty
};

class SenderNameNotificationObserver {
 public:
  virtual ~SenderNameNotificationObserver() = default;
  virtual void OnSenderNameChanged(int64_t account, const std::string& address, const std::string& name) {}
};

class SwitchesNotificationObserver {
 public:
  virtual ~SwitchesNotificationObserver() = default;
  virtual void OnShowMailPhotoChanged(bool on) {}
};

class TimeChangedNotificationObserver {
 public:
  virtual ~TimeChangedNotificationObserver() = default;
  virtual void OnTimeChanged() {}
  virtual void OnDateChanged() {}
  virtual void OnResumed() {}
};

class MailExportNotificationObserver {
 public:
  virtual ~MailExportNotificationObserver() = default;
  virtual void OnMailExportStarted(int32_t total) {}
  virtual void OnMailExportProgress(int32_t total, int32_t done, int32_t failed) {}
  virtual void OnMailExportCanceled(int32_t total, int32_t done, int32_t failed) {}
  virtual void OnMailExportFinished(int32_t total, int32_t done, int32_t failed) {}
};

class MailImportNotificationObserver {
 public:
  virtual ~MailImportNotificationObserver() = default;
  virtual void OnMailUploaded(const entity::AccountMeta& account, const std::string& mailbox) {}
  virtual void OnMailImported(const entity::AccountMeta& account, const std::string& mailbox,
                              const entity::MailMetas& mails) {}
};

class SpellCheckNotificationObserver {
 public:
  virtual ~SpellCheckNotificationObserver() = default;
  virtual void OnSpellCheckChanged(bool on) {}
};

}  // namespace notify
