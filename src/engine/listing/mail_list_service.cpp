/*
 * Plain functions through which callers reach the listing flows without knowing them. Requests to
 * the server go to the ListMailFlowScheduler and those to the store to the LocalMailFlow, both
 * taken from the FlowManager.
 */
#include "engine/listing/mail_list_service.h"

#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/listing/local_mail_flow.h"

namespace qx {

void ListNewMails(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
                  ListMailCallback callback, ProgressCallback progress) {
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListNew(mailbox, options, filter, priority,
                                                                    std::move(callback), std::move(progress));
}

// The progress callback is handed on, but the scheduler makes no use of it for older mails.
void ListOldMails(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
                  ListMailCallback callback, ProgressCallback progress) {
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListOld(mailbox, options, filter, priority,
                                                                    std::move(callback), std::move(progress));
}

void ListLocalMails(const entity::Mailbox& mailbox, int64_t before, int count, int filter, ListMailCallback callback) {
  LocalMailFlow* const flow = FlowManager::GetInstance()->Get<LocalMailFlow>();
  // The type decides, not the id: starred mails are gathered from many mailboxes, so the id of
  // this one is not passed on.
  if (mailbox.Type == entity::kStarred) {
    flow->ListStars(mailbox.account_id, before, count, filter, std::move(callback));
  } else {
    flow->ListMails(mailbox.account_id, mailbox.Id, before, count, filter, std::move(callback));
  }
}

}  // namespace qx
