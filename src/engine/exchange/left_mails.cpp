/*
 * Lists folders one after another until the mails that left a folder are found in the store by
 * their message ids. Look starts this, DoFindCopies and DoListNext alternate, and End clears the
 * state when nothing is missing, no folder is left or a step fails.
 */
#include "engine/exchange/left_mails.h"

#include <algorithm>
#include <map>

#include "engine/downlink/downlink_service.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/exit_manager.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

struct ByAccount {
  std::map<int64_t, LeftMails> accounts;
};

entity::Mailboxes GetFolders(int64_t account) {
  entity::Mailboxes folders = cache::GetMailboxes(account);
  std::erase_if(folders, [](const entity::Mailbox& folder) { return !folder.Selectable || !CanListNewMails(folder); });
  std::ranges::stable_partition(folders, [](const auto& folder) { return folder.Type == entity::kUserFolder; });
  // The last partition decides the front. With Work as a user folder, Inbox, Work, Deleted becomes
  // Work, Inbox, Deleted and then Deleted, Work, Inbox.
  std::ranges::stable_partition(folders, [](const auto& folder) { return folder.Type == entity::kDeletedItems; });
  return folders;
}

}  // namespace

LeftMails* LeftMails::Of(int64_t account) {
  return &platform::Lazy<ByAccount>::Get()->accounts.try_emplace(account, account).first->second;
}

// What was listed before may have got them since.
void LeftMails::Look(const entity::MailMetas& left) {
  for (const entity::MailMetaPtr& mail : left) missing_.insert(mail->MessageId);
  folders_ = GetFolders(account_);
  // A run under way is not started twice; it goes on with the added ids and the renewed list of
  // folders.
  if (!missing_.empty() && !std::exchange(is_running_, true)) DoFindCopies();
}

void LeftMails::DoFindCopies() {
  const auto find = [account = account_, ids = missing_] {
    std::map<std::string, entity::MailMetaPtr> copies;
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
    if (provider) provider->GetMailMetasByMessageIds(ids, &copies);
    return copies;
  };
  const bool posted = shared::PostTaskForResult(shared::QX_DB, find, weak_.Bind([this](const auto& copies) {
    // A mail without a message id cannot be recognised, so its entry stays and the run goes on
    // through the remaining folders.
    for (const auto& [id, mail] : copies) {
      if (!id.empty()) missing_.erase(id);
    }
    missing_.empty() || folders_.empty() ? End() : DoListNext();
  }));
  if (!posted) End();
}

void LeftMails::DoListNext() {
  const entity::Mailbox folder = std::move(folders_.front());
  folders_.erase(folders_.begin());
  BringIntoStep(folder, 1, weak_.Bind([this](const shared::ErrorPtr& error) {
    // A logic error is taken to concern this folder alone, so the run goes on; any other error
    // ends it.
    const bool is_folder_gone = error && error->category == shared::Error::kLogic;
    error && !is_folder_gone ? End() : DoFindCopies();
  }));
}

void LeftMails::End() {
  is_running_ = false;
  missing_.clear();
  folders_.clear();
}

}  // namespace qx
