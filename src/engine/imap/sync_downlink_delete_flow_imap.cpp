/*
 * Compares the UIDs stored for a mailbox with those that the server finds in a search, and removes
 * the stored mails that the search does not return. The ids are read on the database thread into
 * local_, which the later steps use and the last one empties. Each step either starts the next or
 * ends the flow with Finish or FinishWithError. UIDs that are new to this side are not taken in.
 */
#include "engine/imap/sync_downlink_delete_flow_imap.h"

#include "engine/server_ids/vanished_mails.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/session_info.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncDownlinkDeleteFlowIMAP";

}  // namespace

void SyncDownlinkDeleteFlowIMAP::Start() {
  if (!IsListableRemoteMailbox(mailbox_)) return Finish(nullptr);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return GetAllLocalUIDs(mailbox); }, weak_.Bind([this](LocalUIDs local) {
        local_ = std::move(local);
        FetchUIDs();
      }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

SyncDownlinkDeleteFlowIMAP::LocalUIDs SyncDownlinkDeleteFlowIMAP::GetAllLocalUIDs(const entity::Mailbox& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  LocalUIDs local;
  // known stays false when one of the reads fails, so that FetchUIDs can tell a failure from a
  // mailbox without mails.
  local.known = storage && storage->mailbox_provider()->GetUidValidity(mailbox.Id, &local.uid_validity) &&
                storage->mailmeta_provider()->GetUidMap(mailbox.Id, false, &local.entries);
  return local;
}

void SyncDownlinkDeleteFlowIMAP::FetchUIDs() {
  if (!local_.known) return Finish(shared::MakeDatabaseError(0, kName, "The ids of mails cannot be read."));
  if (local_.entries.empty() || local_.uid_validity == 0) return Finish(nullptr);  // 0: the next listing finds it out
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  // The entries begin with the lowest, so this range covers them all. With 40, 42 and 57 stored it
  // is 40 and up; an answer of 40, 57 and 90 leaves 42 as missing, and 90 is ignored.
  const auto first = static_cast<uint64_t>(local_.entries.front().uid);
  auto operation = std::make_shared<mail::IMAPSearchOperation>(info, operations_.priority());
  operation->SetFolder(mailbox_.Id, local_.uid_validity);
  operation->SetExpression({.uids = shared::IndexSet::CreateWithRange({first, shared::Range::kOpen})});
  operation->SetCallback(weak_.Bind(
      [this](const shared::ErrorPtr& error, const mail::UidResult& messages) { DidFetchUIDs(error, messages); }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void SyncDownlinkDeleteFlowIMAP::DidFetchUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) {
  if (error) return FinishWithError(error);
  std::vector<storage::UidEntry> missing = std::move(local_.entries);
  std::erase_if(missing, [&](const storage::UidEntry& entry) { return messages.uids.ContainsIndex(entry.uid); });
  RemoveMissingMails(mailbox_, std::move(missing),
                     weak_.Bind([this](const shared::ErrorPtr& removed) { Finish(removed); }));
}

}  // namespace qx
