#pragma once

// FilterManager has the rules of each account; they name folders by display path. Whoever stores arriving mail applies
// them with a MailFilterContext in the same transaction, and commits it afterwards (SaveListedMails and the POP3
// listing do). What a rule does takes the way of the user's own changes: the row and the queue for the server are
// written together. FilterHistoryMailsFlowScheduler does the same for stored mail. Rules leave a mail alone that
// another client has put into the inbox: it is known by its earlier row or by the table RuledMail (known_mails.h).

#include <memory>
#include <set>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "shared/filter_rule.h"

namespace storage {
class AccountStorage;
}

namespace qx {

class FilterExecute;

// Applies mail rules to one batch of mails, within the transaction that stores them: a mail is there with all that its
// rules do, with the changes for the server and its forwarding queued, or it is not there. QX_DB.
//
//   MailFilterContext rules(storage);
//   if (storage->ExecuteInTransaction([&] { return Save(mails) && rules.Apply(&mails, true); })) rules.Commit();
//
// SaveListedMails does that by itself. An account without rules costs no access to the database.
class MailFilterContext {
 public:
  // For mail that arrives: the account's rules, in the inbox only, and not for what somebody has put back there.
  explicit MailFilterContext(storage::AccountStorage* storage);
  // For stored mail: these rules, the oldest first, in every folder into which users sort mail.
  MailFilterContext(storage::AccountStorage* storage, std::vector<shared::filter::Rule> rules);
  ~MailFilterContext();

  // The mails have their rows. Those that change are replaced by their new records; only new ones are forwarded.
  // False: nothing was written.
  bool Apply(entity::MailMetas* mails, bool is_new);
  // What a rule that deletes would do to the mail.
  bool MoveToDeleted(const entity::MailMetaPtr& mail);

  // When the transaction has succeeded: caches, observers, the queue for the server and the automator hear of it.
  void Commit();

 private:
  struct Effects {
    std::vector<entity::SyncInfo> changes;
    std::vector<entity::Automator> jobs;
    std::set<int64_t> ruled;  // fingerprints
  };
  bool HasComeBefore(const entity::MailMeta& mail, int64_t first_new_id) const;
  const FilterExecute* GetExecutor();  // null: the folders cannot be read
  bool Write(Effects effects, entity::MailMetas* mails);

  storage::AccountStorage* const storage_;
  const std::vector<shared::filter::Rule> rules_;
  const bool any_mailbox_;
  std::unique_ptr<FilterExecute> executor_;

  // Written, not yet told.
  std::vector<entity::SyncInfo> changes_;
  entity::MailMetas changed_;
  bool has_jobs_ = false;
};

}  // namespace qx
