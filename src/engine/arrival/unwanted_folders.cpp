#include "engine/arrival/unwanted_folders.h"

#include <string>
#include <vector>

#include "engine/downlink/downlink_service.h"
#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

// QX_DB. One that is not deleted is wanted again.
bool IsStillUnwanted(const entity::Mailbox& mailbox, bool may_go) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  std::vector<int64_t> mails;
  if (!storage || !storage->mailmeta_provider()->GetMailIdsOfMailbox(mailbox.Id, &mails)) return false;
  if (may_go && mails.empty()) return true;
  storage->mailbox_provider()->SetUnwanted(mailbox.Id, false);
  return false;
}

void DeleteWhenEmpty(const entity::Mailbox& mailbox, bool may_go) {
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return IsStillUnwanted(mailbox, may_go); },
      [mailbox](bool unwanted) {
        const FolderOperationInfo folder{.mailbox_id = mailbox.Id, .display_name = mailbox.DisplayName};
        if (unwanted) DeleteFolder(mailbox.account_id, folder, kPriority, {});
      });
}

void GoOnWith(int64_t account, const std::string& id) {
  if (FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>()->IsDeleting(account, id)) return;
  entity::Mailbox mailbox = cache::GetMailboxById(account, id);
  const bool may_go = CanListNewMails(mailbox) && cache::FindMailboxesByName(account, id).empty();
  mailbox.account_id = account;
  mailbox.Id = id;
  if (!may_go) return DeleteWhenEmpty(mailbox, false);
  BringIntoStep(mailbox, kPriority, [mailbox](const shared::ErrorPtr& error) {
    if (!error) DeleteWhenEmpty(mailbox, true);  // else the next time
  });
}

}  // namespace

void DeleteUnwantedFolders(int64_t account) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        std::vector<std::string> unwanted;
        if (auto* const provider = storage::GetMailboxProvider(account)) provider->GetUnwanted(&unwanted);
        return unwanted;
      },
      [account](const std::vector<std::string>& unwanted) {
        for (const std::string& id : unwanted) GoOnWith(account, id);
      });
}

}  // namespace qx
