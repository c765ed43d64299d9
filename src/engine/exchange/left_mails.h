#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "shared/error.h"

namespace qx {

// Another device has taken mails out of a folder. Where it has put them the server tells only when it is asked for that
// folder: so they are listed one after the other, the trash first, until all mails have come. UI thread.
class LeftMails {
 public:
  static LeftMails* Of(int64_t account);
  explicit LeftMails(int64_t account) : account_(account) {}
  void Look(const entity::MailMetas& left);

 private:
  // The steps, in the order in which they run; again from the first for each folder.
  void DoFindCopies();
  void DoListNext();
  void End();

  const int64_t account_;
  std::set<std::string> missing_;  // Message-IDs
  entity::Mailboxes folders_;      // to be listed
  bool is_running_ = false;
  platform::WeakBinder weak_;
};

}  // namespace qx
