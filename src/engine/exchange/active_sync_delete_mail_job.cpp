/*
 * Deletes mails on the server in two stages: it moves them to the trash, then deletes them there
 * under the ids that the move has given them. Run lists the trash once beforehand, DidMove sorts
 * the answers, and DoDelete sends the delete and removes local copies. Without a trash on the
 * server, or for mails that lie in it, DoDelete runs directly on the given folder.
 */
#include "engine/exchange/active_sync_delete_mail_job.h"

#include <memory>

#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

void ActiveSyncDeleteMailJob::Run(const entity::Mailbox& mailbox, const Ids& ids, DoneCallback done) {
  const entity::Mailbox trash = cache::GetMailboxByType(mailbox.account_id, entity::kDeletedItems);
  if (trash.SyncState != entity::kOnServer || trash.Id == mailbox.Id) return DoDelete(mailbox, ids, std::move(done));
  if (!has_listed_trash_) {  // a first listing may give its mails other ids
    const auto did_list = [=, this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
      has_listed_trash_ = !error;
      // Run starts again from the top and now passes this block. After a failed listing nothing is
      // moved, and the next Run lists again.
      error ? done(error) : Run(mailbox, ids, done);
    };
    return ListNewMails(trash, {}, kAllMails, 1, weak_.Bind(did_list));
  }
  as::MoveItemsRequestSerializer command;
  for (const std::string& id : ids) command.moves.push_back({id, mailbox.Id, trash.Id});
  const auto did_move = [=, this](const std::shared_ptr<as::MoveItemsResponse>& answer, const shared::ErrorPtr& error) {
    // Given back before DidMove, because the delete waits for its own turn at the trash and would
    // not get it while this one is held.
    turn_.reset();
    error ? done(error) : DidMove(trash, ids.size(), *answer, done);
  };
  const auto move = [=, this](AccountTurns::Turn turn) {
    turn_ = std::move(turn);
    move_.Run(mailbox.account_id, command, weak_.Bind(did_move));
  };
  AccountTurns::GetInstance()->Wait(mailbox.account_id, {mailbox.Id, trash.Id}, false, weak_.Bind(move));
}

// Those that the server does not find are gone.
void ActiveSyncDeleteMailJob::DidMove(const entity::Mailbox& trash, size_t asked, const as::MoveItemsResponse& answer,
                                      const DoneCallback& done) {
  constexpr int kNoSource = 1, kMoved = 3;
  Ids moved;
  size_t gone = 0;
  int status = answer.status;
  for (const as::MoveItemsResponse::Item& item : answer.items) {
    if (item.status == kMoved) moved.push_back(item.destination_message_id);
    // Of three mails one is moved, one is not found and one is refused: gone is 2, not 3, so done
    // hears the refusal's status after the moved one has been deleted.
    item.status == kMoved || item.status == kNoSource ? void(++gone) : void(status = item.status);
  }
  DoDelete(trash, moved, [=](const shared::ErrorPtr& error) {
    done(error || gone == asked ? error : as::CreateStatusError(as::StatusOf::kMoveItems, status));
  });
}

// A listing of the trash may have brought them here meanwhile, and no server tells a client what it has deleted itself.
void ActiveSyncDeleteMailJob::DoDelete(const entity::Mailbox& mailbox, const Ids& ids, DoneCallback done) {
  const auto here = std::make_shared<std::vector<int64_t>>();
  // With names_ids a lost key ends the job with an error instead of another try, since the ids may
  // name other mails after that.
  CollectionSync::Job job{.mailbox = mailbox, .mode = as::SyncRequestSerializer::kDelete, .names_ids = true};
  job.fill = [ids](auto*, as::SyncCollection* wanted) {
    wanted->server_ids = ids;
    // When nothing was moved there are no ids, and no delete is sent.
    return !ids.empty();
  };
  job.store = [=](storage::AccountStorage* storage, auto*) {
    entity::MailMetas mails;
    const auto scope = storage::RowScope::kLive;
    if (!storage->mailmeta_provider()->GetMailMetasByRemoteIds(mailbox.Id, ids, scope, &mails)) return false;
    // Filled on the database thread while the answer is stored, and read on the UI thread only
    // after that has ended.
    for (const entity::MailMetaPtr& mail : mails) here->push_back(mail->LocalId);
    return StoreVanishedMails(storage, *here, false);
  };
  sync_.Run(std::move(job), [=, account = mailbox.account_id](const shared::ErrorPtr& error) {
    if (!error && !here->empty()) TellVanishedMails(account, *here, false);
    done(error);
  });
}

}  // namespace qx
