#pragma once

#include <cstdint>

// What is stored of a mail that was written here; see storage::MailPropertyProvider.
namespace entity {

enum SendState : int64_t {
  kSendDone = 0,  // or there is nothing to send
  kBeingSent = 1,
  kSendFailed = 2,
};

// Why it was not sent, as far as the client acts on that. The text beside it is for people. 1 and 2 were written by
// earlier versions, which told nobody that such a mail would leave by itself: it waits for the user.
enum SendFailureKind : int64_t {
  kOtherFailure = 0,   // it waits for the user, who may have cancelled it
  kInDoubt = 3,        // the server may have it
  kLoginRefused = 4,   // it leaves once the login works again
  kServerMissing = 5,  // there is none, or it cannot be reached: it leaves once one can be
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
