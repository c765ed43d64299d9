#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail_address.h"

namespace storage {

class CalendarReplyTable;
class Connection2;
class MeetingStatTable;

enum MeetingUpdate : int32_t { kMeetingCancelled = 1, kMeetingChanged = 2 };  // as stored

struct MeetingStat {  // columns of MeetingStat
  std::string CalUid;
  int64_t MailTime = 0;
  int32_t MeetingStatus = 0;  // MeetingUpdate
  int32_t CorrespondSequence = 0;
  int64_t EndTime = 0;
};
struct CalendarReply {  // columns of CalendarReply
  int64_t ReplyTime = 0;
  int32_t Status = 0;  // ical::AttendeeStatus
  std::string Uid;
  int32_t Sequence = 0;
  std::string Replyer;
};
// Meeting updates and answers that came by mail. Times in seconds.
class CalendarReplyProvider {
 public:
  CalendarReplyProvider(entity::AccountKey account, Connection2* connection);
  ~CalendarReplyProvider();
  bool Initialize();
  // Keeps the higher sequence, with equal ones the later mail. No CalUid: false.
  bool SaveUpdateIfNewer(const MeetingStat& update, bool* stored);
  bool AddReplyIfAbsent(const CalendarReply& reply);
  bool GetUpdate(const std::string& uid, MeetingStat* update);  // false: none
  // Of all whose Uid is this, or begins with it and a line's end. The latest first: it is what the person has decided.
  bool GetReplies(const std::string& uid, int32_t sequence, std::vector<CalendarReply>* replies);
  bool PurgeExpired();

 private:
  Connection2* const connection_;
  const std::unique_ptr<CalendarReplyTable> replies_;
  const std::unique_ptr<MeetingStatTable> stats_;
};

}  // namespace storage
