/*
 * Fetches a mail as one whole message and stores it over the listed record. DoFetchMessage brings
 * the text, DidFetchMessage has it parsed, DidParse prepares it on a worker and saves it on QX_DB,
 * and DidSave loads it again for DidLoad, which hands it out and publishes the changes. Failures
 * on the way lead to End, which reports both the missing content and the end of the flow.
 */
#include "engine/fetching/fetch_whole_mail_flow.h"

#include <algorithm>

#include "engine/listing/mail_content_util.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/usage/mail_statistics.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/update_cache.h"
#include "platform/base/worker_pool.h"
#include "protocol/mime/message_parser.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

// The rest of the stored record is what the listing has told, and what the user did.
void TakeHeader(const entity::MailMeta& parsed, entity::MailMeta* mail) {
  mail->Size = parsed.Size;
  mail->HasAttachments = parsed.HasAttachments;
  mail->DispositionNotifycationTos = parsed.DispositionNotifycationTos;
  mail->InReplyTos = parsed.InReplyTos;
  mail->ReplyTos = parsed.ReplyTos;
  mail->Sender = parsed.Sender;
  mail->ReferenceIds = parsed.ReferenceIds;
  mail->MessageId = parsed.MessageId;
  mail->Topicid = parsed.Topicid;
  // Taken along so that a later flow can skip DoExamine when the parser has already set it.
  mail->HugeAttachmentChecked = parsed.HugeAttachmentChecked;
  mail->Summary = parsed.Summary;
}

}  // namespace

void FetchWholeMailFlow::FetchFromServer() {
  const bool is_here =
      std::ranges::all_of(mail_->contents, [](const auto& content) { return content->OrigBody != nullptr; });
  // all_of is also true for an empty list, which means that nothing has been fetched yet. Of two
  // contents, one without OrigBody is enough to fetch the whole message.
  if (is_here && !mail_->contents.empty()) {
    NotifyContentFetched(nullptr);
    return content_only() ? Finish() : FinishWithPictures();
  }
  DoFetchMessage();
}

void FetchWholeMailFlow::DidFetchMessage(const shared::ErrorPtr& error,
                                         const std::shared_ptr<const std::string>& message) {
  if (error) return End(error);
  // A reply with neither error nor message means that the server does not have the mail; the
  // waiting ones must get an error for it.
  if (!message) return End(shared::MakeLogicError(0, "Logical", "The mail is not found on the server."));
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account_id());
  const entity::AccountKey account{account_id(), mail_->meta->account_kind};
  mime::MessageParser::Create(message, account, folder)
      ->Parse(weak_.Bind([this](const shared::ErrorPtr& fault, const MailRecord& parsed) { DidParse(fault, parsed); }));
}

void FetchWholeMailFlow::DidParse(const shared::ErrorPtr& error, const MailRecord& parsed) {
  if (!parsed) return End(error);
  const auto prepare = [parsed] {
    // An empty list would count as not fetched in FetchFromServer.
    if (parsed->contents.empty()) MakeEmptyContent(parsed);
    storage::PrepareMail(parsed);
  };
  const auto save = [account = account_id(), id = mail_id(), parsed, index = !skip_search_index()] {
    return Save(account, id, parsed, index);
  };
  // Bound before work leaves this thread; a refusal by the worker pool or by QX_DB goes the same
  // way as a failed save.
  const std::function<void(bool)> did_save = weak_.Bind([this](bool saved) { DidSave(saved); });
  const auto did_prepare = [=] {
    if (!shared::PostTaskForResult(shared::QX_DB, save, did_save)) did_save(false);
  };
  if (!platform::WorkerPool::PostAndReply(prepare, did_prepare)) did_save(false);
}

// The mail is read anew: the user may have moved or marked it meanwhile.
bool FetchWholeMailFlow::Save(int64_t account, int64_t id, const MailRecord& parsed, bool index) {
  RecvTempFileDeleter deleter;
  // Registered before the first return, so that files of a mail that is not saved are covered too.
  deleter.Add(account, *parsed);
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr stored;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(id, &stored) || !stored) return false;
  // A copy of the stored record is changed, so mailbox and marks stay as they are now in the
  // database.
  const auto meta = std::make_shared<entity::MailMeta>(*stored);
  // Must come before the next line, which replaces the parsed header that is read here.
  TakeHeader(*parsed->meta, meta.get());
  parsed->meta = meta;
  meta->has_calendar = parsed->HasCalendarContent(true);
  // One transaction, so that the mail and its search entry are stored together or not at all. With
  // index false the right side is true at once and AddMail is not called.
  const bool saved = storage->ExecuteInTransaction(
      [&] { return storage::SaveMail(storage, parsed) && (!index || storage->search_provider()->AddMail(parsed)); });
  // Meetings are saved only once the mail itself is stored.
  if (saved && meta->has_calendar) shared::SaveCalendarHelper({parsed}, account);
  return saved;
}

void FetchWholeMailFlow::DidSave(bool saved) {
  if (!saved) return DidLoad(nullptr);
  // Read back, as FinishWithPictures asks for pictures by the LocalId of the attachments in mail_.
  storage::LoadFullMail({account_id(), mail_id()}, weak_.Bind([this](const MailRecord& mail) { DidLoad(mail); }));
}

void FetchWholeMailFlow::DidLoad(const MailRecord& saved) {
  if (!saved) return End(shared::MakeDatabaseError(0, "DB", "The fetched mail cannot be stored."));
  // Comes first, since the steps below read mail_. Those who wait hear mail_loaded a second time,
  // now with the bodies.
  mail_ = saved;
  MailReceivedStatistic(cache::GetMailboxById(account_id(), mail_->meta->Mailbox).Type, *mail_);
  NotifyMailLoaded(mail_);
  if (mail_->meta->Summary) UpdateSummaries(account_id(), {{mail_id(), *mail_->meta->Summary}});
  cache::PublishMailTopic(*mail_->meta);
  NotifyContentFetched(nullptr);
  content_only() ? Finish() : FinishWithPictures();
}

}  // namespace qx
