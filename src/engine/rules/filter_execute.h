#pragma once

#include <map>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "shared/filter_rule.h"

namespace qx {

// Turns the operations of rules into changes of a mail and jobs for the automator, as far as the account's folders
// allow them. It writes nothing.
class FilterExecute {
 public:
  // any_mailbox false: only mails in the inbox.
  FilterExecute(entity::AccountKey account, const entity::Mailboxes& mailboxes, bool any_mailbox, bool is_gmail);

  bool Reaches(const entity::MailMeta& mail) const { return FindSource(mail); }  // false: rules leave it alone
  // Appends what is to be done. True: the mail changes.
  bool Execute(const entity::MailMeta& mail, bool is_new, const std::vector<shared::filter::Operation>& operations,
               std::vector<entity::SyncInfo>* changes, std::vector<entity::Automator>* jobs) const;

 private:
  const entity::Mailbox* FindSource(const entity::MailMeta& mail) const;
  // Null: the mail stays where it is.
  const entity::Mailbox* FindTarget(const entity::Mailbox& source, const std::string& path) const;
  const entity::Mailbox* FindDeleted(const entity::Mailbox& source) const;
  bool IsGmailView(const entity::Mailbox& mailbox) const;

  const entity::AccountKey account_;
  const bool any_mailbox_, is_gmail_;
  std::map<std::string, entity::Mailbox> mailboxes_;  // by id; those into which users sort mail
  const std::map<std::string, std::string> ids_;      // by display path
};

}  // namespace qx
