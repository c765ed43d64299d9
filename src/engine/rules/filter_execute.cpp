/*
 * Decides what rules do to one mail, given the account's folders as they were when the object was
 * made. Execute first asks FindSource whether the mail may be touched, then walks the operations
 * in order, appending read, star and forward entries as it goes and keeping a single move for the
 * end. FindTarget and FindDeleted answer null where a move is not possible, which leaves the mail
 * in place without stopping the other operations.
 */
#include "engine/rules/filter_execute.h"

#include "engine/rules/automator_job.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/mail_filter.h"
#include "entity/account_traits.h"
#include "storage/mail/mailbox_names.h"
#include "storage/mail/sync_provider.h"

namespace qx {

FilterExecute::FilterExecute(entity::AccountKey account, const entity::Mailboxes& mailboxes, bool any_mailbox,
                             bool is_gmail)
    : account_(account), any_mailbox_(any_mailbox), is_gmail_(is_gmail), ids_(storage::BuildMailboxTree(mailboxes)) {
  const std::map<std::string, std::string> paths = GetDisplayPaths(mailboxes);
  for (const entity::Mailbox& mailbox : mailboxes) {
    // Folders without a display path are left out, so mail in them has no source and rules pass it
    // by.
    if (paths.contains(mailbox.Id)) mailboxes_[mailbox.Id] = mailbox;
  }
}

bool FilterExecute::Execute(const entity::MailMeta& mail, bool is_new,
                            const std::vector<shared::filter::Operation>& operations,
                            std::vector<entity::SyncInfo>* changes, std::vector<entity::Automator>* jobs) const {
  const entity::Mailbox* const source = FindSource(mail);
  if (!source) return false;
  const size_t before = changes->size();
  // A later move or delete replaces an earlier one, also when it finds no target. The move is
  // appended last, so the read and star changes before it still name the folder in which the mail
  // lies.
  const entity::Mailbox* target = nullptr;
  for (const auto& [type, value] : operations) {
    if (type == kRuleRead && mail.Unread) {
      changes->push_back(storage::MakeReadSyncInfo(account_, mail.LocalId, mail.RemoteId, mail.Mailbox, true));
    } else if (type == kRuleStar && !mail.Starred) {
      changes->push_back(storage::MakeStarSyncInfo(account_, mail.LocalId, mail.RemoteId, mail.Mailbox, true));
    } else if (type == kRuleMove) {
      target = FindTarget(*source, value);
    } else if (type == kRuleDelete) {
      target = FindDeleted(*source);
    } else if (type == kRuleForward || type == kRuleForwardAndDelete) {
      // Where ids count per folder, RemoteId would not hold in the folder to which an earlier
      // operation moves the mail.
      if (!is_new || (target && entity::TraitsOf(account_.kind).ids_count_per_folder) || IsGmailView(*source)) continue;
      jobs->push_back(MakeForwardJob(mail, {.receiver = value, .deleted = type == kRuleForwardAndDelete}));
      if (target) jobs->back().Mailbox = target->Id;
    }
  }
  if (target) {
    changes->push_back(storage::MakeMoveSyncInfo(account_, mail.LocalId, mail.RemoteId, mail.Mailbox, target->Id));
  }
  // Jobs do not count: a mail that is just forwarded gives false.
  return changes->size() > before;
}

const entity::Mailbox* FilterExecute::FindSource(const entity::MailMeta& mail) const {
  const auto source = mailboxes_.find(mail.Mailbox);
  if (source == mailboxes_.end() || mail.Deleted || entity::TraitsOf(account_.kind).has_own_rules) return nullptr;
  return any_mailbox_ || source->second.Type == entity::kInbox ? &source->second : nullptr;
}

const entity::Mailbox* FilterExecute::FindTarget(const entity::Mailbox& source, const std::string& path) const {
  const auto id = ids_.find(path);
  if (id == ids_.end() || id->second == source.Id) return nullptr;
  // at() throws for an unknown id, so ids_ may name no folder that mailboxes_ lacks.
  const entity::Mailbox& target = mailboxes_.at(id->second);
  if (IsGmailView(source) || IsGmailView(target) || !target.Selectable) return nullptr;
  // A mail from a server folder does not go to one that the server does not have.
  return source.SyncState == entity::kOnServer && target.SyncState == entity::kNotOnServer ? nullptr : &target;
}

const entity::Mailbox* FilterExecute::FindDeleted(const entity::Mailbox& source) const {
  for (const auto& [id, mailbox] : mailboxes_) {
    if (mailbox.Type == entity::kDeletedItems) return id == source.Id ? nullptr : &mailbox;
  }
  return nullptr;
}

// "All Mail" and its like show mails that lie elsewhere.
bool FilterExecute::IsGmailView(const entity::Mailbox& mailbox) const {
  // A folder below "[Gmail]" with another type, such as kDeletedItems, is no view and can take
  // mail.
  return is_gmail_ && mailbox.Type == entity::kUserFolder && mailbox.Id.starts_with("[Gmail]");
}

}  // namespace qx
