/*
 * Collects the mails in the local draft folder of each initialized account on QX_DB and hands
 * their ids, with the account of each, to the callback in one list.
 */
#include "engine/sending/recover_mail_flow.h"

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

std::vector<cache::MailId> FindLocalDrafts() {
  std::vector<cache::MailId> drafts;
  for (const storage::AccountStorage* const storage :
       storage::MainStorage::GetInstance()->GetInitializedAccountStorages()) {
    std::vector<int64_t> mails;
    storage->mailmeta_provider()->GetMailIdsOfMailbox(storage::GetLocalDraftMailboxId(storage->account()), &mails);
    for (const int64_t mail : mails) drafts.push_back({storage->account().id, mail});
  }
  return drafts;
}

}  // namespace

void RecoverMailFlow::Recover(std::function<void(const std::vector<cache::MailId>& drafts)> callback) {
  const auto reply = [callback = std::move(callback)](const std::vector<cache::MailId>& drafts) {
    LOG(INFO) << "Recover mail finish, drafts: " << drafts.size();
    callback(drafts);
  };
  // When the task cannot be posted, the callback runs at once with an empty list, so the caller
  // gets an answer either way. The reply is passed as a copy to stay usable here.
  if (!shared::PostTaskForResult(shared::QX_DB, FindLocalDrafts, reply)) reply({});
}

}  // namespace qx
