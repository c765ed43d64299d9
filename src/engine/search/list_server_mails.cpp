/*
 * Looks up server ids in the store first and asks the server only for the rest. List keeps the
 * mailbox and the callback and has the rows read on the database thread. The reply comes through
 * weak_ to DidCheckLocal, which puts the stored mails into mails_ and hands the missing ids to the
 * protocol's ListServer. Finish joins stored and fetched mails and answers; as the members hold
 * one request, a List must have finished before the next starts.
 */
#include "engine/search/list_server_mails.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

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
  // Runs on another thread, so it holds copies and does not touch the object, which may be
  // destroyed meanwhile.
  const auto read = [account = account_, mailbox = mailbox_, remote_ids] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    Local local;
    if (!storage) return local;
    const bool is_counted = entity::TraitsOf(storage->account().kind).ids_count_per_folder;
    // Where ids do not count per folder, no validity is read and uid_validity stays 0.
    local.read = (!is_counted || storage->mailbox_provider()->GetUidValidity(mailbox, &local.uid_validity)) &&
                 storage->mailmeta_provider()->GetMailMetasByRemoteIds(mailbox, remote_ids, storage::RowScope::kLive,
                                                                       &local.mails);
    return local;
  };
  const auto reply = weak_.Bind([this, remote_ids](Local local) { DidCheckLocal(remote_ids, std::move(local)); });
  if (!shared::PostTaskForResult(shared::QX_DB, read, reply)) Finish(MakeNoAccountError(kName), {});
}

void ListServerMails::DidCheckLocal(std::vector<std::string> remote_ids, Local local) {
  if (!local.read) return Finish(shared::MakeDatabaseError(0, kName, "Mails cannot be read."), {});
  // Must precede any use of the stored mails: under a new validity the same id may name another
  // mail.
  if (!AreIdsValid(local.uid_validity)) {
    return Finish(mail::MakeMailError("IMAP", mail::ErrorCode::UidValidityChanged), {});
  }
  mails_ = std::move(local.mails);
  // Of 5, 7 and 9 with 7 stored, 5 and 9 remain for the server.
  for (const entity::MailMetaPtr& mail : mails_) std::erase(remote_ids, mail->RemoteId);
  if (remote_ids.empty()) return Finish(nullptr, {});
  ListServer(remote_ids, local.uid_validity);
}

void ListServerMails::Finish(const shared::ErrorPtr& error, const entity::MailMetas& fetched) {
  mails_.insert(mails_.end(), fetched.begin(), fetched.end());
  if (error) LOG(ERROR) << "ListServerMails failed: account=" << account_ << ", error=" << error;
  LOG(INFO) << "ListServerMails: : account=" << account_ << ", mailbox= " << mailbox_ << ", count=" << mails_.size();
  // Takes callback_ and mails_ away, so Finish may run only once for each List.
  shared::PostTaskToMain(
      [callback = std::exchange(callback_, nullptr), error, mails = std::move(mails_)] { callback(error, mails); });
}

}  // namespace qx
