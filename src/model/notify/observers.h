#pragma once

#include <cstdint>
#include <functional>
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

// The events, by their source; a new one is one line here. Who wants to hear of them has a delegate of the source
// (delegates.h) and sets the functions of those that matter to him; who tells of one names it:
//   notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsMoved, mails);
// UI thread.
namespace notify {

struct AccountNotificationObserver {
  std::function<void(const entity::AccountMeta& account)> OnAccountLoaded;  // at the start, once for each
  std::function<void(const entity::AccountMeta& account)> OnAccountAdded;
  std::function<void(const entity::AccountMeta& account)> OnAccountRemoved;
  std::function<void(const entity::AccountMeta& account)> OnAccountVerified;  // its login works again
  std::function<void(const entity::AccountMeta& account)> OnAccountLoginFailed;
  std::function<void(const entity::AccountMeta& account)> OnAccountImported;
};

struct AttachmentNotificationObserver {
  // Attachment id; 0 not here, 1 here, 2 being fetched, 3 failed.
  std::function<void(int64_t account, int64_t mail, const std::vector<std::pair<int64_t, int>>& states)>
      OnAttachmentStates;
  // To a file of the user; ids 0: from a page.
  std::function<void(int64_t account, int64_t mail, int64_t attachment, const std::string& path)> OnAttachmentSaved;
  std::function<void(int64_t account, int64_t mail, int64_t attachment, const std::string& path)>
      OnAttachmentSaveFailed;
};

struct CalendarNotificationObserver {
  std::function<void(int64_t calendar)> OnCalendarRemoved;
  std::function<void(int64_t event)> OnEventRemoved;
  // All reminders that ring now and that the user has neither closed nor put off; so a list takes the place of the
  // last.
  std::function<void(const std::vector<ical::Alert>& alerts)> OnAlertsDue;
  std::function<void(int64_t account, const shared::ErrorPtr& error)> OnCalendarsSynced;  // the store may have changed
};

struct ClassificationNotificationObserver {
  std::function<void(int64_t account)> OnClassificationChanged;
};

// Mail templates and signatures that a cloud account keeps.
struct CloudDataNotificationObserver {
  std::function<void()> OnReloaded;
  std::function<void(const std::vector<std::string>& ids, int count)> OnCreated;
  std::function<void(const std::vector<std::string>& ids, int count)> OnUpdated;
  std::function<void(const std::vector<std::string>& ids, int count)> OnDeleted;
};

// The product's own account.
struct CloudNotificationObserver {
  std::function<void()> OnCloudDataChanged;  // name, picture, profile
  std::function<void()> OnCloudBindingsChanged;
  std::function<void(int64_t account)> OnAccountNameChanged;
  std::function<void(int64_t account)> OnAccountTemplatesChanged;
  std::function<void(int64_t account)> OnAccountSignatureChanged;
  std::function<void(const std::vector<std::string>& emails)> OnRelatedEmailsRemoved;
  std::function<void()> OnCloudTokenExpired;
  std::function<void(bool logged_in)> OnCloudLoginChanged;
};

struct ContactsNotificationObserver {
  std::function<void(const std::vector<entity::ContactView>& views)> OnContactViewsAdded;
  std::function<void(const entity::ContactView& view)> OnContactViewChanged;
  std::function<void()> OnContactViewsChangeEnd;  // after one change, or after a batch of them
  std::function<void(const std::vector<entity::ContactView>& views)> OnContactViewsRemoved;
  std::function<void(const qx::ContactInfos& contacts)> OnContactsAdded;
  std::function<void(const qx::ContactInfoPtr& contact)> OnContactChanged;
  std::function<void(const qx::ContactInfos& contacts)> OnContactsRemoved;
  std::function<void(const qx::GroupInfos& groups)> OnGroupsAdded;
  std::function<void(const qx::GroupInfoPtr& group)> OnGroupChanged;
  std::function<void(const qx::GroupInfos& groups)> OnGroupsRemoved;
  std::function<void()> OnContactsChanged;
};

struct FolderNotificationObserver {
  std::function<void(const entity::AccountMeta& account, const qx::FolderOperationInfo& reference,
                     const qx::FolderOperationInfo& created)>
      OnFolderCreated;
  std::function<void(const entity::AccountMeta& account, const qx::FolderOperationInfo& before,
                     const qx::FolderOperationInfo& after)>
      OnFolderUpdated;
  std::function<void(int64_t account, const std::vector<std::string>& added, const std::vector<std::string>& removed)>
      OnMailboxesChanged;
};

struct MailNotificationObserver {
  // Added or changed. conversations: the other stored mails of theirs, in whatever folder; null: nobody has read them.
  std::function<void(int64_t account, const entity::MailMetas& mails, const entity::MailMetas* conversations)>
      OnMailsUpdated;
  std::function<void(const entity::MailMetas& mails)> OnMailMetasChanged;
  std::function<void(const entity::MailMetaPtr& mail)> OnMailMetaChanged;
  std::function<void(const std::vector<entity::MailKey>& mails)> OnMailsDeleted;
  std::function<void(const entity::MailMetas& mails)> OnMailsMoved;  // with their new mailbox
  std::function<void(const entity::MailKey& mail)> OnMailPending;  // a change of it waits for the server, or no longer
  std::function<void(const entity::Mailbox& mailbox, int count)> OnUnreadCountChanged;
  std::function<void(int64_t account)> OnPromotionListChanged;
  std::function<void(const entity::MailMetaPtr& mail)> OnTopicIdChanged;  // its text told of another conversation
  std::function<void(const entity::Mailbox& mailbox, const entity::MailMetas& mails)> OnNewMails;
  std::function<void(const entity::MailKey& mail, bool closed)> OnCloseSysFakeChanged;
  std::function<void(int64_t account)> OnMailManageRulesChanged;
};

// Mail groups.
struct MailQunNotificationObserver {
  std::function<void()> OnQunListChanged;
  std::function<void(const std::string& address)> OnQunDropped;
  std::function<void(const entity::QunProfile& profile)> OnQunCreated;
  std::function<void(const std::string& address)> OnQunLeft;
  std::function<void(const std::string& address)> OnQunProfileChanged;
  std::function<void(const std::string& address)> OnQunMembersChanged;
};

struct MailReadViewNotificationObserver {
  // 1 meeting, 2 read receipt, 3 recall.
  std::function<void(int64_t account, int64_t mail, int kind, const std::string& json)> OnReadViewEvent;
};

// The import from the earlier product.
struct MigrateNotificationObserver {
  std::function<void(const shared::ErrorPtr& error)> OnMigrateFinished;
  // What the user wants done about the account that stopped the import.
  std::function<void(int64_t account)> OnReverifyAccount;
  std::function<void(int64_t account)> OnIgnoreInvalidAccount;
  // fraction: how much of the stage was done since the last report.
  std::function<void(int stage, const std::string& email, double fraction)> OnMigrateProgress;
};

// An empty path: there is none, or the download failed.
struct PhotoNotificationObserver {
  std::function<void(const std::string& url, const std::string& path)> OnImageReady;
  std::function<void(bool is_new, const std::string& address, const std::string& path)> OnPhotoRequested;
  std::function<void(bool not_found, const std::string& address, const std::string& path)> OnPhotoLoaded;
  std::function<void(const std::string& address, const std::string& path)> OnPhotoReady;
  std::function<void(bool is_new, const std::string& merchant, const std::string& path)> OnMerchPhotoQueried;
  std::function<void(const std::string& merchant, const std::string& path)> OnMerchPhotoReady;
  std::function<void(const std::string& address)> OnPhotoChanged;
};

struct ProxyNotificationObserver {
  std::function<void()> OnProxyConnected;
  std::function<void()> OnProxyDisconnected;
  std::function<void(bool has_proxy)> OnCustomProxyChanged;
};

struct SendNotificationObserver {
  std::function<void(int64_t account, int64_t mail, int status)> OnSendStatusChanged;
  std::function<void(int64_t current, int64_t total, int64_t percent)> OnSendProgress;
  std::function<void(const std::vector<qx::SendMailResult>& results)> OnSendReport;  // the queue of an account is empty
};

struct SenderNameNotificationObserver {
  std::function<void(int64_t account, const std::string& address, const std::string& name)> OnSenderNameChanged;
};

struct SwitchesNotificationObserver {
  std::function<void(bool on)> OnShowMailPhotoChanged;
};

struct TimeChangedNotificationObserver {
  std::function<void()> OnTimeChanged;
  std::function<void()> OnDateChanged;
  std::function<void()> OnResumed;
};

struct MailExportNotificationObserver {
  std::function<void(int32_t total)> OnMailExportStarted;
  std::function<void(int32_t total, int32_t done, int32_t failed)> OnMailExportProgress;
  std::function<void(int32_t total, int32_t done, int32_t failed)> OnMailExportCanceled;
  std::function<void(int32_t total, int32_t done, int32_t failed)> OnMailExportFinished;
};

struct MailImportNotificationObserver {
  std::function<void(const entity::AccountMeta& account, const std::string& mailbox)> OnMailUploaded;
  std::function<void(const entity::AccountMeta& account, const std::string& mailbox, const entity::MailMetas& mails)>
      OnMailImported;
};

struct SpellCheckNotificationObserver {
  std::function<void(bool on)> OnSpellCheckChanged;
};

}  // namespace notify
