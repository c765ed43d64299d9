#pragma once

#include <cstdint>
#include <functional>

#include "model/notify/notification_list.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

struct NewVersionObserver {
  // A stored mail has another text, and maybe another id. Lists hear next that the version before has gone, and then
  // that the new one is there.
  std::function<void(const entity::MailKey& before, const entity::MailMetaPtr& mail)> OnNewVersion;
};
class NewVersionNotification : public notify::NotificationList<NewVersionObserver> {
 public:
  static NewVersionNotification* GetList();
};

// Tells caches, search index, the queue for the server and the observers what a transaction did. UI thread.
void PublishMailChanges(int64_t account, const storage::MailChanges& changes);

// Their server says where these mails lie, or does not move them: lists of that folder show them now.
void PublishRestoredMails(int64_t account, const entity::MailMetas& mails);

}  // namespace qx
