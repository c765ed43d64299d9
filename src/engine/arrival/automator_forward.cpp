#include "engine/arrival/automator_forward.h"

#include "engine/rules/mail_filter_context.h"
#include "entity/login_address.h"
#include "model/cache/accounts.h"
#include "model/lookup/account_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "protocol/base/operation_manager.h"
#include "protocol/smtp/smtp_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/queue_providers.h"

namespace qx {
namespace {

constexpr int kPriority = 1;
// As mail servers do it: some say "later" for ever, of a mistyped domain for one.
constexpr int64_t kLongestDeferral = 5 * 24 * 3600 * 1000;  // ms

std::string Describe(entity::AccountKey account, const entity::Automator& job) {
  return "<Automator: account " + std::to_string(account.id) + ", id " + std::to_string(job.Id) + ", type " +
         std::to_string(job.Type) + ", mail_id " + std::to_string(job.MailId) + ", mailbox " + job.Mailbox + ">";
}

// False: the server was reached, has let the user in, and refuses this mail.
bool MayPass(const shared::ErrorPtr& error) {
  using enum mail::ErrorCode;
  if (error->category != shared::Error::kNet) return false;
  if (mail::SourceOf(*error) == mail::ErrorSource::kWebmail) return false;
  if (mail::SourceOf(*error) == mail::ErrorSource::kChannel) return true;
  if (error->domain == "SMTP" && mail::CodeOf(error) == Parse) return true;  // something else stands in its place
  constexpr mail::ErrorCode kRefusals[] = {Parse, NonExistantFolder, Fetch, AddressUnavailable, Send, File, Memory};
  return std::ranges::find(kRefusals, mail::CodeOf(error)) == std::end(kRefusals);
}

// QX_DB.
bool EndJob(int64_t account, const entity::Automator& job, bool deletes) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return false;
  MailFilterContext context(storage, {});
  const bool ended = storage->ExecuteInTransaction([&] {
    entity::MailMetaPtr mail;
    if (deletes && storage->mailmeta_provider()->GetMailMeta(job.MailId, &mail) && mail->Mailbox == job.Mailbox) {
      LOG(INFO) << "Automator forward delelte mail " << account;
      if (!context.MoveToDeleted(mail)) return false;
    }
    return storage->automator_provider()->Remove(job.Id);
  });
  if (ended) context.Commit();
  return ended;
}

}  // namespace

void AutomatorForward::Run(Callback done) {
  done_ = std::move(done);
  LOG(INFO) << "Automator forward start " << Describe(account_, job_);
  const std::optional<ForwardParameters> parameters = ForwardParameters::Parse(job_.Param);
  if (!parameters) return Fail(shared::Error::kLogic, "Parser param failure" + job_.Param);
  receiver_ = entity::ParseMailAddress(parameters->receiver);
  deletes_ = parameters->deleted;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_.id, id = job_.MailId] {
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        entity::MailMetaPtr mail;
        return provider && provider->GetMailMeta(id, &mail) ? mail : nullptr;
      },
      weak_.Bind([this](const entity::MailMetaPtr& mail) { DidGetMail(mail); }));
}

void AutomatorForward::DidGetMail(const entity::MailMetaPtr& mail) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_.id);
  if (!mail || !account) return Fail(shared::Error::kDatabase, "Get local mail meta failure.");
  stored_at_ = mail->LocalReceivedDate;
  sender_ = {GetAccountSenderName(account_.id), account->meta.email};
  if (platform::EqualsIgnoringCase(receiver_.mail, sender_.mail) ||
      platform::EqualsIgnoringCase(receiver_.mail, entity::GetLoginAddress(account->config))) {
    return Fail(shared::Error::kLogic, "An account does not forward to itself.");
  }
  DoRun();
}

void AutomatorForward::Send(std::shared_ptr<std::string> message) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_.id);
  if (!config || !config->SMTPServerConfig) return Fail(shared::Error::kLogic, "Get smtp server config failure.");
  MarkAutoForwarded(message.get());
  auto operation =
      std::make_shared<mail::SMTPSendOperation>(CreateSMTPSessionInfo(*config->SMTPServerConfig), kPriority);
  operation->SetMessage(std::move(message));
  operation->SetSender(sender_);
  operation->SetRecipients({receiver_});
  const std::function<void(const shared::ErrorPtr&, mail::SendResult, bool)> reply = weak_.Bind(
      [this](const shared::ErrorPtr& error, mail::SendResult sent, bool removed) { Finish(error, sent, removed); });
  operation->SetCallback([account = account_.id, job = job_, deletes = deletes_, reply](const shared::ErrorPtr& error,
                                                                                        mail::SendResult sent) {
    const bool removed = !error && EndJob(account, job, deletes);
    shared::PostTaskToMain([=] { reply(error, sent, removed); });
  });
  // The answer comes to the thread that adds it, and there it is written down even while the client ends.
  shared::PostTaskToDb([operation] { mail::GetSMTPOperationManager()->Add(operation); });
}

void AutomatorForward::DidDeliver() {
  shared::PostTaskForResult(
      shared::QX_DB, [account = account_.id, job = job_, deletes = deletes_] { return EndJob(account, job, deletes); },
      weak_.Bind([this](bool removed) { Finish(nullptr, {}, removed); }));
}

void AutomatorForward::Fail(shared::Error::Category category, std::string description) {
  Finish(std::make_shared<const shared::Error>(category, 0, "AutomatorForwardErrorDomain", std::move(description)));
}

void AutomatorForward::Finish(const shared::ErrorPtr& error, mail::SendResult sent, bool removed) {
  const bool deferred = sent.passing && platform::NowMs() - stored_at_ < kLongestDeferral;
  const bool over = !error || !(deferred || MayPass(error));
  if (error && over) {
    LOG(ERROR) << "Automator forward " << (error->category == shared::Error::kNet ? error->domain + " " : "")
               << "error " << error;
  }
  LOG(INFO) << "Automator forward finish " << Describe(account_, job_);
  done_({.error = over ? nullptr : error, .removed = removed, .unconfirmed = sent.unconfirmed});
}

}  // namespace qx
