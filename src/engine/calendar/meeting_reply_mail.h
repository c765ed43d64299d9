#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "entity/account.h"
#include "entity/mail.h"

namespace qx {

enum class MeetingReply : uint8_t {
  kAccept = 1,
  kDecline = 2,
  kMaybe = 3,
  kCancel = 4,  // by the organiser, to all whom he has invited
};

// The mail that tells the others, ready for the outbox. Null: there is nobody to tell. to_sender: not the organiser,
// who knows nothing of this invitation.
std::shared_ptr<entity::Mail> MakeMeetingReplyMail(const entity::AccountInfo& account, const entity::Mail& invitation,
                                                   MeetingReply reply, bool to_sender = false);

// The iCalendar text of an answer to `invitation`, which is another one. `address`: of the user. "": it is none.
std::string MakeMeetingReplyText(std::string_view invitation, std::string_view address, MeetingReply reply);

}  // namespace qx
