#include "engine/care/mail_free_flow.h"

#include <algorithm>

#include "engine/fetching/mail_fetch_service.h"
#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "model/lookup/update_cache.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

// The files are looked at, not only their rows.
bool IsWhole(const entity::Mail& mail) {
  const bool has_parts = !mail.contents.empty() || !mail.attachments.empty();
  return has_parts &&
         std::ranges::all_of(mail.contents, [](const auto& content) { return content->OrigBody != nullptr; }) &&
         std::ranges::all_of(mail.attachments, [](const auto& file) { return entity::HasWholeFile(*file); });
}

// Until then a listing does not take the message for a new mail, and a client that ends goes on with it at its next
// start.
bool QueueDeletion(storage::AccountStorage* storage, const storage::ServerPlace& place) {
  entity::SyncInfo deletion{.account_id = storage->account().id,
                            .account_kind = storage->account().kind,
                            .MailId = place.mail_id,
                            .RemoteId = place.remote_id,
                            .Mailbox = place.mailbox,
                            .Type = entity::kDeleteMail};
  return storage->sync_provider()->InsertUntold(&deletion);
}

bool DropDeletion(int64_t account, const storage::ServerPlace& place) {
  storage::SyncProvider* const queue = storage::GetSyncProvider(account);
  std::vector<entity::SyncInfo> changes;
  if (!queue || !queue->ReadByMail(place.mail_id, &changes)) return false;
  std::vector<int64_t> done;
  for (const entity::SyncInfo& change : changes) {
    if (change.Type == entity::kDeleteMail && change.Mailbox == place.mailbox) done.push_back(change.LocalId);
  }
  return queue->RemoveSyncInfos(done);
}

// The server has it no more.
void SettleMail(int64_t account, const storage::ServerPlace& place) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr mail;
  if (!storage) return;
  if (entity::TraitsOf(storage->account().kind).learns_changes) return void(DropDeletion(account, place));
  if (storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail, storage::RowScope::kAll) &&
      mail->RemoteId == place.remote_id) {
    storage->mailmeta_provider()->SetAsBackup({place.mail_id});
  }
}

// The server still has it.
bool UnmarkMail(int64_t account, const storage::ServerPlace& place) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  DropDeletion(account, place);
  entity::MailMetaPtr mail;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail, storage::RowScope::kAll))
    return false;
  // In another mailbox, or in one that the server has rebuilt, the id would name another message.
  if (mail->RemoteId != entity::kOnlyHere || mail->Mailbox != place.mailbox) return true;
  uint32_t uid_validity = place.uid_validity;
  if (entity::TraitsOf(storage->account().kind).ids_count_per_folder &&
      !storage->mailbox_provider()->GetUidValidity(place.mailbox, &uid_validity)) {
    return false;
  }
  const std::string remote_id = uid_validity == place.uid_validity ? place.remote_id : entity::kIdLost;
  return storage->ExecuteInTransaction([&] {
    return storage->mailmeta_provider()->SetRemoteId(place.mail_id, remote_id) &&
           storage->mailmeta_provider()->SetImported({place.mail_id}, entity::kNotImported);
  });
}

}  // namespace

MailFreeFlow::~MailFreeFlow() {
  if (deleting_ || !uncertain_.empty()) {
    shared::PostTaskToDb([account = account_.id] {  // the queue goes on with what the server may have heard of
      if (storage::SyncProvider* const queue = storage::GetSyncProvider(account)) queue->PublishAll();
    });
  }
  if (deleting_) return;
  const auto unmark = [this](const storage::ServerPlace& place) {
    shared::PostTaskToDb([account = account_.id, place] { UnmarkMail(account, place); });
  };
  if (marking_) unmark(*marking_);
  for (const MarkedMail& mail : group_) unmark(mail.place);
}

void MailFreeFlow::Start(const std::vector<entity::MailSizeMetaPtr>& mails, Progress progress, Result result) {
  progress_ = std::move(progress);
  result_ = std::move(result);
  for (const entity::MailSizeMetaPtr& mail : mails) total_ += static_cast<uint64_t>(std::max<int64_t>(mail->Size, 0));
  queue_.assign(mails.begin(), mails.end());
  progress_(freed_, total_);
  FreeNext();
}

void MailFreeFlow::FreeNext() {
  if (queue_.empty()) return group_.empty() ? Finish(nullptr) : StartDeleting();
  current_ = queue_.front();
  queue_.pop_front();
  fetched_ = false;
  Load();
}

void MailFreeFlow::Load() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_.id, mail = current_->LocalId] { return LoadMail(account, mail); },
      weak_.Bind([this](const Loaded& loaded) { DidLoad(loaded); }));
  if (!posted) Finish(shared::MakeDatabaseError(0, "Database", "The client ends."));
}

MailFreeFlow::Loaded MailFreeFlow::LoadMail(int64_t account, int64_t mail) {
  Loaded loaded;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (storage) loaded.mail = storage::LoadFullMail(storage, mail);
  if (!loaded.mail) return loaded;
  std::vector<entity::SyncInfo> changes;
  storage::GetServerPlace(storage, mail, &loaded.place);
  loaded.is_changing = !storage->sync_provider()->ReadByMail(mail, &changes) || !changes.empty();
  loaded.is_whole = IsWhole(*loaded.mail);
  return loaded;
}

void MailFreeFlow::DidLoad(const Loaded& loaded) {
  if (!loaded.mail) {  // the user has deleted it meanwhile
    CountFreed(*current_);
    return FreeNext();
  }
  if (const auto marked = uncertain_.find(current_->LocalId); marked != uncertain_.end()) {
    if (!loaded.is_whole) return FailCurrent();
    const storage::ServerPlace place = marked->second;
    uncertain_.erase(marked);
    return AddToGroup(place);
  }
  const bool on_server = storage::IsValidRemoteId(loaded.place.remote_id) && loaded.mail->meta->BelongsToServer();
  if (!on_server) return FreeNext();
  if (loaded.is_changing) return FailCurrent();
  if (loaded.is_whole) return SetAsBackup(loaded.place);
  if (std::exchange(fetched_, true)) {
    LOG(ERROR) << "Mail " << current_->LocalId << " cannot be brought here whole; the server keeps it.";
    return FailCurrent();
  }
  Fetch();
}

void MailFreeFlow::Fetch() {
  const auto done = [this](const entity::MailPtr& mail, const shared::ErrorPtr& error) {
    if (error || !mail) return FailCurrent();
    std::vector<int64_t> missing;
    for (const entity::MailAttachmentPtr& file : mail->attachments) {
      if (!entity::HasWholeFile(*file)) missing.push_back(file->LocalId);
    }
    FetchAttachments(std::move(missing));
  };
  FetchMail(account_.id, current_->LocalId, false, kPriority, {.fetch_done = weak_.Bind(done)});
}

void MailFreeFlow::FetchAttachments(std::vector<int64_t> missing) {
  if (missing.empty()) return Load();
  const int64_t attachment = missing.back();
  missing.pop_back();
  FetchAttachment(account_.id, current_->LocalId, attachment, kPriority,
                  weak_.Bind([this, missing = std::move(missing)](const shared::ErrorPtr& error) {
                    error ? FailCurrent() : FetchAttachments(missing);
                  }));
}

void MailFreeFlow::SetAsBackup(const storage::ServerPlace& place) {
  marking_ = place;
  const auto reply = weak_.Bind([this, place](bool marked) {
    marking_.reset();
    marked ? AddToGroup(place) : FailCurrent();
  });
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account = account_.id, place] { return MarkMail(account, place); }, reply)) {
    marking_.reset();
    FailCurrent();
  }
}

// Only as it was loaded: the user may have moved it since.
bool MailFreeFlow::MarkMail(int64_t account, const storage::ServerPlace& place) {
  const Loaded now = LoadMail(account, place.mail_id);
  if (!now.mail || !now.is_whole || now.is_changing) return false;
  if (now.place.remote_id != place.remote_id || now.place.mailbox != place.mailbox ||
      now.place.uid_validity != place.uid_validity) {
    return false;
  }
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  // No listing takes a stored mail away because a POP3 server lacks its message. So it keeps the id until the message
  // is gone, and is offered again when the client ends before.
  if (!entity::TraitsOf(storage->account().kind).learns_changes) return true;
  return storage->ExecuteInTransaction(
      [&] { return storage->mailmeta_provider()->SetAsBackup({place.mail_id}) && QueueDeletion(storage, place); });
}

void MailFreeFlow::AddToGroup(const storage::ServerPlace& place) {
  group_.push_back({current_, place});
  group_.size() < GetGroupSize() ? FreeNext() : StartDeleting();
}

void MailFreeFlow::StartDeleting() {
  deleting_ = true;
  DeleteGroup();
}

void MailFreeFlow::DidDeleteGroup(const std::vector<Outcome>& outcomes, const shared::ErrorPtr& error) {
  std::vector<entity::MailKey> gone;
  for (size_t i = 0; i < group_.size(); ++i) {
    const MarkedMail& mail = group_[i];
    if (outcomes[i] == Outcome::kGone) {
      CountFreed(*mail.meta);
      gone.push_back({account_.id, mail.meta->LocalId});
      shared::PostTaskToDb([account = account_.id, place = mail.place] { SettleMail(account, place); });
      continue;
    }
    failed_.push_back(mail.meta);
    if (outcomes[i] == Outcome::kUnknown) {
      uncertain_[mail.meta->LocalId] = mail.place;
    } else {
      shared::PostTaskToDb([account = account_.id, place = mail.place] { UnmarkMail(account, place); });
    }
  }
  group_.clear();
  deleting_ = false;
  UpdateCachedFlags(gone, kSetOnlyHere);
  error ? Finish(error) : FreeNext();
}

void MailFreeFlow::CountFreed(const entity::MailSizeMeta& mail) {
  freed_ += static_cast<uint64_t>(std::max<int64_t>(mail.Size, 0));
  progress_(freed_, total_);
}

void MailFreeFlow::FailCurrent() {
  failed_.push_back(current_);
  FreeNext();
}

void MailFreeFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Free finish: left=" << queue_.size() << ", fail=" << failed_.size();
  const bool all = failed_.empty() && !error;
  queue_.insert(queue_.end(), failed_.begin(), failed_.end());
  failed_.clear();
  const Result result = result_;
  result(error || all ? error : shared::MakeNetError(1, "Net", "Not all free success"));
}

}  // namespace qx
