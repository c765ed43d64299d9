/*
 * Moves the mails of one account from its old folder into the mailboxes here, in batches that can
 * be resumed. Start queues the sources, OpenNextFolder opens a loader at the stored resume point,
 * and TakeBatch hands a batch to StoreBatch, which saves it in a database task. While that runs,
 * ReadAhead reads on into ahead_; DidSaveBatch then adopts the new record and takes the next
 * batch. Mails and resume point are stored in one transaction, so an interrupted import goes on
 * where the stored mails end.
 */
#include "engine/import/folder_import.h"

#include <algorithm>
#include <numeric>

#include "engine/import/account_key.h"
#include "engine/import/folder_list.h"
#include "engine/import/known_mails.h"
#include "engine/import/migration_states.h"
#include "engine/import/uidl_file.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/server_ids/vanished_mails.h"
#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/fingerprint.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/vfs.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_files.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/outgoing_mail.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/uid_providers.h"

namespace migration {
namespace {

constexpr char kOutboxPoint[] = "\toutbox";  // no folder has this id

// Of a folder, in the account's record.
class ResumePoint {
 public:
  explicit ResumePoint(const std::string& name) : position_(name), time_(name + "\ttime"), nth_(name + "\tnth") {}

  ReadMark Read(const AccountRecord& account) const {
    const auto& stored = account.mboxIndex;
    const auto last = stored.find(position_), time = stored.find(time_), nth = stored.find(nth_);
    ReadMark mark;
    // Stored is the index of the last mail read, not the next: position 250 is written as 249 and
    // read back as 250.
    if (last != stored.end()) mark.position = last->second + 1;
    // Time and nth only make sense together, so one without the other is ignored.
    if (time != stored.end() && nth != stored.end()) mark.last.emplace(time->second, nth->second);
    return mark;
  }

  void Write(const ReadMark& mark, AccountRecord* account) const {
    account->mboxIndex[position_] = static_cast<int32_t>(mark.position) - 1;
    if (!mark.last) return;
    account->mboxIndex[time_] = mark.last->first;
    account->mboxIndex[nth_] = mark.last->second;
  }

 private:
  const std::string position_, time_, nth_;
};

// Each transaction waits for the disk. What is read while one runs goes into the next, as long as others who need the
// database do not wait too long for their turn.
bool MayGrow(const MailBatch& batch) {
  constexpr size_t kMostMails = 500;
  constexpr int64_t kMostBytes = 32 << 20;
  // Asked before each further read, so a batch of 499 mails may still grow beyond 500 by the one
  // read that follows. A count of 0 means that nothing was left to read.
  return batch.count > 0 && batch.mails.size() < kMostMails && batch.bytes < kMostBytes && !batch.cannot_write;
}

// So that its server does not send them again, also where the earlier list of them is missing; but for those that could
// not be read here.
bool NoteUids(storage::AccountStorage* storage, const MailBatch& batch) {
  storage::PopUidProvider* const provider = storage->pop_uid_provider();
  if (!provider) return !storage->rorav_uid_provider() || storage->rorav_uid_provider()->Remove(batch.lost_uids);
  std::set<std::string> uids;
  for (const auto& mail : batch.mails) {
    if (storage::IsValidRemoteId(mail->meta->RemoteId)) uids.insert(mail->meta->RemoteId);
  }
  // Removal comes last, so an id that is both among the mails and among the lost ends up removed.
  return provider->InsertImported(uids, true) && provider->Remove(batch.lost_uids);
}

// Neither folder nor server id goes in: a mail keeps its fingerprint when it is moved, or when
// TakeSecondIds or ReplaceCopies gives it another id.
int64_t MakeFingerprint(const entity::MailMeta& mail) {
  return shared::MakeFingerprint(std::to_string(mail.OrigDate) + ' ' + std::to_string(mail.Size) + ' ' +
                                 mail.MessageId + ' ' + mail.Subject);
}

// Attachments that were out of reach when their mail came: the disk that has them may be back. The mail may lie in
// several folders. missing: some cannot be stored now, and keep no mail away.
bool CompleteFiles(storage::AccountStorage* storage, const entity::Mail& old, bool* missing) {
  entity::MailMetas stored;
  if (!storage::FindSameMails(storage, *old.meta, storage::RowScope::kLive, &stored)) return false;
  for (const entity::MailMetaPtr& mail : stored) {
    std::vector<entity::MailAttachmentPtr> files, links;
    if (MakeFingerprint(*mail) != MakeFingerprint(*old.meta)) continue;
    if (!storage->attachment_provider()->GetAttachmentsByMailId(mail->LocalId, &files, &links)) return false;
    for (size_t i = 0; i < std::min(files.size(), old.attachments.size()); ++i) {
      const entity::MailAttachment& found = *old.attachments[i];
      // Attachments are matched by position and name, and only one that is empty here and has
      // content there is filled.
      if (files[i]->Size != 0 || found.Size == 0 || files[i]->Name != found.Name) continue;
      // Copied, not moved, as the next stored copy of this mail may need the same file.
      if (!storage::TakeOverFile(storage, found.download_path, storage::FileTransfer::kCopy, files[i].get())) {
        *missing = true;
        continue;
      }
      if (!storage->attachment_provider()->UpdateAttachment(*files[i])) return false;
      storage->vfs()->DeleteMessage(mail->LocalId);  // it has more now
    }
  }
  return true;
}

// What came up in an earlier import lies where the user has put it since, or he has deleted it.
bool LeaveOutImported(storage::AccountStorage* storage, const AccountRecord& record, const entity::Mailbox& target,
                      MailBatch* batch) {
  storage::MailPropertyProvider* const provider = storage->property_provider();
  // The number of this import, 0 for the first, which has no earlier one to look up.
  const auto import = static_cast<int32_t>(record.earlierPaths.size());
  // The complement of a fingerprint says that files of this mail are missing.
  std::set<int64_t> all, known, incomplete;
  for (const auto& mail : batch->mails) {
    const int64_t fingerprint = MakeFingerprint(*mail->meta);
    all.insert(fingerprint);
    // The mark shares the store of the fingerprints: a mail with fingerprint 7 is marked by -8,
    // and ~-8 gives 7 again.
    if (batch->without_files.contains(mail.get())) incomplete.insert(~fingerprint);
  }
  bool missing = !incomplete.empty();
  if (import > 0 && !provider->FindImported(all, import, &known)) return false;
  if (!known.empty()) {
    std::set<int64_t> marks, found;
    for (const int64_t fingerprint : known) marks.insert(~fingerprint);
    if (!provider->FindImported(marks, import, &found)) return false;
    for (const auto& mail : batch->mails) {
      // Known and marked: an earlier import stored this mail without some of its files, so they
      // are tried again before the mail is dropped from the batch.
      if (!found.contains(~MakeFingerprint(*mail->meta))) continue;
      if (!CompleteFiles(storage, *mail, &missing)) return false;
    }
    // Only now, since CompleteFiles needs the mails with their attachments.
    std::erase_if(batch->mails, [&](const auto& mail) { return known.contains(MakeFingerprint(*mail->meta)); });
  }
  if (missing) incomplete.insert(MakeMissingFilesMark(import));
  // The known ones are still in all, so they are recorded for this import, too.
  return provider->AddImported(all, import) && provider->AddImported(incomplete, import);
}

// Where a mail has two, the server of today knows the second.
bool TakeSecondIds(storage::AccountStorage* storage, MailBatch* batch) {
  return !storage->rorav_uid_provider() || std::ranges::all_of(batch->mails, [&](const auto& mail) {
    std::string& id = mail->meta->RemoteId;
    std::set<std::string> ids;
    if (!storage::IsValidRemoteId(id)) return true;
    if (!storage->rorav_uid_provider()->GetIds(id, &ids)) return false;
    // The first id that differs is taken; a mail with just one keeps it.
    const auto other = std::ranges::find_if(ids, [&](const std::string& each) { return each != id; });
    if (other != ids.end()) id = *other;
    return true;
  });
}

// A mail without an id may have come from the server meanwhile: it takes the place of that copy.
bool ReplaceCopies(storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch,
                   std::vector<int64_t>* replaced) {
  const entity::AccountTraits& traits = entity::TraitsOf(storage->account().kind);
  if (!traits.keeps_ids) return true;
  const std::string inbox = storage::FindMailboxOfType(storage, entity::kInbox).Id;
  for (const auto& mail : batch->mails) {
    entity::MailMeta& meta = *mail->meta;
    entity::MailMetas copies;
    if (storage::IsValidRemoteId(meta.RemoteId)) continue;
    if (!storage::FindCopies(storage, meta, target.Id, &copies)) return false;
    // A copy that an earlier mail of the batch has claimed is passed over, so two equal old mails
    // do not take the same id.
    const auto found = std::ranges::find_if(copies, [&](const entity::MailMetaPtr& copy) {
      return copy->Imported == entity::kNotImported && storage::IsValidRemoteId(copy->RemoteId) &&
             std::ranges::count(*replaced, copy->LocalId) == 0;
    });
    if (found == copies.end()) continue;
    const entity::MailMeta& copy = **found;
    meta.RemoteId = copy.RemoteId;
    const bool was_moved = !traits.keeps_folders && copy.Mailbox != inbox;  // by the user, since it came
    if (was_moved) meta.Mailbox = copy.Mailbox;
    // Read in one place is read, and starred in one place is starred.
    meta.Unread = meta.Unread && copy.Unread;
    meta.Starred = meta.Starred || copy.Starred;
    replaced->push_back(copy.LocalId);
  }
  // The copies go in the transaction that stores their replacements, so a rollback brings them
  // back.
  return replaced->empty() || qx::StoreVanishedMails(storage, *replaced, false);
}

// True also where no file is expected: the attachment names no source, or it is a huge one.
bool HasItsFile(const entity::MailAttachmentPtr& attachment) {
  return attachment->download_path.empty() || !attachment->LocalPath.empty() || attachment->IsHuge();
}

// Nobody will store it as it is.
void DeleteAttachments(int64_t account, const MailBatch& batch) {
  qx::RecvTempFileDeleter deleter;
  for (const auto& mail : batch.mails) deleter.Add(account, *mail);
}

}  // namespace

// True: the caller may go on. False: the import has been given another state or has failed, and
// the caller must return at once, without touching the current account.
bool CheckOldFolder(const ContextPtr& context) {
  const AccountRecord& account = *context->GetAccount();
  if (platform::IsFolder(account.accountPath)) return true;
  const bool is_here = platform::IsFolder(context->appPath);
  // The old installation is there and only this account's folder in it is gone: that is noted as a
  // loss, and the import goes on without it.
  if (is_here && platform::IsInside(account.accountPath, context->appPath)) {
    context->AddLoss({.kind = Loss::kFolder, .email = account.email, .name = platform::NameOf(account.accountPath)});
    return true;
  }
  if (is_here || context->is_late) {
    // Copied before the erase, which ends the life of the record that account refers to.
    // Afterwards current lies behind the last account, so none is selected.
    context->missing_folder = account.accountPath;
    context->accounts.erase(context->accounts.begin() + static_cast<ptrdiff_t>(context->current));
    context->current = context->accounts.size();
    context->ContinueWith(std::make_unique<PrepareCheckState>());
    return false;
  }
  context->Fail(std::make_shared<shared::Error>(shared::Error::kMigration, MigrationContext::kDataGone, "Migration",
                                                context->appPath));
  return false;
}

// One mark for each import, kept among the fingerprints, so a single lookup tells whether files
// are missing from it.
int64_t MakeMissingFilesMark(int32_t import) {
  return shared::MakeFingerprint("files are missing " + std::to_string(import));
}

// Adds up the positions reached, with mails that were lost or left out. Folders at 120 and 30 and
// an outbox at 5 make 155, which is cut to 150 if the account has only 150 mails.
int64_t CountTakenMails(const AccountRecord& account) {
  size_t count = ResumePoint(kOutboxPoint).Read(account).position;
  for (const auto& [mailbox, folder] : account.accountMbox) count += ResumePoint(mailbox).Read(account).position;
  return std::min<int64_t>(static_cast<int64_t>(count), account.mailsCount);
}

FolderImport::FolderImport(ContextPtr context, MailLoader::Purpose purpose, double stage_share, Sift sift)
    : context_(std::move(context)), purpose_(purpose), stage_share_(stage_share), sift_(std::move(sift)) {}

void FolderImport::Start(const entity::Mailboxes& mailboxes, std::function<void()> done) {
  done_ = std::move(done);
  const AccountRecord& account = *context_->GetAccount();
  if (!CheckOldFolder(context_)) return;
  for (const entity::Mailbox& mailbox : mailboxes) {
    const auto folder = account.accountMbox.find(mailbox.Id);
    if (folder == account.accountMbox.end()) continue;
    sources_.push_back({mailbox, folder->second, mailbox.Id});
    // The outbox goes into the same mailbox as the drafts. It needs a resume point of its own, or
    // each would overwrite the position of the other.
    if (folder->second == EarlierFolder::kDrafts) {
      sources_.push_back({mailbox, EarlierFolder::kOutbox, kOutboxPoint});
    }
  }
  OpenNextFolder();
}

void FolderImport::OpenNextFolder() {
  if (next_ == sources_.size()) return done_();
  const AccountRecord& account = *context_->GetAccount();
  // next_ already points behind the source in work, which is why the other methods use next_ - 1.
  // A folder that cannot be opened is thereby passed over.
  const Source& source = sources_[next_++];
  loader_ = std::make_unique<MailLoader>(account, source.target, source.folder, purpose_);
  const bool opened =
      loader_->Open(ResumePoint(source.resume_point).Read(account), [this] { return context_->IsStopping(); });
  if (!opened && !CheckOldFolder(context_)) return;
  // Posted, not called: many empty or unreadable folders in a row do not deepen the stack, and
  // other tasks of this thread get their turn.
  shared::PostTaskToCurrentThread(binder_.Bind([this, opened] { opened ? TakeBatch() : OpenNextFolder(); }));
}

MailBatch FolderImport::ReadBatch() {
  return loader_->ReadBatch([this] { return context_->IsStopping(); }, single_ > 0 ? 1 : MailLoader::kMostMails);
}

void FolderImport::ReadAhead() {
  // Nothing is read ahead while mails are stored singly, as a refusal would throw it away.
  if (!is_storing_ || single_ > 0) return;
  if (!ahead_) {
    ahead_ = ReadBatch();
  } else if (!MayGrow(*ahead_)) {
    return;
  } else {
    MailBatch next = ReadBatch();
    // The files of this part are deleted and the loader goes back over it, so it is read again
    // once the earlier part has been stored.
    if (next.cannot_write) {  // what was read before can be stored
      DeleteAttachments(context_->GetAccount()->qxId, next);
      loader_->StepBack(next.count);
      return;
    }
    if (next.count == 0) return;
    ahead_->Append(std::move(next));
  }
  // One read for each task, so that the reply of the database can come in between; DidSaveBatch
  // then ends the loop by clearing is_storing_.
  shared::PostTaskToCurrentThread(binder_.Bind([this] { ReadAhead(); }));
}

void FolderImport::TakeBatch() {
  MailBatch batch = ahead_ ? *std::exchange(ahead_, std::nullopt) : ReadBatch();
  if (context_->IsStopping()) return;
  if (batch.cannot_write) {
    DeleteAttachments(context_->GetAccount()->qxId, batch);
    // An account without a path has been removed here meanwhile. That ends only its own import,
    // while a full disk ends the whole.
    const bool is_gone =
        storage::AccountPathProvider::GetInstance()->GetAccountPath(context_->GetAccount()->qxId).empty();
    return is_gone ? SkipAccount() : context_->FailToStore("Attachments cannot be written.");
  }
  // Counts down the mails of a refused batch: from 200 to 199 after one. At 0 the next read is a
  // full batch again. The minimum keeps the unsigned value from wrapping.
  single_ -= std::min(single_, batch.count);
  // A batch of losses alone is stored nevertheless, so that they are noted and the position moves
  // past them.
  if (batch.count == 0 && batch.losses.empty()) return OpenNextFolder();
  // When the disk was taken away, what cannot be read is not lost.
  const int64_t account = context_->GetAccount()->qxId;
  if (!batch.losses.empty() && !CheckOldFolder(context_)) return DeleteAttachments(account, batch);
  // A copy carries the new position. The account itself changes only when DidSaveBatch learns that
  // the batch was stored.
  AccountRecord record = *context_->GetAccount();
  ResumePoint(sources_[next_ - 1].resume_point).Write(batch.mark, &record);
  StoreBatch(record, std::move(batch));
}

void FolderImport::StoreBatch(const AccountRecord& record, MailBatch batch) {
  // Counted now, as the batch is moved into the task below.
  const size_t count = batch.count, mails = batch.mails.size();
  AddSecondIds(&batch.lost_uids);
  for (Loss& loss : batch.losses) context_->AddLoss(std::move(loss));
  const Source& source = sources_[next_ - 1];
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [context = context_, before = *context_->GetAccount(), record, target = source.target, sift = sift_,
       batch = std::move(batch)]() mutable {
        return context->StoreNews() ? SaveBatch(before, record, target, sift, &batch) : Saved();
      },
      binder_.Bind([=, this](const Saved& saved) { DidSaveBatch(record, count, mails, saved); }));
  if (!posted) return context_->FailToStore("The databases are closed.");
  is_storing_ = true;
  shared::PostTaskToCurrentThread(binder_.Bind([this] { ReadAhead(); }));
}

FolderImport::Saved FolderImport::SaveBatch(const AccountRecord& before, const AccountRecord& record,
                                            const entity::Mailbox& target, const Sift& sift, MailBatch* batch) {
  qx::RecvTempFileDeleter deleter;
  // Added before anything can return or drop mails from the batch, so the temporary files of all
  // of them are covered. If the batch is refused, the loader reads it again.
  for (const auto& mail : batch->mails) deleter.Add(record.qxId, *mail);
  storage::AccountStorage* const storage = storage::GetAccountStorage(record.qxId);
  if (!storage) return {.result = kAccountGone};
  Saved saved{.record = record};
  std::vector<entity::MailPtr> mails;
  bool takes_files = true;  // the disk
  const auto save = [&](const std::shared_ptr<entity::Mail>& mail) {
    mails.push_back(mail);
    // Other mails than drafts are stored also without the files that find no place.
    const bool stored = storage::SaveMail(storage, mail);
    const bool is_whole = std::ranges::all_of(mail->attachments, HasItsFile);
    // Tells a full disk from a bad mail. Stored but not whole means that the disk took no file.
    // Not stored is the mail's own fault, except for a draft that lacks a file, since drafts are
    // not stored without them.
    takes_files = is_whole || (!stored && target.Type != entity::kDrafts);
    return stored && is_whole;
  };
  if (!batch->mails.empty()) saved.first_subject = batch->mails.front()->meta->Subject;
  // Noted before the transaction, which drops mails from the batch and changes their ids.
  saved.refused_uids = batch->lost_uids;
  for (const auto& mail : batch->mails) saved.refused_uids.push_back(mail->meta->RemoteId);
  std::vector<int64_t> replaced;
  const bool stored = storage->ExecuteInTransaction([&] {
    if (!LeaveOutImported(storage, record, target, batch) || !TakeSecondIds(storage, batch)) return false;
    if (!(sift ? sift(storage, target, batch) : ReplaceCopies(storage, target, batch, &replaced))) return false;
    // Counted after sifting, so mails that were left out do not count as taken.
    saved.record.mailsTaken += static_cast<int32_t>(batch->mails.size());
    // The flush comes last, so the files are on disk before the commit makes the database refer to
    // them. If it fails, that counts as a fault of the disk.
    return std::ranges::all_of(batch->mails, save) && storage->search_provider()->IndexMails(mails) &&
           NoteUids(storage, *batch) && StoreAccountRecord(saved.record) && (takes_files = storage->vfs()->Flush());
  });
  if (!stored) {
    LOG(ERROR) << "Migration save mail failure.";
    // After the rollback the old record is written as a probe. If that works, the database is well
    // and the batch is to blame: refused, and worth trying mail by mail. It must be the old
    // record, as the new one would skip the mails that were not stored.
    const bool is_disk_well = takes_files && !storage->GetLastError() &&
                              storage->ExecuteInTransaction([&] { return StoreAccountRecord(before); });
    saved.result = is_disk_well ? kRefused : kFailed;
    return saved;
  }
  // Only after the commit, as a rollback would have kept these mails.
  if (!replaced.empty()) {
    shared::PostTaskToMain([id = record.qxId, replaced] { qx::TellVanishedMails(id, replaced, false); });
  }
  for (const entity::MailPtr& mail : mails) saved.mails.push_back(mail->meta->LocalId);
  saved.result = kStored;
  return saved;
}

void FolderImport::SkipAccount() {
  context_->GetAccount()->currentMigrationType = kAccountDone;
  context_->ContinueWith(MakeAccountState());
}

// A mail that cannot be stored keeps no other away.
void FolderImport::SaveSingly(const AccountRecord& record, size_t count, size_t mails, const Saved& refused) {
  // What was read ahead lies behind the refused batch, so the loader goes back over it first. With
  // 200 refused and 300 ahead it steps back 300, then 200, and 200 single reads follow.
  if (ahead_) {
    DeleteAttachments(context_->GetAccount()->qxId, *ahead_);
    loader_->StepBack(ahead_->count);
    ahead_.reset();
  }
  if (mails > 1) {
    loader_->StepBack(count);
    single_ = count;
    return TakeBatch();
  }
  const Source& source = sources_[next_ - 1];
  // The mail that failed alone is replaced by a batch without mails: it is noted as a loss, its
  // ids are given up so that the server may send it, and the position moves past it.
  MailBatch without;
  without.count = count;
  without.losses.push_back({.email = record.email, .folder = source.target.DisplayName, .name = refused.first_subject});
  without.lost_uids = refused.refused_uids;
  StoreBatch(record, std::move(without));
}

// A POP3 server tells one of two, and the earlier list has both.
void FolderImport::AddSecondIds(std::vector<std::string>* uids) {
  const AccountRecord& account = *context_->GetAccount();
  if (uids->empty() || !KeepsServerIds(account)) return;
  if (!second_ids_) {
    // Filled even if the file cannot be opened, so it is tried only once.
    second_ids_.emplace();
    UidlFile file(KeyOf(account).kind, account.accountPath);
    if (file.Open()) file.ReadMap(&*second_ids_);
  }
  // A copy, as uids grows in the loop. With the pair a1 and b1, a lost b1 adds a1, and a lost a1
  // adds b1.
  const std::set<std::string> lost(uids->begin(), uids->end());
  for (const auto& [uid, other] : *second_ids_) {
    if (lost.contains(uid) && !other.empty()) uids->push_back(other);
    if (lost.contains(other)) uids->push_back(uid);
  }
}

void FolderImport::DidSaveBatch(const AccountRecord& record, size_t count, size_t mails, const Saved& saved) {
  is_storing_ = false;
  if (saved.result == kFailed && ahead_) DeleteAttachments(record.qxId, *ahead_);
  if (saved.result == kFailed) return context_->FailToStore("Mails cannot be stored.");
  if (saved.result == kAccountGone) return SkipAccount();
  // Not even a batch without mails was accepted. Going on to SaveSingly would repeat this without
  // end.
  if (saved.result == kRefused && mails == 0) return context_->FailToStore("Mails cannot be stored.");
  if (saved.result == kRefused) return SaveSingly(record, count, mails, saved);
  LOG(INFO) << "Migrate save mail count " << saved.mails.size();
  *context_->GetAccount() = saved.record;
  const Source& source = sources_[next_ - 1];
  if (!saved.mails.empty()) context_->MailMigrateFinished(record.qxId, source.target.Id, saved.mails);
  const auto add = [](int64_t sum, const AccountRecord& account) { return sum + account.mailsCount; };
  const int64_t total = std::accumulate(context_->accounts.begin(), context_->accounts.end(), int64_t{0}, add);
  // Measured against the mails of all accounts: 50 of 2000 with a stage share of 0.5 advance the
  // stage by 0.0125. Without any mails the division is avoided.
  const double share = total == 0 ? 1 : static_cast<double>(count) / static_cast<double>(total);
  context_->ReportProgress(MigrationContext::kMailsStage, share * stage_share_);
  // Continues with what ReadAhead has gathered, or reads anew if there is nothing.
  TakeBatch();
}

}  // namespace migration
