/*
 * Answers a request for a read receipt with an HTML mail to the addresses that the read mail
 * names, and keeps the state of that receipt. The manager holds one job for each mail. Its helper
 * loads the read mail on QX_DB, then builds the receipt and runs the send flow that the server of
 * that kind of account makes. The result comes back through DidSend, which takes the job out and
 * tells those who wait. The patience timer may tell them earlier, but leaves the job to run on.
 */
#include "engine/sending/read_receipt.h"

#include "engine/frame/mail_server.h"
#include "entity/mail_summary.h"
#include "entity/part_kinds.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "model/notify/read_view_event.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/mime/message_builder.h"
#include "shared/json.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

constexpr char kErrors[] = "ReadReceipt";
enum ErrorCode : uint32_t { kNobodyAsks = 1, kNoAnswer = 2, kCannotSend = 3 };

shared::ErrorPtr Fail(ErrorCode code, const char* why) {
  return shared::MakeLogicError(code, kErrors, why);
}

entity::MailPtr MakeReceiptMail(const ReadReceipt& receipt, const entity::MailMeta& read) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  entity::MailMeta& meta = *mail->meta;
  meta.account_id = read.account_id;
  meta.account_kind = read.account_kind;
  meta.Tos = read.DispositionNotifycationTos;
  meta.Froms = receipt.sender;
  meta.ReceivedDate = meta.OrigDate = platform::NowMs();
  mime::EnsureMessageId(&meta);
  meta.Subject = (receipt.chinese ? "已读回执： " : "Read Receipt: ") + read.Subject;
  const entity::MailContentPtr text = entity::CreateMailContentForAccountType(read.account_kind);
  text->ContentType = entity::kHtmlBody;
  text->OrigBody = std::make_shared<std::string>(receipt.html);
  mail->contents = {text};
  shared::BuildMailSummary(mail);
  return mail;
}

}  // namespace

void SetReadReceiptState(const entity::MailKey& mail, ReadReceiptState state) {
  // Being sent is true only for this run: the store keeps the state from before, so a run that
  // ends midway leaves no receipt that seems to be on its way for ever.
  if (state != kReceiptBeingSent) {
    shared::PostTaskToDb([mail, state] {
      storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(mail.account_id);
      if (mails && !mails->SetReadReceiptStatus(mail.mail_id, state)) LOG(ERROR) << "The state of a receipt is lost";
    });
    UpdateReadReceiptState(mail, state);
  }
  // The views hear of it without waiting for the store task above, so the state travels in the
  // event itself.
  shared::Json event = shared::Json::MakeObject();
  event.Set("ReadReceiptStatus", static_cast<int>(state));
  notify::MailReadViewNotification::GetList()->Notify(&notify::MailReadViewNotification::Observer::OnReadViewEvent,
                                                      mail.account_id, mail.mail_id, notify::kReadReceiptEvent,
                                                      shared::JsonWrite(event));
}

void SendReadReceiptHelper::CheckIncludeChinese(const entity::MailKey& mail, std::function<void(bool chinese)> answer) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [mail] {
        const std::shared_ptr<entity::Mail> read = storage::LoadFullMail(mail.account_id, mail.mail_id);
        // A mail that cannot be loaded counts as Chinese, like one without text.
        if (!read) return true;
        if (!read->meta->Summary || read->meta->Summary->empty()) shared::BuildMailSummary(read);
        const auto& summary = read->meta->Summary;
        return !summary || summary->empty() || shared::ContainsCjk(*summary);
      },
      std::move(answer));
}

void SendReadReceiptHelper::SendReadReceipt(const ReadReceipt& receipt, DoneCallback done) {
  done_ = std::move(done);
  shared::PostTaskForResult(
      shared::QX_DB,
      [key = receipt.mail]() -> entity::MailPtr {
        return storage::LoadMailWithoutContent(key.account_id, key.mail_id);
      },
      weak_.Bind([this, receipt](const entity::MailPtr& mail) { DidLoadMail(receipt, mail); }));
}

void SendReadReceiptHelper::DidLoadMail(const ReadReceipt& receipt, const entity::MailPtr& mail) {
  // Only the meta is needed here, to see who asks and to address the receipt, hence the load
  // without content.
  if (!mail || mail->meta->DispositionNotifycationTos.empty()) return done_(Fail(kNobodyAsks, "Nobody asks for it"));
  flow_ = MailServer::Of(mail->meta->account_kind)->MakeSendMailFlow(MakeReceiptMail(receipt, *mail->meta)).flow;
  if (!flow_) return done_(Fail(kCannotSend, "This account cannot send it"));
  flow_->verify_code = receipt.verify_code;
  flow_->finish_callback = weak_.Bind([this](const shared::ErrorPtr& error) { done_(error); });
  flow_->Run();
}

SendReadReceiptManager::SendReadReceiptManager(int64_t patience_ms) : patience_ms_(patience_ms) {
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) {
    // The waiting callbacks go with their job, and a DidSend that is already posted finds no job
    // and does nothing.
    std::erase_if(jobs_, [&](const auto& job) { return job.first.account_id == account.id; });
  };
}

void SendReadReceiptManager::Send(const ReadReceipt& receipt, DoneCallback done) {
  const entity::MailKey key = receipt.mail;
  // Looked up first, since jobs_[key] below inserts an empty entry. With 30 seconds of patience, a
  // call at 0 s is told of failure at 30 s while its job runs on. A call at 40 s joins that job,
  // sends no second mail and, as nobody else waits, starts the timer anew until 70 s. One at 50 s
  // does not prolong it.
  const bool runs = jobs_.contains(key);
  std::unique_ptr<Job>& job = jobs_[key];
  if (!runs) job = std::make_unique<Job>();
  if (job->waiting.empty()) {
    job->patience.Start(patience_ms_,
                        [key, job = job.get()] { Answer(key, job, Fail(kNoAnswer, "There is no answer yet")); });
  }
  job->waiting.push_back(std::move(done));
  SetReadReceiptState(key, kReceiptBeingSent);
  if (runs) return;
  job->helper.SendReadReceipt(receipt, [this, key](const shared::ErrorPtr& error) {
    // Later: it comes out of the job that goes now.
    shared::PostTaskToMain(weak_.Bind([this, key, error] { DidSend(key, error); }));
  });
}

bool SendReadReceiptManager::IsSending(const entity::MailKey& mail) const {
  const auto job = jobs_.find(mail);
  // A job whose patience has run out still runs, but counts as not sending once nobody waits for
  // it.
  return job != jobs_.end() && !job->second->waiting.empty();
}

void SendReadReceiptManager::DidSend(const entity::MailKey& mail, const shared::ErrorPtr& error) {
  const auto found = jobs_.find(mail);
  if (found == jobs_.end()) return;
  // Out of the map before anyone is told: a callback that calls Send for this mail then starts a
  // new job and does not join the ended one.
  const std::unique_ptr<Job> job = std::move(found->second);
  jobs_.erase(found);
  Answer(mail, job.get(), error);
}

// Comes from the timer or from DidSend. A late result finds nobody waiting but still sets the
// state, so failed can turn into sent. The list is emptied before the callbacks run, because one
// of them may call Send and add to it.
void SendReadReceiptManager::Answer(const entity::MailKey& mail, Job* job, const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "A read receipt was not sent: " << error;
  job->patience.Stop();
  SetReadReceiptState(mail, error ? kReceiptFailed : kReceiptSent);
  for (const DoneCallback& done : std::exchange(job->waiting, {})) done(error);
}

}  // namespace qx
