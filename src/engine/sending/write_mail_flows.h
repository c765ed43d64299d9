#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "storage/mail/outgoing_mail.h"

// What the writing window does with its mail. Each object serves one call and may go as soon as that returns; the
// callback runs once. The mails that are handed in stay as they are. UI thread.
namespace qx {

class WriteMailSaveFlow {
 public:
  WriteMailSaveFlow(bool automatic, const entity::MailPtr& mail, const storage::WrittenMailLinks& links);
  void Save(WriteMailCallback callback);  // the stored mail, which may be another row than before

 private:
  const bool automatic_;
  const std::shared_ptr<entity::Mail> mail_;
  const storage::WrittenMailLinks links_;
};

class WriteMailOutboxFlow {
 public:
  WriteMailOutboxFlow(const entity::MailPtr& mail, const storage::WrittenMailLinks& links);
  void Save(WriteMailCallback callback);  // the mail to hand to SendMailFlowScheduler::Send

 private:
  const std::shared_ptr<entity::Mail> mail_;
  const storage::WrittenMailLinks links_;
};

// Deletes a draft that nobody wants, here and on the server.
class WriteMailCleanFlow {
 public:
  explicit WriteMailCleanFlow(int64_t account) : account_(account) {}
  void Clean(int64_t mail, std::function<void()> callback);  // 0: nothing to do

 private:
  const int64_t account_;
};

// Moves the automatically saved draft to the account that will send the mail.
class WriteMailSwitchAccountFlow {
 public:
  WriteMailSwitchAccountFlow(const entity::MailPtr& mail, int64_t auto_draft);  // 0: the mail was not saved yet
  // Answers with the mail as the new account's; a failure leaves it unsaved, with id 0.
  void Switch(const entity::AccountKey& from, const entity::AccountKey& to, WriteMailCallback callback);

 private:
  const std::shared_ptr<entity::Mail> mail_;
  const int64_t auto_draft_;
};

}  // namespace qx
