#include "engine/webmail/fetch_mail_flow_rorav.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/server_ids/mail_marks.h"
#include "engine/server_ids/server_place.h"
#include "engine/usage/mail_statistics.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/update_cache.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchMailFlowRorav";

// Its server lists a mail without those who got a copy.
void TellRecipients(const entity::MailMeta& mail) {
  if (mail.Tos.items().size() < 2 && mail.Ccs.items().empty() && mail.Bccs.items().empty()) return;
  cache::ChangeCachedMail(mail.key(), [&](entity::MailMeta* cached) {
    cached->Tos = mail.Tos;
    cached->Ccs = mail.Ccs;
    cached->Bccs = mail.Bccs;
  });
}

}  // namespace

void FetchMailFlowRorav::FetchFromServer() {
  const auto has_text = [](const entity::MailContentPtr& content) { return content->OrigBody != nullptr; };
  // What was stored of its texts may be lost, as after a rescue of the database.
  const bool is_whole = mail_->contents.empty() ? !storage::IsValidRemoteId(mail_->meta->RemoteId)
                                                : std::ranges::all_of(mail_->contents, has_text);
  if (is_whole || !mail_->meta->BelongsToServer()) {
    NotifyContentFetched(nullptr);
    return content_only() ? Finish() : FinishWithPictures();
  }
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [key = entity::MailKey{account_id(), mail_id()}] { return FindServerPlace(key); },
      weak_.Bind([this](const storage::ServerPlace& place) { DidFindPlace(place); }));
  if (!posted) End(MakeNoAccountError(kName));
}

void FetchMailFlowRorav::DidFindPlace(const storage::ServerPlace& place) {
  if (!storage::IsValidRemoteId(place.remote_id)) {
    return End(shared::MakeLogicError(0, kName, "The mail is not found on the server."));
  }
  ReadMessageRorav(
      account_id(), place.remote_id,
      weak_.Bind([this, id = place.remote_id](const shared::ErrorPtr& error, const MessageRoravPtr& message) {
        if (error) return End(error);
        message_ = message;
        DoUnpack(id);
      }));
}

void FetchMailFlowRorav::DoUnpack(const std::string& remote_id) {
  parts_ = std::make_shared<entity::Mail>();
  parts_->meta = std::make_shared<entity::MailMeta>(*mail_->meta);
  parts_->meta->RemoteId = remote_id;
  parts_->attachments = MakeFilesRorav(remote_id, *message_);
  analyser_ = std::make_unique<TNEFMailAnalyserForRorav>(entity::AccountKey{account_id(), entity::kWebmail},
                                                         TNEFMailAnalyser::Mails{parts_});
  analyser_->Start(weak_.Bind([this] { SaveMessage(); }));
}

void FetchMailFlowRorav::SaveMessage() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_id(), id = mail_id(), message = std::exchange(message_, nullptr), parts = parts_,
       index = !skip_search_index()] { return Save(account, id, *message, *parts, index); },
      weak_.Bind([this](const Saved& saved) { DidSave(saved); }));
  if (!posted) End(MakeNoAccountError(kName));
}

// The mail is read anew: the user may have moved or marked it meanwhile.
FetchMailFlowRorav::Saved FetchMailFlowRorav::Save(int64_t account, int64_t id, const MessageRorav& message,
                                                   const entity::Mail& parts, bool index) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr stored;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(id, &stored) || !stored) return {};
  const auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>(*stored);
  mail->contents = parts.contents;
  mail->attachments = parts.attachments;
  TakeMessageRorav(account, message, mail);
  const bool saved = storage->ExecuteInTransaction(
      [&] { return storage::SaveMail(storage, mail) && (!index || storage->search_provider()->AddMail(mail)); });
  if (!saved) return {};
  if (message.calendar) shared::SaveCalendarHelper({mail}, account);
  return {storage::LoadFullMail(storage, id)};
}

void FetchMailFlowRorav::DidSave(const Saved& saved) {
  if (!saved.mail) return End(shared::MakeDatabaseError(0, "DB", "RORAV save mail structure failure."));
  const bool mentions_me = saved.mail->meta->IsAtMe() && !mail_->meta->IsAtMe();
  mail_ = saved.mail;
  MailReceivedStatistic(cache::GetMailboxById(account_id(), mail_->meta->Mailbox).Type, *mail_);
  NotifyMailLoaded(mail_);
  if (mail_->meta->Summary) UpdateSummaries(account_id(), {{mail_id(), *mail_->meta->Summary}});
  cache::PublishMailTopic(*mail_->meta);
  TellRecipients(*mail_->meta);
  if (mentions_me) {
    cache::ChangeCachedRecord(mail_->meta->key(), [](entity::MailMeta* meta) { meta->SetAtMe(true); });
    PublishMarks(account_id(), {mail_->meta});
    Statistics::IncreaseCount("stat_recv_ats_count");
  }
  NotifyContentFetched(nullptr);
  content_only() ? Finish() : FinishWithPictures();
}

}  // namespace qx
