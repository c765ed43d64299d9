#include "engine/exchange/active_sync_delete_mail_job.h"

#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"

namespace qx {

void ActiveSyncDeleteMailJob::Run(const entity::Mailbox& mailbox, const Ids& ids, DoneCallback done) {
  const entity::Mailbox trash = cache::GetMailboxByType(mailbox.account_id, entity::kDeletedItems);
  if (trash.SyncState != entity::kOnServer || trash.Id == mailbox.Id) return DoDelete(mailbox, ids, std::move(done));
  if (!std::exchange(has_listed_trash_, true)) {  // a first listing may give its mails other ids
    const auto did_list = [=, this](const shared::ErrorPtr&, const entity::MailMetas&, const ListMailResult&) {
      Run(mailbox, ids, done);
    };
    return ListNewMails(trash, {}, kAllMails, 1, weak_.Bind(did_list));
  }
  as::MoveItemsRequestSerializer command;
  for (const std::string& id : ids) command.moves.push_back({id, mailbox.Id, trash.Id});
  const auto did_move = [=, this](const std::shared_ptr<as::MoveItemsResponse>& answer, const shared::ErrorPtr& error) {
    turn_.reset();
    error ? done(error) : DidMove(trash, ids.size(), *answer, done);
  };
  FolderTurns::GetInstance()->Wait(mailbox, false, weak_.Bind([=, this](FolderTurns::Turn turn) {
    turn_ = std::move(turn);
    move_.Run(mailbox.account_id, command, weak_.Bind(did_move));
  }));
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
    item.status == kMoved || item.status == kNoSource ? void(++gone) : void(status = item.status);
  }
  DoDelete(trash, moved, [=](const shared::ErrorPtr& error) {
    done(error || gone == asked ? error : as::CreateStatusError(as::StatusOf::kMoveItems, status));
  });
}

void ActiveSyncDeleteMailJob::DoDelete(const entity::Mailbox& mailbox, const Ids& ids, DoneCallback done) {
  CollectionSync::Job job{.mailbox = mailbox, .mode = as::SyncRequestSerializer::kDelete, .names_ids = true};
  job.fill = [ids](auto*, as::SyncCollection* wanted) {
    wanted->server_ids = ids;
    return !ids.empty();
  };
  sync_.Run(std::move(job), std::move(done));
}

}  // namespace qx
