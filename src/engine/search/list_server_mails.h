#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "platform/base/weak.h"
#include "shared/error.h"

namespace qx {

// Gives the stored mails for ids that a server search has found, and brings those home that are not stored yet. Base of
// the flows of each protocol. It answers once, in a task of its own, unless it is destroyed before. UI thread.
class ListServerMails {
 public:
  // With an error: those that could be had.
  using Callback = std::function<void(const shared::ErrorPtr& error, const entity::MailMetas& mails)>;

  ListServerMails(int64_t account, int priority) : account_(account), priority_(priority) {}
  virtual ~ListServerMails() = default;
  void List(const std::string& mailbox, const std::vector<std::string>& remote_ids, Callback callback);

 protected:
  // Ends with Finish. uid_validity: the stored one of an IMAP mailbox.
  virtual void ListServer(const std::vector<std::string>& missing, uint32_t uid_validity) = 0;
  virtual bool AreIdsValid(uint32_t uid_validity) const { return true; }
  void Finish(const shared::ErrorPtr& error, const entity::MailMetas& fetched);

  const int64_t account_;
  const int priority_;
  std::string mailbox_;
  platform::WeakBinder weak_;

 private:
  struct Local {
    bool read = false;
    entity::MailMetas mails;
    uint32_t uid_validity = 0;
  };
  void CheckLocal(const std::vector<std::string>& remote_ids);
  void DidCheckLocal(std::vector<std::string> remote_ids, Local local);

  entity::MailMetas mails_;
  Callback callback_;
};

}  // namespace qx
