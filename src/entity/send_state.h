#pragma once

#include <cstdint>

// What is stored of a mail that was written here; see storage::MailPropertyProvider.
namespace entity {

enum SendState : int64_t {
  kSendDone = 0,  // or there is nothing to send
  kBeingSent = 1,
  kSendFailed = 2,
};

// Why it was not sent, as far as the client acts on that. The text beside it is for people.
enum SendFailureKind : int64_t {
  kOtherFailure = 0,
  kLoginRefused = 1,   // it leaves once the login works again
  kServerMissing = 2,  // there is none, or it cannot be reached: other settings may help
  kInDoubt = 3,        // the server may have it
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
