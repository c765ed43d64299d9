#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "entity/mailbox.h"
#include "platform/base/timer.h"
#include "ui/mail_commands/mail_model.h"

namespace ui {

// The mails that leave their folder while others are being read for the list: what was read before they left would
// bring them back. UI thread.
class Departures final {
 public:
  // They are remembered while somebody holds this: who reads mails, until he has listed them.
  std::shared_ptr<const void> Watch();
  void Note(const std::vector<cache::MailId>& deleted, const entity::MailMetas& moved);
  void NoteArrivals(const entity::MailMetas& mails);
  void Drop(const entity::Mailbox& shown, entity::MailMetas* mails) const;

 private:
  using Targets = std::unordered_map<cache::MailId, std::string, MailIdHash>;  // where to; "": nowhere
  std::weak_ptr<Targets> left_;
  // A new mail brings its conversation along, which may have been read a moment before.
  std::unordered_set<cache::MailId, MailIdHash> just_deleted_;
  platform::Timer forget_deleted_;
};

}  // namespace ui
