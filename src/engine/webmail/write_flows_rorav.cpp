#include "engine/webmail/write_flows_rorav.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "engine/sending/send_failure.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/mime/message_builder.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

std::shared_ptr<std::string> WriteMessage(const entity::Mail& mail) {
  auto text = std::make_shared<std::string>();
  mime::MessageBuilder(mail).Write(text.get());
  return text;  // empty: a file of it cannot be read
}

std::vector<std::string> GetAddresses(const entity::AddressList& list) {
  std::vector<std::string> addresses;
  for (const entity::MailAddress& address : list) addresses.push_back(address.mail);
  return addresses;
}

// The identity of another account of the user's, through which the server sends; 0: the account itself.
int32_t FindSenderId(const entity::MailMeta& mail) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mail.account_id);
  if (!config || !config->WebMailSettings) return 0;
  int32_t id = 0;
  for (const entity::SenderEntry& sender : config->WebMailSettings->senders) {
    if (sender.address.mail == mail.Froms.mail) id = sender.id;
  }
  return id;
}

}  // namespace

void SendMailFlowRorav::Run() {
  Progress(0);
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, [mail = mail_] { return WriteMessage(*mail); },
      weak_.Bind([this](const std::shared_ptr<std::string>& message) { DidWriteMessage(message); }));
  if (!posted) Finish(MakeNoAccountError("qx::SendMailFlowRorav"));
}

void SendMailFlowRorav::DidWriteMessage(const std::shared_ptr<std::string>& message) {
  if (message->empty()) return Finish(shared::MakeLogicError(0, "SendMail", "Build mime failed."));
  constexpr int64_t kPrepared = 20;
  Progress(kPrepared);
  const entity::MailMeta& mail = *mail_->meta;
  rorav::ComposeWithMIMEData data;
  data.message = std::move(*message);
  data.subject = mail.Subject;
  data.to = GetAddresses(mail.Tos);
  data.cc = GetAddresses(mail.Ccs);
  data.bcc = GetAddresses(mail.Bccs);
  data.verify_code = verify_code;
  data.save_sent_copy = true;
  data.show_one_recipient = mail.ShowOneRcpt;
  data.pop_web_id = FindSenderId(mail);
  if (mail.IsScheduleDelivery()) {
    data.action = rorav::ComposeAction::kSchedule;
    data.schedule_date = mail.OrigDate / 1000;
  }
  rorav::Core::GetInstance()->ComposeWithMIME(
      mail.account_id, std::move(data), weak_.Bind([this](int64_t done, int64_t total) {
        if (total > 0) Progress(kPrepared + done * (100 - kPrepared) / total);
      }),
      weak_.Bind([this](const shared::ErrorPtr& error, const std::string&) { DidSend(error); }));
}

void SendMailFlowRorav::DidSend(const shared::ErrorPtr& error) {
  if (!error) {
    Progress(100);
    const bool posted = shared::PostTaskAndReply(
        shared::QX_DB,
        [taken = taken_callback] {
          if (taken) taken();
        },
        weak_.Bind([this] { Finish(nullptr); }));
    if (!posted) Finish(nullptr);
    return;
  }
  const bool may_have_come =
      error->domain == xqp::kChannelErrorDomain &&
      (error->code == xqp::kChannelClosed || error->code == xqp::kTimedOut || error->code == xqp::kUndecodable);
  if (!may_have_come) return Finish(error);
  auto doubtful = std::make_shared<shared::Error>(*error);
  doubtful->user_info = kUnconfirmedReason;
  Finish(doubtful);
}

void SaveDraftFlowRorav::Run() {
  Start();
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, mail = mail_id_] { return LoadDraft(account, mail); },
      weak_.Bind([this](const Draft& draft) { DidLoadDraft(draft); }));
  if (!posted) FinishWith(MakeNoAccountError("qx::SaveDraftFlowRorav"));
}

SaveDraftFlowRorav::Draft SaveDraftFlowRorav::LoadDraft(int64_t account, int64_t mail) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  const auto draft = storage ? storage::LoadFullMail(storage, mail) : nullptr;
  if (!draft) return {};
  const std::string& id = draft->meta->RemoteId;
  return {true, storage::IsValidRemoteId(id) ? id : "", WriteMessage(*draft)};
}

void SaveDraftFlowRorav::DidLoadDraft(const Draft& draft) {
  if (!draft.exists) return FinishWith(nullptr);  // deleted meanwhile
  if (draft.message->empty()) return FinishWith(shared::MakeLogicError(0, "SaveDraft", "Build mime failed."));
  rorav::ComposeWithMIMEData data;
  data.action = rorav::ComposeAction::kSave;
  data.message = std::move(*draft.message);
  rorav::Core::GetInstance()->ComposeWithMIME(
      account_id_, std::move(data), {},
      weak_.Bind([this, old_id = draft.old_id](const shared::ErrorPtr& error, const std::string& new_id) {
        if (error) return FinishWith(error);
        DidSave(old_id, new_id);
      }));
}

// The new version is there: only now the old one may go.
void SaveDraftFlowRorav::DidSave(const std::string& old_id, const std::string& new_id) {
  if (old_id.empty()) return Store(new_id);
  rorav::Core::GetInstance()->DeleteMails(account_id_, {old_id},
                                          weak_.Bind([this, new_id](const shared::ErrorPtr&) { Store(new_id); }));
}

void SaveDraftFlowRorav::Store(const std::string& new_id) {
  const std::string id = new_id.empty() ? entity::kIdOnItsWay : new_id;  // else the listing brings it
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_id_, mail = mail_id_, id] {
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        return provider && provider->SetRemoteId(mail, id);
      },
      weak_.Bind([this, id](bool stored) {
        if (!stored) return FinishWith(shared::MakeDatabaseError(0, "DB", "RORAV save draft failure."));
        cache::TakeRemoteIds(account_id_, {{.mail_id = mail_id_, .remote_id = id}});
        const entity::Mailbox drafts = cache::GetMailboxByType(account_id_, entity::kDrafts);
        if (!drafts.Id.empty()) ListNewMails(drafts, {}, kAllMails, 2, {});
        FinishWith(nullptr);
      }));
  if (!posted) FinishWith(MakeNoAccountError("qx::SaveDraftFlowRorav"));
}

}  // namespace qx
