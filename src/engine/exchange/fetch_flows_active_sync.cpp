#include "engine/exchange/fetch_flows_active_sync.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_content_util.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/usage/mail_statistics.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/update_cache.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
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

std::shared_ptr<mime::MessageParser> MakeParser(int64_t account, std::shared_ptr<const std::string> message) {
  return mime::MessageParser::Create(std::move(message), {account, entity::kActiveSync},
                                     storage::AccountPathProvider::GetInstance()->GetReceiveDir(account));
}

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
  mail->HugeAttachmentChecked = parsed.HugeAttachmentChecked;
  mail->Summary = parsed.Summary;
}

// Of a message that was read once more: the file of this attachment. The others go.
std::string TakeFile(const entity::Mail& mail, const entity::MailAttachment& wanted) {
  std::string path;
  for (const bool exactly : {true, false}) {
    for (const entity::MailAttachmentPtr& each : mail.attachments) {
      const bool same = each->Name == wanted.Name && each->ContentType == wanted.ContentType &&
                        (!exactly || each->Size == wanted.Size);
      if (path.empty() && same) path = each->download_path;
    }
  }
  for (const entity::MailAttachmentPtr& each : mail.attachments) {
    if (each->download_path != path) platform::DeletePath(each->download_path, false);
  }
  return path;
}

}  // namespace

void FetchMailFlowActiveSync::FetchFromServer() {
  const bool is_here =
      std::ranges::all_of(mail_->contents, [](const auto& content) { return content->OrigBody != nullptr; });
  if (is_here && !mail_->contents.empty()) {
    NotifyContentFetched(nullptr);
    return content_only() ? Finish() : FinishWithPictures();
  }
  item_.Run({account_id(), mail_id()}, priority(),
            weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
              DidFetch(error, message);
            }));
}

void FetchMailFlowActiveSync::DidFetch(const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
  if (error) return End(error);
  if (!message) return End(shared::MakeLogicError(0, "Logical", "Exchange.Collection id not found on server"));
  MakeParser(account_id(), message)->Parse(weak_.Bind([this](const shared::ErrorPtr& fault, const MailRecord& parsed) {
    DidParse(fault, parsed);
  }));
}

void FetchMailFlowActiveSync::DidParse(const shared::ErrorPtr& error, const MailRecord& parsed) {
  if (!parsed) return End(error);
  const auto prepare = [parsed] {
    if (parsed->contents.empty()) MakeEmptyContent(parsed);
    storage::PrepareMail(parsed);
  };
  const auto save = [account = account_id(), id = mail_id(), parsed, index = !skip_search_index()] {
    return Save(account, id, parsed, index);
  };
  const std::function<void(bool)> did_save = weak_.Bind([this](bool saved) { DidSave(saved); });
  const auto did_prepare = [=] {
    if (!shared::PostTaskForResult(shared::QX_DB, save, did_save)) did_save(false);
  };
  if (!platform::WorkerPool::PostAndReply(prepare, did_prepare)) did_save(false);
}

// The mail is read anew: the user may have moved or marked it meanwhile.
bool FetchMailFlowActiveSync::Save(int64_t account, int64_t id, const MailRecord& parsed, bool index) {
  RecvTempFileDeleter deleter;
  deleter.Add(account, *parsed);
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr stored;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(id, &stored) || !stored) return false;
  const auto meta = std::make_shared<entity::MailMeta>(*stored);
  TakeHeader(*parsed->meta, meta.get());
  parsed->meta = meta;
  meta->has_calendar = parsed->HasCalendarContent(true);
  const bool saved = storage->ExecuteInTransaction(
      [&] { return storage::SaveMail(storage, parsed) && (!index || storage->search_provider()->AddMail(parsed)); });
  if (saved && meta->has_calendar) shared::SaveCalendarHelper({parsed}, account);
  return saved;
}

void FetchMailFlowActiveSync::DidSave(bool saved) {
  if (!saved) return DidLoad(nullptr);
  storage::LoadFullMail({account_id(), mail_id()}, weak_.Bind([this](const MailRecord& mail) { DidLoad(mail); }));
}

void FetchMailFlowActiveSync::DidLoad(const MailRecord& saved) {
  if (!saved) return End(shared::MakeDatabaseError(0, "ErrorDomainActiveSyncFetchMail", ""));
  mail_ = saved;
  MailReceivedStatistic(cache::GetMailboxById(account_id(), mail_->meta->Mailbox).Type, *mail_);
  NotifyMailLoaded(mail_);
  if (mail_->meta->Summary) UpdateSummaries(account_id(), {{mail_id(), *mail_->meta->Summary}});
  cache::PublishMailTopic(*mail_->meta);
  NotifyContentFetched(nullptr);
  content_only() ? Finish() : FinishWithPictures();
}

void FetchMailFlowActiveSync::End(const shared::ErrorPtr& error) {
  LOG(ERROR) << "Error Fetch mail. Account:" << account_id() << ", mail:" << mail_id() << ": " << error;
  NotifyContentFetched(error);
  Finish(error);
}

void FetchMessageFlowActiveSync::DoFetch() {
  item_.Run(mail_, priority_,
            weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
              FinishWith(error, {.text = message});
            }));
}

void FetchPartFlowActiveSync::DoFetchPart() {
  item_.Run({key().account_id, key().mail_id}, priority_,
            weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
              DidFetch(error, message);
            }));
}

void FetchPartFlowActiveSync::DidFetch(const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
  const auto missing = [this] {
    FetchComplete("", shared::MakeLogicError(0, "qx::FetchPartFlowActiveSync", "The attachment is not on the server."));
  };
  if (error) return FetchComplete("", error);
  if (!message) return missing();
  MakeParser(key().account_id, message)
      ->Parse(weak_.Bind([=, this](const shared::ErrorPtr& fault, const std::shared_ptr<entity::Mail>& parsed) {
        if (!parsed) return FetchComplete("", fault);
        const std::string path = TakeFile(*parsed, attachment());
        path.empty() ? missing() : FetchComplete(path, nullptr);
      }));
}

}  // namespace qx
