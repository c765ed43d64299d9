/*
 * Answers two questions about stored mails: which belong to a conversation, and which lack their
 * content. Both do their reading in a task on QX_DB with copies of the arguments, and hand the
 * result to the callback.
 */
#include "engine/listing/mail_util.h"

#include <set>

#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"

namespace storage {

void MailUtil::LoadSessionMails(int64_t account, const std::string& conversation_id,
                                std::function<void(const entity::MailMetas& mails)> callback) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [=] {
        MailMetaProvider* const provider = GetMailMetaProvider(account);
        std::vector<int64_t> ids;
        entity::MailMetas mails;
        // A missing provider or a failed query gives an empty list, which the callback cannot tell
        // from a conversation without mails.
        if (provider && provider->GetConversationMailIds({conversation_id}, {}, &ids)) {
          provider->GetMailMetasByIds(ids, &mails);
        }
        return mails;
      },
      std::move(callback));
}

void ContentUtil::CheckExist(int64_t account, const entity::MailMetas& mails,
                             std::function<void(const entity::MailMetas& missing)> callback) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [=] {
        std::set<int64_t> ids;
        for (const entity::MailMetaPtr& mail : mails) ids.insert(mail->LocalId);
        const AccountStorage* const storage = GetAccountStorage(account);
        entity::MailMetas missing;
        // Narrows the set in place to the ids without content. Of mails 4, 7 and 9 with only 7
        // lacking it, {7} is left. A failure answers that none is missing.
        if (!storage || !storage->content_provider()->KeepMailsWithoutContent(&ids)) return missing;
        // Goes through the given mails rather than the set, so the answer keeps their order.
        std::ranges::copy_if(mails, std::back_inserter(missing),
                             [&](const entity::MailMetaPtr& mail) { return ids.contains(mail->LocalId); });
        return missing;
      },
      std::move(callback));
}

}  // namespace storage
