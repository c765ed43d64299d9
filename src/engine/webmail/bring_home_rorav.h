#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/arrival/bring_home_queue.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"

namespace qx {

// Lists one folder after the other down to its end, and has the texts fetched.
class BringHomeRorav final : public BringHomeQueue {
 public:
  BringHomeRorav(entity::Mailboxes mailboxes, DoneCallback done)
      : mailboxes_(std::move(mailboxes)), done_(std::move(done)) {}
  void Run() override;

 private:
  void DidList(const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult& result);

  const entity::Mailboxes mailboxes_;
  const DoneCallback done_;
  size_t current_ = 0;  // of the mailboxes
  int64_t cursor_ = 0;  // where its next page begins
  platform::WeakBinder weak_;
};

}  // namespace qx
