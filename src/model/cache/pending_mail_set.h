#pragma once

#include <set>

#include "entity/mail_address.h"
#include "platform/base/exit_manager.h"

namespace qx {

// Mails that are being uploaded into a mailbox of the server right now. UI thread.
class PendingMailSet {
 public:
  static PendingMailSet* GetInstance() { return platform::Lazy<PendingMailSet>::Get(); }
  void Insert(const cache::MailId& mail) { mails_.insert(mail); }
  void Erase(const cache::MailId& mail) { mails_.erase(mail); }
  bool Contains(const cache::MailId& mail) const { return mails_.contains(mail); }
  const std::set<cache::MailId>& mails() const { return mails_; }

 private:
  std::set<cache::MailId> mails_;
};

}  // namespace qx
