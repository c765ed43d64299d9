/*
 * Answers small questions about a folder from its stored fields, among them its place in the tree
 * and its reminder setting.
 */
#include "entity/mailbox.h"

#include "entity/remind_state.h"

namespace entity {

bool Mailbox::IsTopLevel() const {
  return Parent.empty() || (account_kind == kActiveSync && Parent == "0");
}

bool Mailbox::IsRemindOn() const {
  return Remind == kRemindOn || (Remind != kRemindOff && Type == kInbox);
}

std::string Mailbox::Delimiter() const {
  // Parent "INBOX" and Id "INBOX/Work" give "/"; an Id that does not extend Parent gives "".
  return !Parent.empty() && Id.size() > Parent.size() && Id.starts_with(Parent) ? Id.substr(Parent.size(), 1) : "";
}

std::string ToText(const Mailbox& mailbox) {
  return "<Mailbox account: " + std::to_string(mailbox.account_id) + ", mailbox:" + mailbox.Id +
         ", name:" + mailbox.DisplayName + ">";
}

}  // namespace entity
