/*
 * Carries one mail from the database to those who wait for it in pending_. The stored mail is
 * loaded, examined on a worker if its text has not been checked yet, and handed out; then
 * FetchFromServer takes over. The protocol's flow ends through Finish, directly or after
 * FinishWithPictures has seen the last picture arrive or fail. mail_ is replaced as better
 * versions come, and fetch_done gets the one that stands at the end.
 */
#include "engine/fetching/fetch_mail_flow_common.h"

#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/usage/perf_stat.h"
#include "entity/mail_summary.h"
#include "entity/part_kinds.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/mail_cache_util.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/save_mail.h"

namespace qx {
namespace {

bool IsSearchedMailbox(int64_t account, const std::string& mailbox) {
  const cache::MailboxCache* const cache = cache::GetMailboxCache(account);
  // Without a mailbox cache the type is 0, and the mail is kept out of the search index.
  const int type = cache ? cache->GetMailbox(mailbox).Type : 0;
  return type > 0 && type != entity::kDeletedItems;
}

// Only what the server knows by a name of its own can be downloaded.
bool IsMissingPicture(const entity::MailAttachment& attachment) {
  if (attachment.AttachmentType != entity::kInlineFile || IsAttachmentDownloaded(attachment)) return false;
  const auto* const part = dynamic_cast<const entity::IMFMailAttachment*>(&attachment);
  // A part of another class than IMFMailAttachment needs no RemoteId to count as missing.
  return !part || !part->RemoteId.empty();
}

}  // namespace

void FetchMailFlowCommon::Start(int64_t mail, bool content_only, FetchMailCallbacks callbacks) {
  mail_id_ = mail;
  content_only_ = content_only;
  pending_.push_back(std::move(callbacks));
  GetLocalMail();
}

void FetchMailFlowCommon::Join(bool content_only, FetchMailCallbacks callbacks) {
  // One who wants pictures gets them fetched for everybody: true and false give false, and no
  // later Join sets it back to true.
  content_only_ &= content_only;
  // Copied first, since callbacks is moved into the list before the call.
  const auto mail_loaded = callbacks.mail_loaded;
  pending_.push_back(std::move(callbacks));
  // He has missed the call that the others got. Before loading he needs nothing here, as Tell will
  // reach him with the rest.
  if (loaded_ && mail_loaded) mail_loaded(mail_, nullptr);
}

void FetchMailFlowCommon::GetLocalMail() {
  storage::LoadFullMail({account_id_, mail_id_},
                        weak_.Bind([this](const std::shared_ptr<entity::Mail>& mail) { DidGetLocalMail(mail); }));
}

void FetchMailFlowCommon::DidGetLocalMail(const std::shared_ptr<entity::Mail>& mail) {
  mail_ = mail;
  if (!mail) {
    const std::string reason = "Get local mail failed, local id: " + std::to_string(mail_id_);
    LOG(WARNING) << "DidGetLocalMail: " << reason;
    return Finish(shared::MakeDatabaseError(static_cast<uint32_t>(-1), "Database", reason));
  }
  // Kept from before the examination and the fetch, for the comparison in TellAttachmentChanges.
  had_attachments_ = mail->meta->HasAttachments;
  had_calendar_ = mail->meta->has_calendar;
  skip_search_index_ = !IsSearchedMailbox(account_id_, mail->meta->Mailbox);
  const bool has_text = std::ranges::any_of(mail->contents, [](const auto& text) { return text->OrigBody != nullptr; });
  // Only text can be examined. A mail whose bodies are still to come is handed out as it is.
  if (has_text && !mail->meta->HugeAttachmentChecked) return DoExamine(mail);
  NotifyMailLoaded(mail);
  FetchFromServer();
}

// The mail is read anew: the user may have moved it or downloaded a file meanwhile.
void FetchMailFlowCommon::DoExamine(const std::shared_ptr<entity::Mail>& mail) {
  const auto examine = [mail] { shared::ExamineMailBodies(mail.get()); };
  const auto store = [account = account_id_, id = mail_id_, mail] {
    std::shared_ptr<entity::Mail> stored = storage::LoadMailWithoutContent(account, id);
    if (!stored) return stored;
    // The fresh record takes over the examined bodies, while the examined mail goes along as the
    // source for saving its attachments.
    stored->contents = mail->contents;
    if (!storage::SaveAttachmentsOfMail(storage::GetAccountStorage(account), stored, mail.get())) stored = nullptr;
    return stored;
  };
  // Bound here, before work leaves this thread, and shared by three ways: the stored result, a
  // refusal by QX_DB, and a refusal by the worker pool. Each leads to DidExamine.
  const std::function<void(const std::shared_ptr<entity::Mail>&)> did_store =
      weak_.Bind([this](const std::shared_ptr<entity::Mail>& stored) { DidExamine(stored); });
  const auto did_examine = [store, did_store] {
    if (!shared::PostTaskForResult(shared::QX_DB, store, did_store)) did_store(nullptr);
  };
  if (!platform::WorkerPool::PostAndReply(examine, did_examine)) did_store(nullptr);
}

void FetchMailFlowCommon::DidExamine(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail) {
    const auto error = shared::MakeDatabaseError(0, "Database", "Analyze huge attach failed.");
    // Hands out the mail as first loaded, together with the error. loaded_ stays false, so Finish
    // changes nothing in the cache.
    Tell(&FetchMailCallbacks::mail_loaded, mail_, error);
    return Finish(error);
  }
  NotifyMailLoaded(mail);
  FetchFromServer();
}

void FetchMailFlowCommon::NotifyMailLoaded(entity::MailPtr mail) {
  mail_ = std::move(mail);
  loaded_ = true;
  Tell(&FetchMailCallbacks::mail_loaded, mail_, nullptr);
}

// Reads mail_, so the local mail must have been loaded before this or End is called.
void FetchMailFlowCommon::NotifyContentFetched(const shared::ErrorPtr& error) {
  Tell(&FetchMailCallbacks::content_fetched, account_id_, mail_id_, mail_->HasCalendarContent(true), error);
}

void FetchMailFlowCommon::NotifyInlineAttachment(const entity::AttachmentPtr& attachment,
                                                 const shared::ErrorPtr& error) {
  Tell(&FetchMailCallbacks::inline_attachment_fetched, account_id_, attachment, error);
}

void FetchMailFlowCommon::FinishWithPictures(const shared::ErrorPtr& error) {
  // The ids are collected first, because DidReadPicture puts another mail into mail_.
  std::vector<int64_t> missing;
  for (const entity::MailAttachmentPtr& attachment : mail_->attachments) {
    if (IsMissingPicture(*attachment)) missing.push_back(attachment->LocalId);
  }
  error_ = error;
  // Set before the first request, as a refusal can come back at once. With 3 missing, the replies
  // count 2, 1, 0; counted up inside the loop, the first refusal would already reach 0 and finish
  // the flow.
  pictures_ = missing.size();
  if (missing.empty()) return Finish(error_);
  for (const int64_t attachment : missing) {
    FetchAttachment(
        account_id_, mail_id_, attachment, priority_,
        weak_.Bind([this, attachment](const shared::ErrorPtr& fault) { DidFetchPicture(attachment, fault); }));
  }
}

// The record is read back after a failed download too, so that the callback can tell which
// attachment the error belongs to.
void FetchMailFlowCommon::DidFetchPicture(int64_t attachment, const shared::ErrorPtr& error) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, attachment] { return storage::GetMailAttachments(account, attachment); },
      weak_.Bind([this, error](const entity::MailAttachmentPtr& stored) { DidReadPicture(stored, error); }));
  if (!posted) DidReadPicture(nullptr, MakeNoAccountError("qx::FetchMailFlowCommon"));
}

void FetchMailFlowCommon::DidReadPicture(const entity::MailAttachmentPtr& attachment, const shared::ErrorPtr& error) {
  if (attachment && !error) {
    // The mail is already in the hands of others, so a copy is changed. Only the pointer to the
    // fetched attachment is exchanged in it.
    const auto changed = std::make_shared<entity::Mail>(*mail_);
    for (entity::MailAttachmentPtr& each : changed->attachments) {
      if (each->LocalId == attachment->LocalId) each = attachment;
    }
    mail_ = changed;
  }
  // An error given to FinishWithPictures comes before those of pictures. The remaining pictures
  // are still waited for.
  if (error && !error_) error_ = error;
  NotifyInlineAttachment(attachment, error);
  if (--pictures_ == 0) Finish(error_);
}

void FetchMailFlowCommon::End(const shared::ErrorPtr& error) {
  LOG(ERROR) << "Error Fetch mail. Account:" << account_id() << ", mail:" << mail_id() << ": " << error;
  NotifyContentFetched(error);
  Finish(error);
}

// Ends the flow for success and failure alike. The callbacks are cleared only after fetch_done has
// been told, and an account that is gone from the cache is left out of the statistics.
void FetchMailFlowCommon::Finish(const shared::ErrorPtr& error) {
  if (const auto account = cache::GetAccountMeta(account_id_)) {
    PerfStat::GetInstance()->RecordFetchMail(account->email, error != nullptr);
  }
  Complete();  // first: who is told may ask again
  Tell(&FetchMailCallbacks::fetch_done, mail_, error);
  pending_.clear();
  // After a failed load mail_ can be null, which TellAttachmentChanges could not read.
  if (loaded_) TellAttachmentChanges();
}

void FetchMailFlowCommon::TellAttachmentChanges() {
  const bool has_attachments = mail_->meta->HasAttachments, has_calendar = mail_->meta->has_calendar;
  // The cache is touched only for a difference: a mail listed with attachments whose examination
  // finds none goes from true to false there.
  if (has_attachments == had_attachments_ && has_calendar == had_calendar_) return;
  cache::ChangeCachedMail({account_id_, mail_id_}, [&](entity::MailMeta* meta) {
    meta->HasAttachments = has_attachments;
    meta->has_calendar = has_calendar;
  });
}

}  // namespace qx
