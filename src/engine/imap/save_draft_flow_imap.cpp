/*
 * Uploads one stored mail to its IMAP folder and writes the UID it gets there back to the
 * database. Run has the mail loaded on QX_DB; after that the flow ends at once, searches the
 * folder for a copy from an earlier attempt, or appends the mail. A UID from the search or from
 * the append goes to StorePlace, and an append that yields none is followed by a search. The
 * database steps are static and work on copied values; their results return through weak_ to the
 * methods that change the flow's state.
 */
#include "engine/imap/save_draft_flow_imap.h"

#include <algorithm>

#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/mail_changes.h"
#include "entity/attachment_file.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using Attachments = std::vector<entity::MailAttachmentPtr>;

constexpr const char* kName = "qx::SaveDraftFlowIMAP";

shared::ErrorPtr MakeConfigError() {
  return shared::MakeLogicError(0, kName, "IMAP config not found");
}

// The replay of the queue takes a database error for final, and this one is not.
shared::ErrorPtr MakeStorageError() {
  return shared::MakeLogicError(0, kName, "The draft cannot be read or marked now.");
}

// Whoever saves a draft, or moves an old mail, wants it on the server, though one of its files is gone for good. QX_DB.
bool LeaveOutLostFiles(storage::AccountStorage* storage, entity::Mail* mail, Attachments* left_out) {
  // The partition keeps the order and returns the tail of lost files: with a, b, c and b gone, the
  // list becomes a, c, b and `lost` covers b.
  const auto lost = std::ranges::stable_partition(mail->attachments, [](const entity::MailAttachmentPtr& attachment) {
    return platform::PathExists(entity::GetFilePath(*attachment));
  });
  // Stops at the first update that fails. The caller then takes the draft for unreadable, and
  // nothing is uploaded.
  const bool stored = std::ranges::all_of(lost, [&](const entity::MailAttachmentPtr& attachment) {
    LOG(ERROR) << "The file of attachment " << attachment->LocalId << " is gone. Its mail is uploaded without it.";
    auto* const part = dynamic_cast<entity::IMFMailAttachment*>(attachment.get());
    if (part) part->RemoteId.clear();  // there it is another part's
    return storage->attachment_provider()->UpdateAttachment(*attachment);
  });
  // `lost` is a view into mail->attachments, so it has to be copied out before the erase
  // invalidates it.
  left_out->assign(lost.begin(), lost.end());
  mail->attachments.erase(lost.begin(), lost.end());
  return stored;
}

}  // namespace

// mail_ is still null when LoadDraft found nothing to upload; then the Drafts folder is listed
// instead of the mail's own. Without a folder the flow succeeds all the same, just with no
// listing.
void SaveDraftFlowIMAP::FinishWithSuccess() {
  const entity::Mailbox folder = mail_ ? cache::GetMailboxById(account_id_, mail_->meta->Mailbox)
                                       : cache::GetMailboxByType(account_id_, entity::kDrafts);
  if (!folder.Id.empty()) ListNewMails(folder, {}, kAllMails, 2, {});
  FinishWith(nullptr);
}

void SaveDraftFlowIMAP::Run() {
  Start();
  // Tested before LoadDraft, because that marks a new draft as on its way. Without a config the
  // mark would stand for an upload that cannot begin.
  if (!CreateReceivingSessionInfo(account_id_)) return FinishWith(MakeConfigError());
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, mail = mail_id_] { return LoadDraft(account, mail); },
      weak_.Bind([this](const Draft& draft) { DidGetLocalMail(draft); }));
  // A task that was not posted brings no callback, so the flow has to end here.
  if (!posted) FinishWith(MakeStorageError());
}

// Has three outcomes: not readable ends the flow with a storage error, readable without a mail
// ends it with success, and readable with a mail goes on to the search or the upload.
SaveDraftFlowIMAP::Draft SaveDraftFlowIMAP::LoadDraft(int64_t account, int64_t mail) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return {};
  Draft draft{.readable = true, .mail = storage::LoadFullMail(storage, mail)};
  if (!draft.mail) return draft;
  // Moved after an upload that broke off: it belongs where that move begins, and may be there.
  std::vector<entity::SyncInfo> queued;
  if (!storage->sync_provider()->ReadByMail(mail, &queued)) return {};
  // The first queued move supplies both folder and id, so the checks below judge the mail as it
  // stood in the folder it leaves, and the search and the append go there too.
  if (const auto move = std::ranges::find(queued, entity::kMoveMail, &entity::SyncInfo::Type); move != queued.end()) {
    draft.mail->meta->Mailbox = move->Mailbox;
    draft.mail->meta->RemoteId = move->RemoteId;
  }
  const std::string& id = draft.mail->meta->RemoteId;
  // An old mail that the user had moved to the server, and has taken back.
  const bool is_unwanted = !draft.mail->meta->BelongsToServer() && id == entity::kIdLost;
  if (storage::IsValidRemoteId(id) || is_unwanted) {
    draft.mail = nullptr;  // valid: a listing has found it
  } else if (id == entity::kToBeUploaded || id.empty()) {
    // Written before the append can start. If the client ends after this, the next run finds
    // kIdOnItsWay and takes the branch below. If the mark cannot be written, readable becomes
    // false and there is no upload.
    draft.readable = storage->mailmeta_provider()->SetRemoteId(mail, entity::kIdOnItsWay);
  } else {
    draft.may_be_there = true;
  }
  if (draft.mail) {
    // Lost files are looked for only once the mark is stored, and a failure in either step makes
    // the draft unreadable.
    draft.readable = draft.readable && LeaveOutLostFiles(storage, draft.mail.get(), &draft.lost);
  }
  return draft;
}

void SaveDraftFlowIMAP::DidGetLocalMail(const Draft& draft) {
  // Has to come before the test for a null mail: an unusable database also leaves the mail null,
  // and would pass for success.
  if (!draft.readable) return FinishWith(MakeStorageError());
  if (!draft.mail) return FinishWithSuccess();
  mail_ = draft.mail;
  // Only a mail in Drafts hands its left-out files to lost_; for one in another folder lost_ stays
  // as it was.
  if (cache::GetMailboxById(account_id_, mail_->meta->Mailbox).Type == entity::kDrafts) lost_ = draft.lost;
  if (draft.may_be_there) return FindOnServer();
  UploadAttach();
}

// By its Message-ID, which each version of a draft has for itself.
void SaveDraftFlowIMAP::FindOnServer() {
  // The member keeps the job alive until it answers. A second search, after an append that gave no
  // UID, replaces the first job.
  newest_ = std::make_unique<IMAPReadNewestJob>(priority_);
  newest_->Run(account_id_, mail_->meta->Mailbox,
               weak_.Bind([this](const shared::ErrorPtr& error, const mail::MessagesResult& messages) {
                 DidFetchIdentities(error, messages);
               }));
}

void SaveDraftFlowIMAP::DidFetchIdentities(const shared::ErrorPtr& error, const mail::MessagesResult& found) {
  if (error) return FinishWith(error);
  const entity::MailMeta& draft = *mail_->meta;
  for (const auto& message : found.messages) {
    const auto copy = message->ToMail({draft.account_id, draft.account_kind}, draft.Mailbox);
    // A draft without a Message-ID matches nothing; otherwise it would take the UID of some other
    // message that has none either.
    if (!draft.MessageId.empty() && copy->meta->MessageId == draft.MessageId) {
      return StorePlace(message->uid, found.uid_validity);
    }
  }
  // No match means "append now" before the upload, but after it a further append would put a
  // second copy into the folder.
  if (uploaded_) return FinishWithSuccess();  // the listing finds it
  UploadAttach();
}

void SaveDraftFlowIMAP::UploadAttach() {
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (!session) return FinishWith(MakeConfigError());
  LOG(INFO) << "IMAP append mail to " << mail_->meta->Mailbox;
  auto operation = std::make_shared<mail::IMAPAppendMailOperation>(session, priority_);
  operation->SetMail(mail_);
  const bool is_draft = cache::GetMailboxById(account_id_, mail_->meta->Mailbox).Type == entity::kDrafts;
  operation->SetFlags(mail::ImapFlagsOfMail(mail_.get()) | (is_draft ? uint32_t{mail::kDraft} : 0));
  // An IMAP server gives an appended message the current time if none is sent, and an old mail
  // would then look new.
  if (!mail_->meta->BelongsToServer()) operation->SetDate(mail_->meta->ReceivedDate);  // an old one
  operation->SetCallback(weak_.Bind(
      [this](const shared::ErrorPtr& error, const mail::AppendResult& result) { DidUploadAttach(error, result); }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SaveDraftFlowIMAP::DidUploadAttach(const shared::ErrorPtr& error, const mail::AppendResult& result) {
  if (error) return FinishWith(error);
  // Set before the UID is looked at, since DidFetchIdentities relies on it to not upload again.
  uploaded_ = true;
  // 0 is no valid UID in IMAP. A server without the UIDPLUS extension does not tell which one it
  // gave.
  if (result.uid == 0) return FindOnServer();
  StorePlace(result.uid, result.uid_validity);
}

void SaveDraftFlowIMAP::StorePlace(uint32_t uid, uint32_t uid_validity) {
  const storage::ServerPlace place{mail_id_, mail_->meta->Mailbox, std::to_string(uid), uid_validity};
  shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, place] { return Store(account, place); },
      weak_.Bind([this](const Stored& stored) { DidStorePlace(stored); }));
}

SaveDraftFlowIMAP::Stored SaveDraftFlowIMAP::Store(int64_t account, const storage::ServerPlace& place) {
  Stored stored;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  // The new place and a deletion that may follow from it are stored together or not at all.
  stored.success = storage && storage->ExecuteInTransaction([&] {
    // Comes first, as the queue is read after it and compared with the new UID.
    if (!storage::SetMovedRemoteIds(storage, {place})) return false;
    entity::MailMetaPtr mail;
    if (storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail, storage::RowScope::kAll) &&
        mail->Mailbox == place.mailbox) {
      return true;
    }
    // The draft was sent, replaced, moved or deleted during the upload. The change that says so may have been given up
    // because the server had no such mail yet.
    std::vector<entity::SyncInfo> queued;
    if (!storage->sync_provider()->ReadByMail(place.mail_id, &queued)) return false;
    // With UID 57 in Drafts, a queued change that leaves Drafts with id "57" is enough. If there
    // is none, a deletion of "57" is queued, or the copy would stay on the server.
    const bool leaves = std::ranges::any_of(queued, [&](const entity::SyncInfo& change) {
      return entity::IsLeaving(change) && change.Mailbox == place.mailbox && change.RemoteId == place.remote_id;
    });
    if (leaves) return true;
    entity::SyncInfo deletion{.account_id = account,
                              .account_kind = storage->account().kind,
                              .MailId = place.mail_id,
                              .RemoteId = place.remote_id,
                              .Mailbox = place.mailbox,
                              .Type = entity::kDeleteMail};
    if (!storage->sync_provider()->Insert(&deletion)) return false;
    stored.changes.queued.push_back(deletion);
    return true;
  });
  // Filled only after the transaction succeeded, so a failed one names no place for the cache.
  if (stored.success) stored.places.push_back(place);
  return stored;
}

void SaveDraftFlowIMAP::DidStorePlace(const Stored& stored) {
  if (!stored.success) return FinishWith(shared::MakeDatabaseError(0, "DB", "IMAP save draft failure."));
  // Cache and listeners learn of the place only when the database has it; after a failure neither
  // is touched.
  cache::TakeRemoteIds(account_id_, stored.places);
  PublishMailChanges(account_id_, stored.changes);
  // There may be thousands of old ones, and nothing else is new there.
  mail_->meta->BelongsToServer() ? FinishWithSuccess() : FinishWith(nullptr);
}

}  // namespace qx
