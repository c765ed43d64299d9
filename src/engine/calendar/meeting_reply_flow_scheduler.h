#pragma once

#include <compare>
#include <cstdint>
#include <functional>

#include "engine/calendar/meeting_reply_mail.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"

namespace qx {

class MeetingReplyFlow;
using MeetingReplyCallback = std::function<void(bool done)>;

// What the user says about a meeting that came by mail, or that he has called himself. UI thread.
class MeetingReplyFlowScheduler final : public FlowScheduler {
 public:
  // `mail` is the invitation. Done: the calendar says the same, and the answer stands in the outbox, from where it
  // leaves at once; what becomes of it there is told like that of every mail. Else nobody was written to, and the user
  // may try again.
  void Reply(int64_t account, int64_t mail, MeetingReply reply, MeetingReplyCallback callback);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  // The same answer is given once, however often it is clicked; another one follows the first.
  struct Key {
    friend auto operator<=>(const Key&, const Key&) = default;

    int64_t account_id, mail_id;
    MeetingReply reply;
  };
  FlowTable<Key, MeetingReplyFlow> flows_;
};

}  // namespace qx
