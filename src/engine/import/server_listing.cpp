#include "engine/import/server_listing.h"

#include <algorithm>

#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/import/migration_states.h"
#include "engine/listing/save_listed_mails.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"

namespace migration {
namespace {

constexpr int kPriority = 3;
constexpr uint64_t kMailsAtOnce = 50;

}  // namespace

ServerListing::ServerListing(int64_t account, std::string address, Events events)
    : account_(account), address_(std::move(address)), events_(std::move(events)), operations_(kPriority) {}

void ServerListing::Start() {
  qx::SyncImapFolders(account_, kPriority,
                      weak_.Bind([this](int64_t, const entity::Mailboxes& mailboxes, const shared::ErrorPtr& error) {
                        DidSyncFolders(error, mailboxes);
                      }));
}

void ServerListing::DidSyncFolders(const shared::ErrorPtr& error, const entity::Mailboxes& mailboxes) {
  if (MayTryAgain(error)) {
    shared::PostTaskToMain(weak_.Bind([this] { Start(); }));  // that run has yet to end
    return;
  }
  if (error) return Finish(error);
  mailboxes_ = mailboxes;
  std::ranges::stable_sort(mailboxes_, {}, &entity::Mailbox::Type);
  AskStatus();
}

void ServerListing::AskStatus() {
  const mail::SessionInfoPtr session = qx::CreateReceivingSessionInfo(account_);
  if (!session) return Finish(qx::MakeNoAccountError("migration::ServerListing"));
  std::vector<std::string> paths;
  for (const entity::Mailbox& mailbox : mailboxes_) {
    if (qx::IsListableRemoteMailbox(mailbox) && mailbox.Selectable) paths.push_back(mailbox.Id);
  }
  auto operation = std::make_shared<mail::IMAPStatusOperation>(session, kPriority);
  operation->SetFolders(std::move(paths));
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const std::map<std::string, entity::FolderStatus>& statuses) {
        MayTryAgain(error) ? AskStatus() : DidAskStatus(statuses);
      }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void ServerListing::DidAskStatus(const std::map<std::string, entity::FolderStatus>& statuses) {
  NextUids next_uids;
  for (const auto& [mailbox, status] : statuses) {
    if (status.uid_next != 0) next_uids.emplace(mailbox, status.uid_next);
  }
  events_.begun(next_uids);
  ListNextFolder();
}

void ServerListing::ListNextFolder() {
  if (next_ == mailboxes_.size()) return Finish(nullptr);
  const entity::Mailbox& mailbox = mailboxes_[next_++];
  events_.progress(1.0 / static_cast<double>(mailboxes_.size()));
  if (!qx::IsListableRemoteMailbox(mailbox) || !mailbox.Selectable) {
    shared::PostTaskToMain(weak_.Bind([this] { ListNextFolder(); }));
    return;
  }
  ListFolder();
}

void ServerListing::ListFolder() {
  const entity::Mailbox& mailbox = mailboxes_[next_ - 1];
  LOG(INFO) << "Migration account sync mails from " << mailbox;
  getter_ = std::make_unique<qx::IMAPUnloadRemoteIDGetterForPreload>(mailbox, kMailsAtOnce, &operations_);
  ListPage();
}

void ServerListing::ListPage() {
  getter_->Next(
      weak_.Bind([this](const shared::ErrorPtr& error, const qx::UnloadedPage& page) { DidGetPage(error, page); }));
}

void ServerListing::DidGetPage(const shared::ErrorPtr& error, const qx::UnloadedPage& page) {
  if (error) return ListAgain(error);
  if (page.uids.IsEmpty()) {
    shared::PostTaskToMain(weak_.Bind([this] { ListNextFolder(); }));  // the getter is still at work
    return;
  }
  reader_ =
      std::make_unique<qx::IMAPListedMailReader>(mailboxes_[next_ - 1], page.uid_validity, address_, &operations_);
  reader_->Read(page.uids, qx::IMAPListedMailReader::kHeaders,
                weak_.Bind([this, validity = page.uid_validity](const shared::ErrorPtr& failure, const auto& mails) {
                  DidReadMails(failure, validity, mails);
                }));
}

void ServerListing::DidReadMails(const shared::ErrorPtr& error, uint32_t uid_validity,
                                 const qx::IMAPListedMailReader::Mails& mails) {
  if (error) return ListAgain(error);
  failures_ = 0;
  const auto save = [mailbox = mailboxes_[next_ - 1], uid_validity, mails] {
    return qx::SaveListedMails(mailbox, uid_validity, mails);
  };
  const bool posted = shared::PostTaskForResult(shared::QX_DB, save, weak_.Bind([this](const qx::SavedMails& saved) {
    if (saved.error) return Finish(saved.error);
    std::vector<int64_t> ids;
    for (const entity::MailMetaPtr& mail : saved.added) ids.push_back(mail->LocalId);
    if (!ids.empty()) events_.saved(mailboxes_[next_ - 1].Id, ids);
    ListPage();
  }));
  if (!posted) Finish(mail::MakeMailError("IMAP", mail::ErrorCode::Cancelled));
}

// What is stored is not asked for again.
void ServerListing::ListAgain(const shared::ErrorPtr& error) {
  if (!MayTryAgain(error)) return Finish(error);
  shared::PostTaskToMain(weak_.Bind([this] { ListFolder(); }));  // the reader is still at work
}

// One connection may break. Where none comes about, others wait for the rest of the import.
bool ServerListing::MayTryAgain(const shared::ErrorPtr& error) {
  constexpr int kMostFailures = 3;  // in a row
  return error && IsOfNetwork(error) && ++failures_ < kMostFailures;
}

void ServerListing::Finish(const shared::ErrorPtr& error) {
  if (error) LOG(WARNING) << "Migration sync mails failure: " << error;
  // A task of its own: who hears it may let this go.
  shared::PostTaskToMain([done = std::move(events_.done), error] { done(error); });
}

}  // namespace migration
