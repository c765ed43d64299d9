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

// Which old mails an account has that was here before the import: from its server, from another import, or it had them
// and the user has deleted them. Asks the store alone, so it knows them also in a second run. On QX_DB.
class KnownMails {
 public:
  explicit KnownMails(int64_t last_own_mail) : last_own_mail_(last_own_mail) {}

  // Takes them out of the batch. What the user had done to them there is done to those here: he had read a mail, given
  // it a star, or put it into a folder of his own while it still lies in the inbox here.
  bool Sift(storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch);

 private:
  bool FindByIds(storage::AccountStorage* storage, const MailBatch& batch, std::set<std::string>* ids) const;
  bool Find(storage::AccountStorage* storage, const entity::Mailbox& target, const entity::MailMeta& old,
            entity::MailMetaPtr* known) const;
  bool IsSame(const entity::MailMeta& mail, const entity::Mailbox& target, const entity::MailMeta& old) const;
  void AddChanges(const entity::AccountKey& account, const entity::MailMeta& known, const entity::Mailbox& target,
                  const entity::MailMeta& old, std::vector<entity::SyncInfo>* changes) const;

  const int64_t last_own_mail_;
  std::string inbox_, sent_folder_;
};

// Tells windows and caches, behind the commit, what changes of stored mails have made of these.
void PublishChangesLater(int64_t account, const std::vector<entity::SyncInfo>& changes);

}  // namespace migration
