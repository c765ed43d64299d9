/*
 * Finds out for imported mails whether the server has them, and queues the stars and moves that it
 * lacks. CheckMails reads a batch on the database thread, AskServer fetches the state of its
 * mails, and DidAskServer has SettleMails write the outcome, again on the database thread, before
 * CheckMails goes on with the next batch. The run ends with an empty batch or the first failure.
 * last_ rises with each batch, so mails that stay unsettled do not come round again within the
 * same run.
 */
#include "engine/webmail/sync_uplink_import_mail_flow_rorav.h"

#include <algorithm>

#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

// Their mails are not shown here: they count as gone from the server.
bool IsHidden(int32_t folder) {
  return folder == entity::kVirus || folder == entity::kPopDeletedItems;
}

}  // namespace

void SyncUplinkImportMailFlowRorav::Start() {
  LOG(INFO) << "Uplink imported mail start. " << LogAccountKey(account_);
  CheckMails();
}

void SyncUplinkImportMailFlowRorav::CheckMails() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account_.id, last = last_] { return ReadBatch(id, last); },
      weak_.Bind([this](const Batch& batch) { batch.mails.empty() ? Finish() : AskServer(batch); }));
  if (!posted) Finish();
}

SyncUplinkImportMailFlowRorav::Batch SyncUplinkImportMailFlowRorav::ReadBatch(int64_t account, int64_t after) {
  constexpr size_t kMostAtOnce = 100;
  Batch batch;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  // A failed read looks like an empty batch, which CheckMails takes for the end.
  if (!provider || !provider->GetMailIdsByImported(entity::kNotReconciled, "", &batch.mails)) return {};
  std::ranges::sort(batch.mails);
  // The search needs the sorted ids, and AskServer takes the last one as the new mark. With ids 3,
  // 5 and 9 and after = 5, only 9 is left.
  batch.mails.erase(batch.mails.begin(), std::ranges::upper_bound(batch.mails, after));
  if (batch.mails.size() > kMostAtOnce) batch.mails.resize(kMostAtOnce);
  if (!provider->CollectRemoteIds(batch.mails, &batch.remote_ids)) return {};
  // Only the request gets shorter: the mails themselves stay in batch.mails, so SettleMails still
  // decides on them.
  std::erase_if(batch.remote_ids, [](const std::string& id) { return !storage::IsValidRemoteId(id); });
  return batch;
}

void SyncUplinkImportMailFlowRorav::AskServer(const Batch& batch) {
  last_ = batch.mails.back();
  // Without infos, SettleMails finds none of these mails on the server.
  if (batch.remote_ids.empty()) return DidAskServer(batch.mails, {});
  rorav::Core::GetInstance()->GetMessageInfos(
      account_.id, batch.remote_ids, rorav::InfoPreset::kState,
      weak_.Bind([this, mails = batch.mails](const shared::ErrorPtr& error, const Infos& infos) {
        // A failed request must not pass for an empty answer, or mails that the server has would
        // be marked as being only here.
        if (!error) return DidAskServer(mails, infos);
        LOG(ERROR) << "Uplink imported mail fetch remote mails failure, " << LogAccountKey(account_) << ", error"
                   << error;
        Finish();
      }));
}

void SyncUplinkImportMailFlowRorav::DidAskServer(const MailIds& mails, const Infos& infos) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_.id, mails, infos, there = server_folders_] { return SettleMails(id, mails, infos, there); },
      weak_.Bind([this](bool settled) { settled ? CheckMails() : Finish(); }));
  if (!posted) Finish();
}

bool SyncUplinkImportMailFlowRorav::SettleMails(int64_t account, const MailIds& mails, const Infos& infos,
                                                const Names& server_folders) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetas stored;
  if (!storage || !storage->mailmeta_provider()->GetMailMetasByIds(mails, &stored)) return false;
  std::map<std::string, rorav::MessageInfoPtr> by_id;
  for (const rorav::MessageInfoPtr& info : infos) {
    if (!info->deleted && !IsHidden(info->folder_id)) by_id[info->mid] = info;
  }
  MailIds only_here, on_server;
  std::vector<entity::SyncInfo> changes;
  for (const entity::MailMetaPtr& mail : stored) {
    entity::Mailbox mailbox;
    const bool has_folder = storage->mailbox_provider()->GetMailbox(mail->Mailbox, &mailbox);
    // Read anew, because the mail may have changed since ReadBatch ran. Skipped mails keep their
    // state.
    if (mail->Imported != entity::kNotReconciled || (has_folder && mailbox.SyncState == entity::kAwaitsServerId)) {
      continue;
    }
    const auto info = by_id.find(mail->RemoteId);
    // 0 stands for a mail that the server did not report, or that is deleted or hidden there.
    const int32_t place = info == by_id.end() ? 0 : info->second->folder_id;
    // A folder that the user made and whose name is not among the server's folders.
    const bool is_own =
        mailbox.Type == entity::kUserFolder && std::ranges::count(server_folders, mailbox.DisplayName) == 0;
    const bool is_sorted = storage->property_provider()->IsSorted(mail->LocalId);
    // He may have cleared the server of what he keeps for himself.
    const bool passes_away = place == entity::kDeletedItems || place == entity::kSpam;
    const bool is_here =
        !has_folder || mailbox.SyncState == entity::kNotOnServer || mailbox.SyncState == entity::kHidden;
    // Take a mail in such a folder that the server has among its deleted items: unsorted, it
    // counts as only here; with the sorted mark, it goes on and gets a move out of there. Past
    // this point info is a valid entry, since place is not 0.
    if (is_here || place == 0 || (is_own && passes_away && !is_sorted)) {
      only_here.push_back(mail->LocalId);
      continue;
    }
    on_server.push_back(mail->LocalId);
    // Stars are only added: one that the server has and this mail lacks stays there.
    if (mail->Starred && info->second->label0 != 1) {
      changes.push_back(
          storage::MakeStarSyncInfo(storage->account(), mail->LocalId, mail->RemoteId, mail->Mailbox, true));
    }
    // All mails come into the inbox: one that is elsewhere by now was moved since.
    if (is_sorted ? std::to_string(place) != mail->Mailbox : is_own && place == entity::kInbox) {
      // A sorted mail follows any difference: with place 1 and mailbox "140", a move from "1" to
      // "140" is queued. An unsorted one moves only from the server's inbox into a folder of the
      // user's own.
      changes.push_back(storage::MakeMoveSyncInfo(storage->account(), mail->LocalId, mail->RemoteId,
                                                  std::to_string(place), mail->Mailbox));
    }
  }
  // One transaction, so that no mail is marked as settled without its changes being queued. The
  // sorted mark has done its work by then and is removed.
  return storage->ExecuteInTransaction([&] {
    return storage->mailmeta_provider()->SetImported(only_here, entity::kNothingToUpload) &&
           storage->sync_provider()->ApplyAndQueueAll(&changes) &&
           storage->mailmeta_provider()->SetImported(on_server, entity::kQueuedForUpload) &&
           std::ranges::all_of(on_server, [&](int64_t mail) {
             return storage->property_provider()->DeleteProperty(mail, storage::MailPropertyProvider::kSorted);
           });
  });
}

void SyncUplinkImportMailFlowRorav::Finish() {
  LOG(INFO) << "Uplink imported mail finish. " << LogAccountKey(account_);
  Complete();
}

}  // namespace qx
