#pragma once

#include <cstdint>

#include "entity/mail_meta.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Reports to the webmail service that mails are spam, or that they are not. Nothing changes here: the caller moves the
// mails. UI thread.
class UpdateSpamMailInfoFlowRorav {
 public:
  void Start(bool spam, int64_t account, const entity::MailMetas& mails, DoneCallback callback);  // which may be empty
};

}  // namespace qx
