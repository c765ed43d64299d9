#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/calendar/meeting_reply_flow_scheduler.h"
#include "engine/frame/mission_complete.h"

namespace qx {

// Brings the calendar in line with the user's answer, and then writes to those whom it concerns. In this order, because
// an answer that the calendar refuses is given again.
class MeetingReplyFlow final : public MissionComplete {
 public:
  MeetingReplyFlow(int64_t account, int64_t mail, MeetingReply reply);
  void AddCallback(MeetingReplyCallback callback) { callbacks_.push_back(std::move(callback)); }
  void Start();
  void Abort(const shared::ErrorPtr& error);

 private:
  struct Stored {
    std::shared_ptr<entity::Mail> invitation;  // null: it is gone
    bool applied = false, is_of_stranger = false;
  };
  void DidStoreReply(const Stored& stored);
  void DidSaveMailToOutbox(const entity::MailPtr& mail);
  void Finish(bool done);

  const int64_t account_, mail_;
  const MeetingReply reply_;
  std::vector<MeetingReplyCallback> callbacks_;
};

}  // namespace qx
