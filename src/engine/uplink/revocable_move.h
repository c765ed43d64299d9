#pragma once

#include <memory>
#include <string>

#include "engine/uplink/long_change.h"
#include "entity/mail_meta.h"

namespace qx {

// Mails of one account that the user has moved into another folder, while he can still take that back. The store has it
// at once, so that it outlives the client. The server hears of it when this ends, and never of what was taken back. UI
// thread.
class RevocableMove {
 public:
  // A few mails are in their new folder at once.
  static std::unique_ptr<RevocableMove> Begin(entity::MailMetas mails, const std::string& target);
  // Of very many, or when the folder is still to be made, the store has only the list until this ends.
  static std::unique_ptr<RevocableMove> Note(LongChange change);

  virtual ~RevocableMove() = default;
  virtual void TakeBack() = 0;  // they are where they were, with their ids on the server
  virtual void End() = 0;
};

}  // namespace qx
