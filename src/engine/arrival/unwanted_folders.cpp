/*
 * Decides whether a folder may be deleted, by looking first at what has come into it.
 * DeleteSeenFolder brings the folder into step, compares the mail ids in the database with the
 * last one seen, and then deletes or calls has_more. DeleteUnwantedFolders reads the marked
 * folders from the database and hands each to GoOnWith, which deletes it, takes the mark away or
 * leaves it for another run.
 */
#include "engine/arrival/unwanted_folders.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "engine/downlink/downlink_service.h"
#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "entity/account_traits.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

bool IsBeingDeleted(int64_t account, const std::string& id) {
  return FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>()->IsDeleting(account, id);
}

void GoOnWith(int64_t account, const std::string& id) {
  if (IsBeingDeleted(account, id)) return;
  const entity::Mailbox mailbox = cache::GetMailboxById(account, id);
  // Such a folder has no server side to ask, so it goes to DeleteEmptyFolder without a listing.
  const bool is_only_here =
      mailbox.SyncState == entity::kNotOnServer || !entity::TraitsOf(mailbox.account_kind).keeps_folders;
  const bool may_go = !mailbox.Id.empty() && (is_only_here || CanListNewMails(mailbox));
  // The mark is taken away when the folder is not in the cache, when it is on the server but
  // cannot be listed, or when FindMailboxesByName finds something for its id. Otherwise each later
  // run would come upon it again.
  if (!may_go || !cache::FindMailboxesByName(account, id).empty()) {
    shared::PostTaskToDb([account, id] {
      if (auto* const provider = storage::GetMailboxProvider(account)) provider->SetUnwanted(id, false);
    });
    return;
  }
  const FolderOperationInfo folder{.mailbox_id = mailbox.Id, .display_name = mailbox.DisplayName};
  if (is_only_here) return DeleteEmptyFolder(account, folder, kPriority);
  BringIntoStep(mailbox, kPriority, [mailbox, folder](const shared::ErrorPtr& error) {
    // The listing takes time, so the folder is looked up anew. If it was renamed or has gone
    // meanwhile, nothing is deleted and the mark stays.
    const bool is_same = cache::GetMailboxById(mailbox.account_id, mailbox.Id).DisplayName == mailbox.DisplayName;
    if (error || !is_same || IsBeingDeleted(mailbox.account_id, mailbox.Id)) return;  // the next time
    DeleteEmptyFolder(mailbox.account_id, folder, kPriority);
  });
}

// None: nobody can tell.
std::optional<bool> HasMailBehind(const entity::Mailbox& folder, int64_t last) {
  std::vector<int64_t> mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(folder.account_id);
  // A failed read must not look like a folder without new mail, since the caller would then delete
  // it.
  if (!provider || !provider->GetMailIdsOfMailbox(folder.Id, &mails)) return std::nullopt;
  // This relies on later mails having higher ids. With last = 120, the ids 80 and 120 give false,
  // while 80 and 121 give true.
  return std::ranges::any_of(mails, [last](int64_t id) { return id > last; });
}

// The listing may lack mails that the server has. Other errors are of a folder that it does not have any more.
bool MayHideMails(const shared::ErrorPtr& error) {
  const mail::Meaning meaning = mail::MeaningOf(error);
  return meaning == mail::Meaning::kNoConnection || meaning == mail::Meaning::kLater ||
         (error && error->category == shared::Error::kDatabase);
}

}  // namespace

void ReadLastMail(int64_t account, std::function<void(int64_t id)> done) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        // Without a provider the answer is 0, against which every mail with a positive id counts
        // as unseen, so that DeleteSeenFolder rather keeps the folder.
        return provider ? provider->GetLastMailId() : 0;
      },
      std::move(done));
}

void DeleteSeenFolder(const entity::Mailbox& folder, int64_t last_seen, int priority, FolderOperationCallback done,
                      std::function<void()> has_more) {
  const auto delete_it = [=] {
    const FolderOperationInfo info{.mailbox_id = folder.Id, .display_name = folder.DisplayName};
    DeleteFolder(folder.account_id, info, priority, done);
  };
  // Where no listing is possible there is nothing to compare, and the folder goes at once.
  if (!CanListNewMails(folder)) return delete_it();
  BringIntoStep(folder, priority, [=](const shared::ErrorPtr& error) {
    // An error that may hide mails ends the deletion here. After others the database still
    // decides, as it may hold mails that came earlier but were not seen.
    if (MayHideMails(error)) return done({}, error);
    shared::PostTaskForResult(
        shared::QX_DB, [=] { return HasMailBehind(folder, last_seen); },
        [=](const std::optional<bool>& has_mail) {
          if (!has_mail) return done({}, shared::MakeDatabaseError(0, "Database", "The folder cannot be read."));
          *has_mail ? has_more() : delete_it();
        });
  });
}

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
