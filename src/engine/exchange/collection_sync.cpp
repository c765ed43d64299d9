#include "engine/exchange/collection_sync.h"

#include <algorithm>
#include <set>

#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/lookup/mail_cache_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::CollectionSync";
constexpr char kNoKey[] = "0";
// With which some servers begin a folder, and also answer for one that another device has just renamed. Whoever went on
// with it would never hear what has gone there.
constexpr char kKeyOfNewFolder[] = "-1";

// Sync's numbers, of the whole answer and of its folder.
enum Status {
  kDone = 1,
  kUnknownKey = 3,
  kProtocolError = 4,
  kServerError = 5,
  kStateLost = 9,
  kFoldersChanged = 12,
  kIncomplete = 13,
  kTryAgain = 16,
};

bool HasKey(const std::string& key) {
  return !key.empty() && key != kNoKey;
}

// Folders of which everything is stored that the server may take for told. When the answer to a listing is lost, some
// servers tell of those changes again only to the key of before: the one that they answer to a change of ours, or to a
// mail that is fetched, would leave them out. Since the start, as the client may have ended on the way.
struct HeardFolders {
  std::set<MailboxKey> folders;
};
std::set<MailboxKey>& GetHeardFolders() {
  return platform::Lazy<HeardFolders>::Get()->folders;
}

shared::ErrorPtr MakeStorageError(const shared::ErrorPtr& disk_error = nullptr) {
  if (disk_error) return disk_error;
  return shared::MakeDatabaseError(0, "ErrorDomainActiveSync", "The answer of the server cannot be stored.");
}

}  // namespace

void ForgetFolder(const entity::Mailbox& mailbox, std::function<void(bool stored)> done) {
  cache::ForgetRemoteIds(mailbox.account_id, mailbox.Id);
  const auto forget = [mailbox] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
    return storage && storage::ForgetRemoteIds(storage, mailbox.Id, 0);
  };
  if (!shared::PostTaskForResult(shared::QX_DB, forget, done)) done(false);
}

std::string GetNotes(const std::string& stored_key) {
  return stored_key.substr(std::min(stored_key.find(kNotes), stored_key.size()));
}

void CollectionSync::Run(Job job, DoneCallback done) {
  job_ = std::make_shared<const Job>(std::move(job));
  done_ = std::move(done);
  has_synced_folders_ = false;
  first_key_.clear();
  restarts_ = listings_ = delays_ = 0;
  WaitForTurn(job_->urgent);
}

void CollectionSync::Hurry() {
  if (waits_for_turn_) WaitForTurn(true);
}

// Who waits twice gives the second turn back. It may come when the next job waits, for another folder.
void CollectionSync::WaitForTurn(bool urgent) {
  waits_for_turn_ = true;
  const auto ready = weak_.Bind([this, job = job_](AccountTurns::Turn turn) {
    if (job != job_ || !std::exchange(waits_for_turn_, false)) return;
    turn_ = std::move(turn);
    DoPrepare();
  });
  AccountTurns::GetInstance()->Wait(job_->mailbox.account_id, {job_->mailbox.Id}, urgent, ready,
                                    job_->mode == as::SyncRequestSerializer::kFetch);
}

void CollectionSync::DoPrepare() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [job = job_, first_key = first_key_] { return Prepare(*job, first_key); },
      weak_.Bind([this](const Prepared& prepared) { DidPrepare(prepared); }));
  if (!posted) End(MakeNoAccountError(kName));
}

CollectionSync::Prepared CollectionSync::Prepare(const Job& job, const std::string& first_key) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(job.mailbox.account_id);
  Prepared prepared;
  if (!storage || !IsOnServer(storage, job.mailbox.Id)) return prepared;
  std::string& key = prepared.wanted.sync_key;
  prepared.is_there = storage->mailbox_provider()->GetActiveSyncKey(job.mailbox.Id, &key);
  prepared.has_more = !GetNotes(key).empty();
  key.resize(key.size() - GetNotes(key).size());
  if (!HasKey(key)) key = first_key;
  prepared.wanted.collection_id = job.mailbox.Id;
  prepared.has_work = !job.fill || job.fill(storage, &prepared.wanted);
  return prepared;
}

void CollectionSync::DidPrepare(const Prepared& prepared) {
  if (!prepared.is_there) return End(shared::MakeLogicError(0, kName, "The folder is not on the server."));
  gets_first_key_ = !HasKey(prepared.wanted.sync_key);
  has_more_ = prepared.has_more;
  if (gets_first_key_ && !IsListing()) {
    return ListFirst(shared::MakeNetError(0, "Net", "Exchange.Mailbox synckey is empty"));
  }
  if (!prepared.has_work) return End(nullptr);
  Send(prepared.wanted);
}

void CollectionSync::Send(as::SyncCollection wanted) {
  if (IsListing()) GetHeardFolders().erase(job_->mailbox);
  as::SyncRequestSerializer command;
  command.mode = job_->mode;
  asked_key_ = wanted.sync_key;
  command.collections.push_back(std::move(wanted));
  command_.Run(job_->mailbox.account_id, std::move(command),
               weak_.Bind([this](const std::shared_ptr<as::SyncResponse>& response, const shared::ErrorPtr& error) {
                 DidSend(response, error);
               }));
}

void CollectionSync::DidSend(const std::shared_ptr<as::SyncResponse>& response, const shared::ErrorPtr& error) {
  if (error && CannotReadKey(error)) return delays_ == 0 ? TryAgainLater(error) : StartOver(error);
  if (error) return End(error);
  const bool is_listing = IsListing() && !gets_first_key_;
  if (response->status == kDone && response->collections.empty() && is_listing) {
    // Some servers say nothing, too, of a folder that they do not find, as while they cannot read their mails. Who had
    // more to tell of it is asked for the folders before that counts: what he has not told yet would go here.
    if (has_more_ && !has_synced_folders_) {
      return SyncFoldersFirst(as::CreateStatusError(as::StatusOf::kSync, kFoldersChanged));
    }
    response->collections.emplace_back().collection_id = job_->mailbox.Id;  // nothing is new: the end all the same
  }
  const bool has_folder = !response->collections.empty();
  int status = response->status == kDone && has_folder ? response->collections[0].status : response->status;
  const bool begins_anew = is_listing && has_folder && response->collections[0].sync_key == kKeyOfNewFolder;
  if (status == kDone && begins_anew && asked_key_ != kKeyOfNewFolder) {
    status = has_synced_folders_ ? kServerError : kFoldersChanged;
  }
  const shared::ErrorPtr fault = as::CreateStatusError(as::StatusOf::kSync, status);
  switch (status) {
    case kDone:
      if (!has_folder && !gets_first_key_) return End(nullptr);
      if (!has_folder) return End(shared::MakeNetError(0, "Net", "Exchange.The answer has no key"));
      if (response->collections[0].collection_id != job_->mailbox.Id) {
        return End(shared::MakeNetError(0, "Net", "Exchange.The answer is about another folder"));
      }
      if (gets_first_key_ && !HasKey(response->collections[0].sync_key)) {
        return End(shared::MakeNetError(0, "Net", "Exchange.The answer has no key"));
      }
      return Read(response);
    case kUnknownKey:
    case kStateLost:
      return StartOver(fault);
    case kFoldersChanged:
      return has_synced_folders_ ? StartOver(fault) : SyncFoldersFirst(fault);
    case kProtocolError:
    case kServerError:
    case kIncomplete:
    case kTryAgain:
      return TryAgainLater(fault);
    default:
      return End(fault);
  }
}

// Some servers have no other answer to a key that is none of theirs. Of a single mail it says something else.
bool CollectionSync::CannotReadKey(const shared::ErrorPtr& error) const {
  return error->domain == "Exchange Http Error" && error->code == 501 && !gets_first_key_ && IsListing();
}

void CollectionSync::Read(const std::shared_ptr<as::SyncResponse>& response) {
  if (!job_->read || gets_first_key_) return Store(response);
  const bool posted = shared::PostTaskAndReply(
      shared::QX_SEARCH, [job = job_, response] { job->read(&response->collections[0]); },
      weak_.Bind([this, response] { Store(response); }));
  if (!posted) End(MakeNoAccountError(kName));
}

// The first key is stored with the first page: to a change that names it some servers answer a key behind all mails,
// which are never listed then.
void CollectionSync::Store(const std::shared_ptr<as::SyncResponse>& response) {
  if (gets_first_key_) {
    first_key_ = response->collections[0].sync_key;
    return DoPrepare();
  }
  const bool takes_key = IsListing() || GetHeardFolders().contains(job_->mailbox);
  const auto store = [job = job_, response, first_key = first_key_, takes_key] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(job->mailbox.account_id);
    as::SyncCollectionResult& answer = response->collections[0];
    const bool stored = storage && storage->ExecuteInTransaction([&] {
      if (job->store && !job->store(storage, &answer)) return false;
      std::string before, key = answer.sync_key.empty() ? first_key : answer.sync_key;
      if (key.empty() || !takes_key) return true;
      storage::MailboxProvider* const folders = storage->mailbox_provider();
      if (job->mode != as::SyncRequestSerializer::kList && folders->GetActiveSyncKey(job->mailbox.Id, &before)) {
        key += GetNotes(before);
      }
      return folders->UpdateActiveSyncKey(job->mailbox.Id, key);
    });
    return stored ? nullptr : MakeStorageError(storage ? storage->GetLastError() : nullptr);
  };
  const bool posted = shared::PostTaskForResult(shared::QX_DB, store, weak_.Bind([this](const shared::ErrorPtr& error) {
    if (!error && IsListing()) GetHeardFolders().insert(job_->mailbox);
    End(error);
  }));
  if (!posted) End(MakeNoAccountError(kName));
}

void CollectionSync::End(const shared::ErrorPtr& error) {
  turn_.reset();
  const DoneCallback done = done_;  // it may delete this
  done(error);
}

void CollectionSync::SyncFoldersFirst(const shared::ErrorPtr& error) {
  if (job_->names_ids) return End(error);
  has_synced_folders_ = true;
  turn_.reset();
  SyncFolders(job_->mailbox.account_id, 2,
              weak_.Bind([this](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& fault) {
                fault ? End(fault) : WaitForTurn(job_->urgent);
              }));
}

// An id may name another mail from now on.
void CollectionSync::StartOver(const shared::ErrorPtr& error) {
  if (restarts_++ > 0) return End(error);
  first_key_.clear();
  LOG(INFO) << "Exchange.The server knows the client no more: " << job_->mailbox << " starts over.";
  ForgetFolder(job_->mailbox, weak_.Bind([this, error](bool stored) {
    if (!stored) return End(MakeStorageError());
    job_->names_ids ? End(error) : DoPrepare();
  }));
}

// The server answers questions about mails only after it has told of them.
void CollectionSync::ListFirst(const shared::ErrorPtr& error) {
  if (listings_++ > 0 || job_->names_ids) return End(error);
  turn_.reset();
  ListNewMails(job_->mailbox, {}, kAllMails, 2,
               weak_.Bind([this](const shared::ErrorPtr& fault, const entity::MailMetas&, const ListMailResult&) {
                 fault ? End(fault) : WaitForTurn(job_->urgent);
               }));
}

void CollectionSync::TryAgainLater(const shared::ErrorPtr& error) {
  constexpr int kMostDelays = 3;
  constexpr int64_t kDelayMs = 1000;
  if (delays_++ == kMostDelays) return End(error);
  LOG(INFO) << "Exchange.Sync of " << job_->mailbox << " is tried again: " << error;
  pause_.Start(kDelayMs, [this] { DoPrepare(); });
}

}  // namespace qx
