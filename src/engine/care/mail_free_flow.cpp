/*
 * Takes mails off their server while a whole copy stays here. An item goes from queue_ to
 * current_, where it is loaded, completed, given its own bytes and marked, and then to group_,
 * whose mails are deleted on the server together. What fails waits in failed_ until Finish puts it
 * back into queue_ for another run. Database and file work runs in tasks on other threads, and
 * their replies come back through weak_. The state of an item decides which step may follow and
 * what the destructor has to undo.
 */
#include "engine/care/mail_free_flow.h"

#include <algorithm>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "model/lookup/update_cache.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/vfs.h"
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
  // A mail with neither contents nor attachments is not whole. all_of is true for empty lists, so
  // without this test a mail of which only the row is here would pass.
  const bool has_parts = !mail.contents.empty() || !mail.attachments.empty();
  return has_parts &&
         std::ranges::all_of(mail.contents, [](const auto& content) { return content->OrigBody != nullptr; }) &&
         std::ranges::all_of(mail.attachments, [](const auto& file) { return entity::HasWholeFile(*file); });
}

// A server may answer with nothing, or with the half of it.
bool HoldsMail(const std::string& message, const entity::Mail& mail) {
  platform::File file;
  return file.Open(message, platform::File::kRead) && file.size() > 0 &&
         std::ranges::all_of(mail.attachments, [&](const entity::MailAttachmentPtr& attachment) {
           // The size is a lower bound, held against each attachment by itself: with one of
           // 5,000,000 transferred bytes, a file of 2,000,000 is refused.
           return file.size() >= static_cast<int64_t>(attachment->TransferredSize);
         });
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
    // Other changes that wait for the same mail, and a deletion meant for another mailbox, stay in
    // the queue.
    if (change.Type == entity::kDeleteMail && change.Mailbox == place.mailbox) done.push_back(change.LocalId);
  }
  return queue->RemoveSyncInfos(done);
}

// The server has it no more.
void SettleMail(int64_t account, const storage::ServerPlace& place) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr mail;
  if (!storage) return;
  DropDeletion(account, place);
  // The row is marked only while it still names the place that was deleted. One that MarkMail has
  // marked before no longer has that id and is left as it is; one that kept its id until now is
  // marked here.
  if (storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail, storage::RowScope::kAll) &&
      mail->RemoteId == place.remote_id && mail->Mailbox == place.mailbox) {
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
  if (mail->RemoteId != entity::kOnlyHere) return storage->vfs()->DeleteMessage(place.mail_id);
  // The user has moved the mail since it was marked. It stays marked and keeps its message,
  // because the old id does not belong to the new mailbox.
  if (mail->Mailbox != place.mailbox) return true;
  uint32_t uid_validity = place.uid_validity;
  if (entity::TraitsOf(storage->account().kind).ids_count_per_folder &&
      !storage->mailbox_provider()->GetUidValidity(place.mailbox, &uid_validity)) {
    return false;
  }
  // Where ids do not count per folder, uid_validity still equals that of the place, and the id
  // comes back. Otherwise the mailbox decides: marked under validity 7, the mail gets its id back
  // if the mailbox still has 7, and kIdLost if it has 8.
  const std::string remote_id = uid_validity == place.uid_validity ? place.remote_id : entity::kIdLost;
  const bool unmarked = storage->ExecuteInTransaction([&] {
    return storage->mailmeta_provider()->SetRemoteId(place.mail_id, remote_id) &&
           storage->mailmeta_provider()->SetImported({place.mail_id}, entity::kNotImported);
  });
  // The stored message goes last. If the row could not be unmarked, the mail may count as being
  // only here and still needs it.
  return unmarked && storage->vfs()->DeleteMessage(place.mail_id);
}

// QX_FILE. As a file that may be moved; "": it could not be written.
std::string MakeFile(int64_t account, const FetchedMessage& message) {
  // Without text the message is a file already, and its path is passed on. Text is written under a
  // new GUID, so that two messages do not meet under one name.
  if (!message.text) return message.path;
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account);
  const std::string path = platform::JoinPath(folder, platform::NewGuid());
  return platform::CreateFolder(folder) && platform::WriteFile(path, *message.text) ? path : "";
}

// QX_DB. On the disk before the server hears anything.
bool KeepMessage(int64_t account, int64_t mail, const std::string& path) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  const std::shared_ptr<entity::Mail> stored = storage ? storage::LoadFullMail(storage, mail) : nullptr;
  // The mail is loaded anew, since it may have been deleted during the fetch. The steps stop at
  // the first failure, so a message that is too short is not stored, and success is told only
  // after the flush.
  const bool kept =
      stored && HoldsMail(path, *stored) && storage->vfs()->PutMessage(mail, path) && storage->vfs()->Flush();
  if (!kept) platform::DeletePath(path, false);
  return kept;
}

}  // namespace

MailFreeFlow::~MailFreeFlow() {
  bool told = false;
  // kMarking is undone like kMarked: the reply has not come, so the row may be marked or not, and
  // UnmarkMail looks for itself. kTold is left marked, because the server may have deleted the
  // mail. The tasks take copies, as the flow is gone when they run.
  const auto leave = [&](const Item& mail) {
    told |= mail.state == State::kTold;
    if (mail.state != State::kMarking && mail.state != State::kMarked) return;
    shared::PostTaskToDb([account = account_.id, place = mail.place] { UnmarkMail(account, place); });
  };
  std::ranges::for_each(queue_, leave);
  leave(current_);
  std::ranges::for_each(group_, leave);
  std::ranges::for_each(failed_, leave);
  if (!told) return;
  // Posted after the undoing, so that the deletions of unmarked mails can be dropped before the
  // rest is published.
  shared::PostTaskToDb([account = account_.id] {  // the queue goes on with what the server may have heard of
    if (storage::SyncProvider* const queue = storage::GetSyncProvider(account)) queue->PublishAll();
  });
}

void MailFreeFlow::Start(const std::vector<entity::MailSizeMetaPtr>& mails, Progress progress, Result result) {
  progress_ = std::move(progress);
  result_ = std::move(result);
  for (const entity::MailSizeMetaPtr& mail : mails) {
    // A negative size counts as 0, here as in CountFreed, so that both sums are made in the same
    // way.
    total_ += static_cast<uint64_t>(std::max<int64_t>(mail->Size, 0));
    queue_.push_back({.meta = mail});
  }
  progress_(freed_, total_);
  FreeNext();
}

void MailFreeFlow::FreeNext() {
  // Whatever is still in current_ is dropped here. In this way a mail that has nothing to free
  // leaves the flow.
  current_ = {};
  // The last group may be smaller than the others: 23 mails in groups of 10 are deleted as 10, 10
  // and 3 if none fails.
  if (queue_.empty()) return group_.empty() ? Finish(nullptr) : DeleteGroup();
  current_ = std::move(queue_.front());
  queue_.pop_front();
  Load();
}

void MailFreeFlow::Load() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_.id, mail = current_.meta->LocalId] { return LoadMail(account, mail); },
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
  // Changes that cannot be read count as pending, so that in doubt the server keeps the mail.
  loaded.is_changing = !storage->sync_provider()->ReadByMail(mail, &changes) || !changes.empty();
  loaded.is_whole = IsWhole(*loaded.mail);
  loaded.has_message = HoldsMail(storage->vfs()->MessagePathOf(mail), *loaded.mail);
  return loaded;
}

void MailFreeFlow::DidLoad(const Loaded& loaded) {
  if (!loaded.mail) {  // the user has deleted it meanwhile
    CountFreed(*current_.meta);
    return FreeNext();
  }
  // A mail of an earlier run whose deletion was not confirmed. This must come before the test for
  // the server: its row may be marked already, and it would be dropped as if there were nothing to
  // do. It still has its place from then and goes straight to another deletion.
  if (current_.state == State::kTold) return loaded.is_whole ? AddToGroup() : FailCurrent();
  const bool on_server = storage::IsValidRemoteId(loaded.place.remote_id) && loaded.mail->meta->BelongsToServer();
  if (!on_server) return FreeNext();
  if (loaded.is_changing) return FailCurrent();
  if (loaded.is_whole) {
    // From here on the server is asked about this place, and MarkMail compares the row with it.
    current_.place = loaded.place;
    return loaded.has_message ? SetAsBackup() : FetchMessage();
  }
  // One try for each run. The first visit turns kOnServer into kFetched and goes on to Fetch; if
  // the mail comes back from Load and still lacks something, the old state is kFetched and it
  // fails, instead of being fetched without end.
  if (std::exchange(current_.state, State::kFetched) == State::kFetched) {
    LOG(ERROR) << "Mail " << current_.meta->LocalId << " cannot be brought here whole; the server keeps it.";
    return FailCurrent();
  }
  Fetch();
}

void MailFreeFlow::Fetch() {
  const auto done = [this](const entity::MailPtr& mail, const shared::ErrorPtr& error) {
    if (error || !mail) return FailCurrent();
    std::vector<int64_t> missing;
    // The attachments are known for certain only when the mail itself has come, so they are looked
    // through after it.
    for (const entity::MailAttachmentPtr& file : mail->attachments) {
      if (!entity::HasWholeFile(*file)) missing.push_back(file->LocalId);
    }
    FetchAttachments(std::move(missing));
  };
  FetchMail(account_.id, current_.meta->LocalId, false, kPriority, {.fetch_done = weak_.Bind(done)});
}

void MailFreeFlow::FetchAttachments(std::vector<int64_t> missing) {
  // Load judges the mail again by what is stored, not by what the fetches have reported. With 4
  // and 9 missing, 9 is fetched, then 4, and then the empty list leads here.
  if (missing.empty()) return Load();
  const int64_t attachment = missing.back();
  missing.pop_back();
  FetchAttachment(account_.id, current_.meta->LocalId, attachment, kPriority,
                  weak_.Bind([this, missing = std::move(missing)](const shared::ErrorPtr& error) {
                    error ? FailCurrent() : FetchAttachments(missing);
                  }));
}

// Signatures hold for the message as it is, and no builder makes it again.
void MailFreeFlow::FetchMessage() {
  const auto made =
      MailServer::Of(account_.kind)->MakeFetchMessageFlow({account_.id, current_.meta->LocalId}, kPriority);
  if (!made.flow) return FailCurrent();
  made.flow->Fetch(weak_.Bind(
      [this](const shared::ErrorPtr& error, const FetchedMessage& message) { DidFetchMessage(error, message); }));
}

void MailFreeFlow::DidFetchMessage(const shared::ErrorPtr& error, const FetchedMessage& message) {
  // No message may mean that the mail is gone from the server, which is no failure. LookForCurrent
  // finds out.
  if (error || message.empty()) return LookForCurrent();
  const auto keep = [this, mail = current_.meta->LocalId](const std::string& path) {
    const auto reply = [this](bool kept) { kept ? SetAsBackup() : FailCurrent(); };
    // Two tasks follow each other: MakeFile on the file thread, then KeepMessage on the database
    // thread. Where one fails or cannot be posted, the mail is not marked and stays on the server.
    if (path.empty() || !shared::PostTaskForResult(
                            shared::QX_DB, [=, account = account_.id] { return KeepMessage(account, mail, path); },
                            weak_.Bind(reply))) {
      FailCurrent();
    }
  };
  if (!shared::PostTaskForResult(
          shared::QX_FILE, [account = account_.id, message] { return MakeFile(account, message); }, weak_.Bind(keep))) {
    FailCurrent();
  }
}

// One that another client has deleted there stays here as it is.
void MailFreeFlow::LookForCurrent() {
  LookFor({current_.place}, weak_.Bind([this](const std::vector<Outcome>& outcomes, const shared::ErrorPtr&) {
    // The error is not looked at, so LookFor has to give an outcome for each place, in their
    // order, even when it fails. kUnknown counts as a failure here.
    if (outcomes[0] != Outcome::kGone) return FailCurrent();
    Settle({current_});
    FreeNext();
  }));
}

void MailFreeFlow::SetAsBackup() {
  // Set before the task is posted: if the flow is destroyed before the reply, the destructor must
  // know that the row may have been changed.
  current_.state = State::kMarking;
  const auto reply = [this](bool marked) {
    if (!marked) return FailCurrent();
    current_.state = State::kMarked;
    AddToGroup();
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account = account_.id, place = current_.place] { return MarkMail(account, place); },
          weak_.Bind(reply))) {
    FailCurrent();
  }
}

// Only as it was loaded: the user may have moved it since.
bool MailFreeFlow::MarkMail(int64_t account, const storage::ServerPlace& place) {
  // Loaded again in the same task that marks, because the user may have changed the mail since
  // DidLoad. A different id, mailbox or validity means that the server would be asked to delete
  // something else.
  const Loaded now = LoadMail(account, place.mail_id);
  if (!now.mail || !now.is_whole || !now.has_message || now.is_changing) return false;
  if (now.place.remote_id != place.remote_id || now.place.mailbox != place.mailbox ||
      now.place.uid_validity != place.uid_validity) {
    return false;
  }
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  // No listing takes a stored mail away because a POP3 server lacks its message. So it keeps the id until the message
  // is gone, and is offered again when the client ends before.
  if (!entity::TraitsOf(storage->account().kind).learns_changes) return true;
  // Mark and queued deletion come together or not at all. A mark alone would leave a message on
  // the server that nothing deletes after a restart.
  return storage->ExecuteInTransaction(
      [&] { return storage->mailmeta_provider()->SetAsBackup({place.mail_id}) && QueueDeletion(storage, place); });
}

void MailFreeFlow::AddToGroup() {
  group_.push_back(std::exchange(current_, {}));
  group_.size() < GetGroupSize() ? FreeNext() : DeleteGroup();
}

void MailFreeFlow::DeleteGroup() {
  Places places;
  for (Item& mail : group_) {
    // Before the request goes out: from now on the server may have deleted the mail, and the mark
    // must not be undone unless it says that the mail stays.
    mail.state = State::kTold;
    places.push_back(mail.place);
  }
  Delete(places, weak_.Bind([this, places](const shared::ErrorPtr& error) {
    // Success holds for the whole group. After an error some may be gone and others not, so
    // LookFor asks for each, and only its own error goes on to DidDeleteGroup.
    if (!error) return DidDeleteGroup(std::vector(places.size(), Outcome::kGone), nullptr);
    LOG(ERROR) << "Not all mails were deleted on the server: " << error;
    LookFor(places, weak_.Bind([this](const std::vector<Outcome>& outcomes, const shared::ErrorPtr& reason) {
      DidDeleteGroup(outcomes, reason);
    }));
  }));
}

void MailFreeFlow::DidDeleteGroup(const std::vector<Outcome>& outcomes, const shared::ErrorPtr& error) {
  std::vector<Item> gone;
  const std::vector<Item> group = std::exchange(group_, {});
  for (size_t i = 0; i < group.size(); ++i) {
    // For kGone, kStays and kUnknown, the first mail is settled, the second is unmarked and starts
    // anew in the next run, and the third stays kTold with its mark. The last two both wait in
    // failed_.
    if (outcomes[i] == Outcome::kGone) {
      gone.push_back(group[i]);
      continue;
    }
    failed_.push_back(group[i]);
    if (outcomes[i] == Outcome::kUnknown) continue;
    failed_.back().state = State::kOnServer;
    shared::PostTaskToDb([account = account_.id, place = group[i].place] { UnmarkMail(account, place); });
  }
  Settle(gone);
  error ? Finish(error) : FreeNext();
}

void MailFreeFlow::Settle(const std::vector<Item>& gone) {
  std::vector<entity::MailKey> keys;
  for (const Item& mail : gone) {
    CountFreed(*mail.meta);
    keys.push_back({account_.id, mail.meta->LocalId});
    shared::PostTaskToDb([account = account_.id, place = mail.place] { SettleMail(account, place); });
  }
  UpdateCachedFlags(keys, kSetOnlyHere);
}

void MailFreeFlow::CountFreed(const entity::MailSizeMeta& mail) {
  freed_ += static_cast<uint64_t>(std::max<int64_t>(mail.Size, 0));
  progress_(freed_, total_);
}

void MailFreeFlow::FailCurrent() {
  // Back to kOnServer, so that the next run may fetch again; as kFetched it would fail at once.
  // kTold has to stay, since the server may have deleted the mail.
  if (current_.state != State::kTold) current_.state = State::kOnServer;
  failed_.push_back(std::exchange(current_, {}));
  FreeNext();
}

void MailFreeFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Free finish: left=" << queue_.size() << ", fail=" << failed_.size();
  const bool all = failed_.empty() && !error;
  // Behind what an error has left in the queue, so that FreeNext goes on with the untried mails
  // first.
  std::ranges::move(failed_, std::back_inserter(queue_));
  failed_.clear();
  const Result result = result_;
  // An error that stopped the run is passed on, complete success gives null, and a run that came
  // to its end with failed mails gives the general error. The callback is a copy, because it may
  // destroy the flow.
  result(error || all ? error : shared::MakeNetError(1, "Net", "Not all free success"));
}

}  // namespace qx
