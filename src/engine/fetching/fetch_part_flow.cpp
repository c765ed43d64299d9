/*
 * Gets one attachment onto the disk by the nearest way. A whole file that is there ends the flow
 * at once; next a stored message file is tried, and last DoFetchPart asks the server. A new file
 * goes through FetchComplete, which records its path in the database, and FinishAll then tells
 * those in callbacks_. Database work runs on QX_DB and parsing on QX_FILE, with replies bound to
 * weak_.
 */
#include "engine/fetching/fetch_part_flow.h"

#include "engine/fetching/external_mail_service.h"
#include "engine/frame/flow_scheduler.h"
#include "entity/attachment_file.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/account/vfs.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchPartFlow";

std::string Describe(const AttachmentKey& key) {
  return "account id = " + std::to_string(key.account_id) + " local mail id = " + std::to_string(key.mail_id) +
         " local attachment id = " + std::to_string(key.attachment_id);
}

// QX_FILE. The file of the same part, in the account's temporary folder; "": there is none.
std::string ExtractPart(const std::string& message, const entity::MailAttachment& wanted, entity::AccountKind kind) {
  const auto* const part = dynamic_cast<const entity::IMFMailAttachment*>(&wanted);
  const std::shared_ptr<entity::Mail> mail = ReadMailFile({wanted.account_id, kind}, message);
  std::string path;
  if (!mail || !part) return path;
  for (const entity::MailAttachmentPtr& found : mail->attachments) {
    const auto* const one = dynamic_cast<const entity::IMFMailAttachment*>(found.get());
    // Parsing has written files for the other attachments too, so those that do not match are
    // deleted. Both RemoteId and Name must agree, and path.empty() lets only the first match stay:
    // for a wanted "2", the file of part "1" goes and that of "2" is kept.
    const bool same = path.empty() && one && one->RemoteId == part->RemoteId && one->Name == part->Name;
    same ? void(path = found->download_path) : void(platform::DeletePath(found->download_path, false));
  }
  return path;
}

}  // namespace

void FetchPartFlow::FetchPart(DoneCallback done) {
  callbacks_.push_back(std::move(done));
  // The first caller starts the work; a second one finds the size at 2 and only waits.
  if (callbacks_.size() > 1) return;
  LOG(INFO) << "Begin fetch part: " << Describe(key_);
  FindAttachment();
}

void FetchPartFlow::FindAttachment() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [key = key_] { return GetAttachmentInfo(key); },
      weak_.Bind([this](const AttachmentInfo& info) { DidGetAttachmentInfo(info); }));
  if (!posted) FinishAll(MakeNoAccountError(kName));
}

void FetchPartFlow::Cancel() {
  // Ends the download for everybody who waits. The kind is kNone, but the pointer is not null, so
  // they still see an error.
  FinishAll(std::make_shared<shared::Error>(shared::Error::kNone, 0, "", "download canceled"));
}

FetchPartFlow::AttachmentInfo FetchPartFlow::GetAttachmentInfo(const AttachmentKey& key) {
  AttachmentInfo info;
  storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
  // The empty info has no attachment, which DidGetAttachmentInfo reports as an error.
  if (!storage) return info;
  info.attachment = storage->attachment_provider()->LoadAttachments(key.attachment_id);
  // The attachment is loaded by its own id alone, so one that belongs to another mail is treated
  // as unreadable.
  if (info.attachment && info.attachment->MailId != key.mail_id) info.attachment = nullptr;
  info.is_here = info.attachment && entity::HasWholeFile(*info.attachment);
  storage::GetServerPlace(storage, key.mail_id, &info.place);
  const std::string message = storage->vfs()->MessagePathOf(key.mail_id);
  if (platform::PathExists(message)) info.message = message;
  return info;
}

void FetchPartFlow::DidGetAttachmentInfo(const AttachmentInfo& info) {
  if (!info.attachment) {
    LOG(ERROR) << "Fetch part get attachment failure.";
    return FinishAll(shared::MakeDatabaseError(0, kName, "The attachment cannot be read."));
  }
  if (info.is_here) return FinishAll(nullptr);
  // Must be set before either way begins, as attachment() dereferences it and ExtractPart compares
  // with it.
  attachment_ = info.attachment;
  place_ = info.place;
  info.message.empty() ? DoFetchPart() : ReadFromMessage(info.message);
}

void FetchPartFlow::ReadFromMessage(const std::string& message) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(key_.account_id);
  // The account kind is taken here and copied into the task, so that QX_FILE does not look into
  // the account cache.
  const auto extract = [message, attachment = attachment_, kind = account ? account->type : entity::kNoAccountKind] {
    return ExtractPart(message, *attachment, kind);
  };
  // A message file without the part is no error: the server is asked instead, as it is when the
  // task cannot be posted.
  const auto reply = [this](const std::string& path) { path.empty() ? DoFetchPart() : FetchComplete(path, nullptr); };
  if (!shared::PostTaskForResult(shared::QX_FILE, extract, weak_.Bind(reply))) DoFetchPart();
}

void FetchPartFlow::FetchComplete(const std::string& path, const shared::ErrorPtr& error) {
  if (error) return FinishAll(error);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [key = key_, path] {
        const bool saved = storage::SetAttachmentLocalPath(key.account_id, key.attachment_id, path);
        // Without a record nothing would refer to the file, so it is removed.
        if (!saved) platform::DeletePath(path, false);
        return saved;
      },
      weak_.Bind([this](bool saved) { DidSaveAttachment(saved); }));
  if (!posted) DidSaveAttachment(false);
}

void FetchPartFlow::DidSaveAttachment(bool saved) {
  if (saved) return FinishAll(nullptr);
  LOG(ERROR) << "save attachment on DB failed.";
  FinishAll(shared::MakeDatabaseError(0, kName, "The attachment cannot be stored."));
}

void FetchPartFlow::FinishAll(const shared::ErrorPtr& error) {
  LOG(INFO) << "End fetch part: " << Describe(key_);
  // Taken out before anybody is told: a callback may ask again without changing the list being
  // walked, and a second FinishAll, such as after Cancel, finds nobody to tell twice.
  const std::vector<DoneCallback> callbacks = std::exchange(callbacks_, {});
  Complete();  // first: who is told may ask again
  for (const DoneCallback& callback : callbacks) {
    if (callback) callback(error);
  }
}

}  // namespace qx
