#pragma once

#include <cstdint>
#include <string>

#include "entity/mail_meta.h"

namespace ui {

// Where a notification leads. UI thread.
struct NotificationTarget {
  enum Kind { kOpenMail = 1, kSelectMail, kSelectMailbox } kind = kSelectMailbox;
  int64_t account = 0;
  std::string mailbox;
  entity::MailMetaPtr mail;
};
void OpenNotificationTarget(const NotificationTarget& target);  // a locked client asks for its code first

}  // namespace ui
