/*
 * Passes changes of mails on to the search index of their account. Folder lookups happen at once
 * on the calling thread, while the index itself is reached only in a posted task, which runs later
 * and in a transaction of the account's storage.
 */
#include "model/lookup/search_index_util.h"

#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/search_provider.h"

namespace search {
namespace {

template <class Change>
void ChangeIndex(int64_t account, Change change) {
  // The change is moved into the task and must own what it needs, hence the captures by value
  // below. The storage is looked up only when the task runs; if there is none by then, nothing is
  // done.
  shared::PostTaskToDb([account, change = std::move(change)] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    if (storage) storage->ExecuteInTransaction([&] { return change(storage->search_provider()); });
  });
}

}  // namespace

void SearchIndexUtil::AddIndex(int64_t account, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  ChangeIndex(account, [mails](storage::SearchProvider* provider) { return provider->IndexMailMetas(mails); });
}

void SearchIndexUtil::RemoveIndex(int64_t account, const std::vector<int64_t>& mails) {
  if (mails.empty()) return;
  ChangeIndex(account, [mails](storage::SearchProvider* provider) { return provider->DeleteMails(mails); });
}

void SearchIndexUtil::MoveIndex(int64_t account, const entity::MailMetas& moved) {
  const std::string deleted = cache::GetMailboxByType(account, entity::kDeletedItems).Id;
  std::vector<int64_t> gone;
  entity::MailMetas found;
  for (const entity::MailMetaPtr& mail : moved) {
    // Without a known folder of deleted mail the id is empty, and every moved mail is indexed
    // again. The check keeps a mail with an empty mailbox id from matching it.
    if (!deleted.empty() && mail->Mailbox == deleted) {
      gone.push_back(mail->LocalId);
    } else {
      found.push_back(mail);
    }
  }
  RemoveIndex(account, gone);
  AddIndex(account, found);
}

}  // namespace search
