#pragma once

#include <cstdint>

// What is stored of a mail that was written here; see storage::MailPropertyProvider.
namespace entity {

enum SendState : int64_t {
  kSendDone = 0,  // or there is nothing to send
  kBeingSent = 1,
  kSendFailed = 2,
};

// Why it names another mail.
enum ReferenceType : int32_t {
  kNoReference = 0,
  kAnswerTo = 1,
  kForwardOf = 2,
  kNewVersionOf = 3,
  kMeetingChangeOf = 4,
};

}  // namespace entity
