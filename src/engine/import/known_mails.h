#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "engine/import/mail_loader.h"
#include "engine/import/migration_context.h"
#include "entity/mailbox.h"

namespace storage {
class AccountStorage;
}

namespace migration {

// Here, by their ids. What lay in them lies today where the server says: a mail that is elsewhere was moved since, or
// thrown away.
std::set<std::string> FindFoldersOfServer(const AccountRecord& account);

// Which old mails an account has that was here before the import: from its server, from another import, or it had them
// and the user has deleted them. Asks the store alone, so it knows them also in a second run. On QX_DB.
class KnownMails {
 public:
  explicit KnownMails(const AccountRecord& account);  // whose folders have their places

  // Takes them out of the batch. What the user had done to them there is done to those here: he had read a mail, given
  // it a star, or put it into a folder of his own while it still lies in the inbox here; an IMAP account gets a copy of
  // that one instead. But not a second time, since he works with them here by then.
  bool Sift(storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch);

 private:
  bool FindByIds(storage::AccountStorage* storage, const MailBatch& batch, std::set<std::string>* ids) const;
  bool Find(storage::AccountStorage* storage, const entity::Mailbox& target, const entity::MailMeta& old,
            entity::MailMetaPtr* known) const;
  bool IsSame(const entity::MailMeta& mail, const entity::Mailbox& target, const entity::MailMeta& old) const;
  bool WasOnlyThere(const entity::Mailbox& target) const;  // a folder of his own that no server had
  void AddChanges(const entity::AccountKey& account, const entity::MailMeta& known, const entity::Mailbox& target,
                  const entity::MailMeta& old, std::vector<entity::SyncInfo>* changes) const;

  bool MarkForwarded(storage::AccountStorage* storage, const entity::MailMeta& known, const entity::MailMeta& old);

  const int64_t last_own_mail_;
  const bool is_first_import_;
  const bool copies_have_own_ids_;
  const bool server_has_marks_;
  const std::set<std::string> folders_of_server_;
  std::string inbox_, sent_folder_, trash_;
  std::set<int64_t> marked_;  // without a change that a server could be told
};

// Tells windows and caches, behind the commit, what changes of stored mails have made of these, and of some others.
void PublishChangesLater(int64_t account, const std::vector<entity::SyncInfo>& changes, std::set<int64_t> others = {});

}  // namespace migration
