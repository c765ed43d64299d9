#include "engine/search/list_server_mails.h"

#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/search/search_server_flow.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListServerMails";

}  // namespace

void ListServerMails::List(const std::string& mailbox, const std::vector<std::string>& remote_ids, Callback callback) {
  mailbox_ = mailbox;
  callback_ = std::move(callback);
  CheckLocal(remote_ids);
}

void ListServerMails::CheckLocal(const std::vector<std::string>& remote_ids) {
  if (remote_ids.empty()) return Finish(nullptr, {});
  const auto read = [account = account_, mailbox = mailbox_, remote_ids] {
    storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(account);
    Local local;
    local.read = mails && storage::GetMailboxProvider(account)->GetUidValidity(mailbox, &local.uid_validity) &&
                 mails->GetMailMetasByRemoteIds(mailbox, remote_ids, storage::RowScope::kLive, &local.mails);
    return local;
  };
  const auto reply = weak_.Bind([this, remote_ids](Local local) { DidCheckLocal(remote_ids, std::move(local)); });
  if (!shared::PostTaskForResult(shared::QX_DB, read, reply)) Finish(MakeNoAccountError(kName), {});
}

void ListServerMails::DidCheckLocal(std::vector<std::string> remote_ids, Local local) {
  if (!local.read) return Finish(shared::MakeDatabaseError(0, kName, "Mails cannot be read."), {});
  if (!AreIdsValid(local.uid_validity)) {
    return Finish(mail::MakeMailError("IMAP", mail::ErrorCode::UidValidityChanged), {});
  }
  mails_ = std::move(local.mails);
  for (const entity::MailMetaPtr& mail : mails_) std::erase(remote_ids, mail->RemoteId);
  if (remote_ids.empty()) return Finish(nullptr, {});
  ListServer(remote_ids, local.uid_validity);
}

void ListServerMails::Finish(const shared::ErrorPtr& error, const entity::MailMetas& fetched) {
  mails_.insert(mails_.end(), fetched.begin(), fetched.end());
  if (error) LOG(ERROR) << "ListServerMails failed: account=" << account_ << ", error=" << error;
  LOG(INFO) << "ListServerMails: : account=" << account_ << ", mailbox= " << mailbox_ << ", count=" << mails_.size();
  shared::PostTaskToMain(
      [callback = std::exchange(callback_, nullptr), error, mails = std::move(mails_)] { callback(error, mails); });
}

void ListServerMailsRorav::ListServer(const std::vector<std::string>&, uint32_t) {
  Finish(shared::MakeLogicError(0, kName, "Mails of a webmail server cannot be listed."), {});
}

// After a rebuild of the mailbox the UIDs of an earlier search name other messages.
bool ListServerMailsImap::AreIdsValid(uint32_t uid_validity) const {
  return uid_validity != 0 && uid_validity == SearchServerFlowImap::GetSearchedUidValidity({account_, mailbox_});
}

void ListServerMailsImap::ListServer(const std::vector<std::string>& missing, uint32_t uid_validity) {
  shared::IndexSet uids;
  for (const std::string& id : missing) {
    if (const uint32_t uid = storage::ParseUid(id); uid != 0) uids.AddIndex(uid);
  }
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListByUids(
      cache::GetMailboxById(account_, mailbox_), uid_validity, uids, priority_,
      weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult&) {
        Finish(error, mails);
      }));
}

}  // namespace qx
