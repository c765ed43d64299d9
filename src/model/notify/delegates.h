#pragma once

#include <functional>
#include <utility>

#include "model/notify/notification_center.h"

// Observers for who wants a callback for some events instead of a class: each adds itself to its list when it is made
// and leaves it when it goes. A window owns its delegates. A callback that is not set ignores its event.
namespace notify {

template <class Kind>
class Delegate : public Kind::Observer {
 public:
  Delegate() { Kind::GetList()->AddObserver(this); }
  ~Delegate() override { Kind::GetList()->RemoveObserver(this); }
  Delegate(const Delegate&) = delete;

 protected:
  // A copy runs: it may replace itself or delete the delegate.
  template <class Callback, class... Args>
  static void Run(Callback callback, Args&&... args) {
    if (callback) callback(std::forward<Args>(args)...);
  }
};

class AccountNotificationDelegate final : public Delegate<AccountNotification> {
 public:
  std::function<void(const entity::AccountMeta&)> account_loaded;
  std::function<void(const entity::AccountMeta&)> account_added;
  std::function<void(const entity::AccountMeta&)> account_changed;
  std::function<void(const entity::AccountMeta&)> account_removed;
  std::function<void(const entity::AccountMeta&)> account_verified;
  std::function<void(const entity::AccountMeta&)> account_login_failed;
  std::function<void(const entity::AccountMeta&)> account_import_login_failed;
  std::function<void(const entity::AccountMeta&)> account_imported;

 private:
  void OnAccountLoaded(const entity::AccountMeta& account) override { Run(account_loaded, account); }
  void OnAccountAdded(const entity::AccountMeta& account) override { Run(account_added, account); }
  void OnAccountChanged(const entity::AccountMeta& account) override { Run(account_changed, account); }
  void OnAccountRemoved(const entity::AccountMeta& account) override { Run(account_removed, account); }
  void OnAccountVerified(const entity::AccountMeta& account) override { Run(account_verified, account); }
  void OnAccountLoginFailed(const entity::AccountMeta& account) override { Run(account_login_failed, account); }
  void OnAccountImportLoginFailed(const entity::AccountMeta& account) override {
    Run(account_import_login_failed, account);
  }
  void OnAccountImported(const entity::AccountMeta& account) override { Run(account_imported, account); }
};

class AttachmentNotificationDelegate final : public Delegate<AttachmentNotification> {
 public:
  std::function<void(int64_t, int64_t, const std::vector<std::pair<int64_t, int>>&)> attachment_states;
  std::function<void(int64_t, int64_t, int64_t, const std::string&)> attachment_saved;
  std::function<void(int64_t, int64_t, int64_t, const std::string&)> attachment_save_failed;

 private:
  void OnAttachmentStates(int64_t account, int64_t mail, const std::vector<std::pair<int64_t, int>>& states) override {
    Run(attachment_states, account, mail, states);
  }
  void OnAttachmentSaved(int64_t account, int64_t mail, int64_t attachment, const std::string& path) override {
    Run(attachment_saved, account, mail, attachment, path);
  }
  void OnAttachmentSaveFailed(int64_t account, int64_t mail, int64_t attachment, const std::string& path) override {
    Run(attachment_save_failed, account, mail, attachment, path);
  }
};

class CalendarNotificationDelegate final : public Delegate<CalendarNotification> {
 public:
  std::function<void(int64_t)> calendar_removed;
  std::function<void(int64_t)> event_removed;
  std::function<void(const std::vector<ical::Alert>&)> alerts_due;
  std::function<void(int64_t, const shared::ErrorPtr&)> calendars_synced;

 private:
  void OnCalendarRemoved(int64_t calendar) override { Run(calendar_removed, calendar); }
  void OnEventRemoved(int64_t event) override { Run(event_removed, event); }
  void OnAlertsDue(const std::vector<ical::Alert>& alerts) override { Run(alerts_due, alerts); }
  void OnCalendarsSynced(int64_t account, const shared::ErrorPtr& error) override {
    Run(calendars_synced, account, error);
  }
};

class ClassificationNotificationDelegate final : public Delegate<ClassificationNotification> {
 public:
  std::function<void(int64_t)> classification_changed;

 private:
  void OnClassificationChanged(int64_t account) override { Run(classification_changed, account); }
};

// Of signatures, or of mail templates of one kind.
class CloudDataDelegate final : public CloudDataNotificationObserver {
 public:
  explicit CloudDataDelegate(CloudDataNotification* list) : list_(list) { list->AddObserver(this); }
  ~CloudDataDelegate() override { list_->RemoveObserver(this); }
  CloudDataDelegate(const CloudDataDelegate&) = delete;

  std::function<void()> changed;  // in whatever way

 private:
  void OnReloaded() override { DidChange(); }
  void OnCreated(const std::vector<std::string>&, int) override { DidChange(); }
  void OnUpdated(const std::vector<std::string>&, int) override { DidChange(); }
  void OnDeleted(const std::vector<std::string>&, int) override { DidChange(); }
  void DidChange() const {
    if (const auto callback = changed) callback();
  }

  CloudDataNotification* const list_;
};

class CloudNotificationDelegate final : public Delegate<CloudNotification> {
 public:
  std::function<void()> cloud_data_changed;
  std::function<void()> cloud_bindings_changed;
  std::function<void(int64_t)> account_name_changed;
  std::function<void(int64_t)> account_templates_changed;
  std::function<void(int64_t)> account_signature_changed;
  std::function<void(const std::vector<std::string>&)> related_emails_removed;
  std::function<void()> cloud_token_expired;
  std::function<void()> cloud_pushed;
  std::function<void()> cloud_synced;
  std::function<void(bool)> cloud_login_changed;

 private:
  void OnCloudDataChanged() override { Run(cloud_data_changed); }
  void OnCloudBindingsChanged() override { Run(cloud_bindings_changed); }
  void OnAccountNameChanged(int64_t account) override { Run(account_name_changed, account); }
  void OnAccountTemplatesChanged(int64_t account) override { Run(account_templates_changed, account); }
  void OnAccountSignatureChanged(int64_t account) override { Run(account_signature_changed, account); }
  void OnRelatedEmailsRemoved(const std::vector<std::string>& emails) override { Run(related_emails_removed, emails); }
  void OnCloudTokenExpired() override { Run(cloud_token_expired); }
  void OnCloudPushed() override { Run(cloud_pushed); }
  void OnCloudSynced() override { Run(cloud_synced); }
  void OnCloudLoginChanged(bool logged_in) override { Run(cloud_login_changed, logged_in); }
};

class ContactsNotificationDelegate final : public Delegate<ContactsNotification> {
 public:
  std::function<void(const std::vector<entity::ContactView>&)> contact_views_added;
  std::function<void(const entity::ContactView&)> contact_view_changed;
  std::function<void()> contact_views_change_end;
  std::function<void(const std::vector<entity::ContactView>&)> contact_views_removed;
  std::function<void(const qx::ContactInfos&)> contacts_added;
  std::function<void(const qx::ContactInfoPtr&)> contact_changed;
  std::function<void(const qx::ContactInfos&)> contacts_removed;
  std::function<void(const qx::GroupInfos&)> groups_added;
  std::function<void(const qx::GroupInfoPtr&)> group_changed;
  std::function<void(const qx::GroupInfos&)> groups_removed;
  std::function<void()> contacts_changed;
  std::function<void()> groups_changed;

 private:
  void OnContactViewsAdded(const std::vector<entity::ContactView>& views) override { Run(contact_views_added, views); }
  void OnContactViewChanged(const entity::ContactView& view) override { Run(contact_view_changed, view); }
  void OnContactViewsChangeEnd() override { Run(contact_views_change_end); }
  void OnContactViewsRemoved(const std::vector<entity::ContactView>& views) override {
    Run(contact_views_removed, views);
  }
  void OnContactsAdded(const qx::ContactInfos& contacts) override { Run(contacts_added, contacts); }
  void OnContactChanged(const qx::ContactInfoPtr& contact) override { Run(contact_changed, contact); }
  void OnContactsRemoved(const qx::ContactInfos& contacts) override { Run(contacts_removed, contacts); }
  void OnGroupsAdded(const qx::GroupInfos& groups) override { Run(groups_added, groups); }
  void OnGroupChanged(const qx::GroupInfoPtr& group) override { Run(group_changed, group); }
  void OnGroupsRemoved(const qx::GroupInfos& groups) override { Run(groups_removed, groups); }
  void OnContactsChanged() override { Run(contacts_changed); }
  void OnGroupsChanged() override { Run(groups_changed); }
};

class FolderNotificationDelegate final : public Delegate<FolderNotification> {
 public:
  std::function<void(const entity::AccountMeta&, const qx::FolderOperationInfo&, const qx::FolderOperationInfo&)>
      folder_created;
  std::function<void(const entity::AccountMeta&, const qx::FolderOperationInfo&, const qx::FolderOperationInfo&)>
      folder_updated;
  std::function<void(const entity::AccountMeta&, const qx::FolderOperationInfo&)> folder_deleted;
  std::function<void(const entity::AccountKey&)> folder_list_known;
  std::function<void(int64_t, const std::vector<std::string>&, const std::vector<std::string>&)> mailboxes_changed;

 private:
  void OnFolderCreated(const entity::AccountMeta& account, const qx::FolderOperationInfo& reference,
                       const qx::FolderOperationInfo& created) override {
    Run(folder_created, account, reference, created);
  }
  void OnFolderUpdated(const entity::AccountMeta& account, const qx::FolderOperationInfo& before,
                       const qx::FolderOperationInfo& after) override {
    Run(folder_updated, account, before, after);
  }
  void OnFolderDeleted(const entity::AccountMeta& account, const qx::FolderOperationInfo& folder) override {
    Run(folder_deleted, account, folder);
  }
  void OnFolderListKnown(const entity::AccountKey& account) override { Run(folder_list_known, account); }
  void OnMailboxesChanged(int64_t account, const std::vector<std::string>& added,
                          const std::vector<std::string>& removed) override {
    Run(mailboxes_changed, account, added, removed);
  }
};

class MailNotificationDelegate final : public Delegate<MailNotification> {
 public:
  std::function<void(int64_t, const entity::MailMetas&, const entity::MailMetas* conversations)> mails_updated;
  std::function<void(const entity::MailMetas&)> mail_metas_changed;
  std::function<void(const entity::MailMetaPtr&)> mail_meta_changed;
  std::function<void(const std::vector<entity::MailKey>&)> mails_deleted;
  std::function<void(const entity::MailMetas&)> mails_moved;
  std::function<void(const entity::MailMetas&)> mails_removed;
  std::function<void(const entity::MailKey&)> attachments_added;
  std::function<void(const entity::MailKey&)> mail_pending;
  std::function<void(const entity::Mailbox&, int)> unread_count_changed;
  std::function<void(int64_t)> promotion_list_changed;
  std::function<void(const entity::MailMetaPtr&)> topic_id_changed;
  std::function<void(const entity::Mailbox&, const entity::MailMetas&)> new_mails;
  std::function<void(const entity::Mailbox&, const entity::MailMetas&)> remind_new_mails;
  std::function<void(const entity::MailKey&, bool)> close_sys_fake_changed;
  std::function<void(const entity::MailKey&)> mail_content_changed;
  std::function<void(const entity::MailKey&)> mail_recalled;
  std::function<void(int64_t)> mail_manage_rules_changed;
  std::function<void(int64_t)> mails_reloaded;

 private:
  void OnMailsUpdated(int64_t account, const entity::MailMetas& mails,
                      const entity::MailMetas* conversations) override {
    Run(mails_updated, account, mails, conversations);
  }
  void OnMailMetasChanged(const entity::MailMetas& mails) override { Run(mail_metas_changed, mails); }
  void OnMailMetaChanged(const entity::MailMetaPtr& mail) override { Run(mail_meta_changed, mail); }
  void OnMailsDeleted(const std::vector<entity::MailKey>& mails) override { Run(mails_deleted, mails); }
  void OnMailsMoved(const entity::MailMetas& mails) override { Run(mails_moved, mails); }
  void OnMailsRemoved(const entity::MailMetas& mails) override { Run(mails_removed, mails); }
  void OnAttachmentsAdded(const entity::MailKey& mail) override { Run(attachments_added, mail); }
  void OnMailPending(const entity::MailKey& mail) override { Run(mail_pending, mail); }
  void OnUnreadCountChanged(const entity::Mailbox& mailbox, int count) override {
    Run(unread_count_changed, mailbox, count);
  }
  void OnPromotionListChanged(int64_t account) override { Run(promotion_list_changed, account); }
  void OnTopicIdChanged(const entity::MailMetaPtr& mail) override { Run(topic_id_changed, mail); }
  void OnNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails) override {
    Run(new_mails, mailbox, mails);
  }
  void OnRemindNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails) override {
    Run(remind_new_mails, mailbox, mails);
  }
  void OnCloseSysFakeChanged(const entity::MailKey& mail, bool closed) override {
    Run(close_sys_fake_changed, mail, closed);
  }
  void OnMailContentChanged(const entity::MailKey& mail) override { Run(mail_content_changed, mail); }
  void OnMailRecalled(const entity::MailKey& mail) override { Run(mail_recalled, mail); }
  void OnMailManageRulesChanged(int64_t account) override { Run(mail_manage_rules_changed, account); }
  void OnMailsReloaded(int64_t account) override { Run(mails_reloaded, account); }
};

class MailQunNotificationDelegate final : public Delegate<MailQunNotification> {
 public:
  std::function<void()> qun_list_changed;
  std::function<void(const std::string&)> qun_dropped;
  std::function<void(const entity::QunProfile&)> qun_created;
  std::function<void(const std::string&)> qun_left;
  std::function<void(const std::string&)> qun_profile_changed;
  std::function<void(const std::string&)> qun_members_changed;

 private:
  void OnQunListChanged() override { Run(qun_list_changed); }
  void OnQunDropped(const std::string& address) override { Run(qun_dropped, address); }
  void OnQunCreated(const entity::QunProfile& profile) override { Run(qun_created, profile); }
  void OnQunLeft(const std::string& address) override { Run(qun_left, address); }
  void OnQunProfileChanged(const std::string& address) override { Run(qun_profile_changed, address); }
  void OnQunMembersChanged(const std::string& address) override { Run(qun_members_changed, address); }
};

class MailReadViewNotificationDelegate final : public Delegate<MailReadViewNotification> {
 public:
  std::function<void(int64_t, int64_t, int, const std::string&)> read_view_event;

 private:
  void OnReadViewEvent(int64_t account, int64_t mail, int kind, const std::string& json) override {
    Run(read_view_event, account, mail, kind, json);
  }
};

class MigrateNotificationDelegate final : public Delegate<MigrateNotification> {
 public:
  std::function<void(const shared::ErrorPtr&)> migrate_finished;
  std::function<void(int64_t)> reverify_account;
  std::function<void(int64_t)> ignore_invalid_account;
  std::function<void(int, const std::string&, double)> migrate_progress;

 private:
  void OnMigrateFinished(const shared::ErrorPtr& error) override { Run(migrate_finished, error); }
  void OnReverifyAccount(int64_t account) override { Run(reverify_account, account); }
  void OnIgnoreInvalidAccount(int64_t account) override { Run(ignore_invalid_account, account); }
  void OnMigrateProgress(int stage, const std::string& email, double fraction) override {
    Run(migrate_progress, stage, email, fraction);
  }
};

class PhotoNotificationDelegate final : public Delegate<PhotoNotification> {
 public:
  std::function<void(const std::string&, const std::string&)> image_ready;
  std::function<void(bool, const std::string&, const std::string&)> photo_requested;
  std::function<void(bool, const std::string&, const std::string&)> photo_loaded;
  std::function<void(const std::string&, const std::string&)> photo_ready;
  std::function<void(bool, const std::string&, const std::string&)> merch_photo_queried;
  std::function<void(const std::string&, const std::string&)> merch_photo_ready;
  std::function<void(const std::string&)> photo_changed;
  std::function<void(const std::string&, const std::string&, const std::string&)> photo_info_updated;

 private:
  void OnImageReady(const std::string& url, const std::string& path) override { Run(image_ready, url, path); }
  void OnPhotoRequested(bool is_new, const std::string& address, const std::string& path) override {
    Run(photo_requested, is_new, address, path);
  }
  void OnPhotoLoaded(bool not_found, const std::string& address, const std::string& path) override {
    Run(photo_loaded, not_found, address, path);
  }
  void OnPhotoReady(const std::string& address, const std::string& path) override { Run(photo_ready, address, path); }
  void OnMerchPhotoQueried(bool is_new, const std::string& merchant, const std::string& path) override {
    Run(merch_photo_queried, is_new, merchant, path);
  }
  void OnMerchPhotoReady(const std::string& merchant, const std::string& path) override {
    Run(merch_photo_ready, merchant, path);
  }
  void OnPhotoChanged(const std::string& address) override { Run(photo_changed, address); }
  void OnPhotoInfoUpdated(const std::string& address, const std::string& large_url, const std::string& url) override {
    Run(photo_info_updated, address, large_url, url);
  }
};

class ProxyNotificationDelegate final : public Delegate<ProxyNotification> {
 public:
  std::function<void()> proxy_connected;
  std::function<void()> proxy_disconnected;
  std::function<void(bool)> custom_proxy_changed;

 private:
  void OnProxyConnected() override { Run(proxy_connected); }
  void OnProxyDisconnected() override { Run(proxy_disconnected); }
  void OnCustomProxyChanged(bool has_proxy) override { Run(custom_proxy_changed, has_proxy); }
};

class SendNotificationDelegate final : public Delegate<SendNotification> {
 public:
  std::function<void(int64_t, int64_t, int)> send_status_changed;
  std::function<void(int64_t, int64_t, int64_t)> send_progress;
  std::function<void(const std::vector<qx::SendMailResult>&)> send_report;

 private:
  void OnSendStatusChanged(int64_t account, int64_t mail, int status) override {
    Run(send_status_changed, account, mail, status);
  }
  void OnSendProgress(int64_t current, int64_t total, int64_t percent) override {
    Run(send_progress, current, total, percent);
  }
  void OnSendReport(const std::vector<qx::SendMailResult>& results) override { Run(send_report, results); }
};

class SenderNameNotificationDelegate final : public Delegate<SenderNameNotification> {
 public:
  std::function<void(int64_t, const std::string&, const std::string&)> sender_name_changed;

 private:
  void OnSenderNameChanged(int64_t account, const std::string& address, const std::string& name) override {
    Run(sender_name_changed, account, address, name);
  }
};

class SwitchesNotificationDelegate final : public Delegate<SwitchesNotification> {
 public:
  std::function<void(bool)> show_mail_photo_changed;

 private:
  void OnShowMailPhotoChanged(bool on) override { Run(show_mail_photo_changed, on); }
};

class TimeChangedNotificationDelegate final : public Delegate<TimeChangedNotification> {
 public:
  std::function<void()> time_changed;
  std::function<void()> date_changed;
  std::function<void()> resumed;

 private:
  void OnTimeChanged() override { Run(time_changed); }
  void OnDateChanged() override { Run(date_changed); }
  void OnResumed() override { Run(resumed); }
};

class MailExportNotificationDelegate final : public Delegate<MailExportNotification> {
 public:
  std::function<void(int32_t)> mail_export_started;
  std::function<void(int32_t, int32_t, int32_t)> mail_export_progress;
  std::function<void(int32_t, int32_t, int32_t)> mail_export_canceled;
  std::function<void(int32_t, int32_t, int32_t)> mail_export_finished;

 private:
  void OnMailExportStarted(int32_t total) override { Run(mail_export_started, total); }
  void OnMailExportProgress(int32_t total, int32_t done, int32_t failed) override {
    Run(mail_export_progress, total, done, failed);
  }
  void OnMailExportCanceled(int32_t total, int32_t done, int32_t failed) override {
    Run(mail_export_canceled, total, done, failed);
  }
  void OnMailExportFinished(int32_t total, int32_t done, int32_t failed) override {
    Run(mail_export_finished, total, done, failed);
  }
};

class MailImportNotificationDelegate final : public Delegate<MailImportNotification> {
 public:
  std::function<void(const entity::AccountMeta&, const std::string&)> mail_uploaded;
  std::function<void(const entity::AccountMeta&, const std::string&, const entity::MailMetas&)> mail_imported;

 private:
  void OnMailUploaded(const entity::AccountMeta& account, const std::string& mailbox) override {
    Run(mail_uploaded, account, mailbox);
  }
  void OnMailImported(const entity::AccountMeta& account, const std::string& mailbox,
                      const entity::MailMetas& mails) override {
    Run(mail_imported, account, mailbox, mails);
  }
};

class SpellCheckNotificationDelegate final : public Delegate<SpellCheckNotification> {
 public:
  std::function<void(bool)> spell_check_changed;

 private:
  void OnSpellCheckChanged(bool on) override { Run(spell_check_changed, on); }
};

}  // namespace notify
