/*
 * Brings a mailbox into step in two stages: its new mails are listed, then the known ones are
 * compared with the server, unless the listing of this kind of account tells the changes already.
 * The comparison runs in a scheduler that also serves callers who want it alone, for a whole
 * mailbox or for chosen mails.
 */
#include "engine/downlink/downlink_service.h"

#include "engine/downlink/sync_downlink_step.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "entity/account_traits.h"

namespace qx {
namespace {

// is_late: a listing that runs may have looked before the mail came. Then another one follows it, for all who wait.
void ListAndCompare(const entity::Mailbox& mailbox, int priority, const DoneCallback& done, bool is_late) {
  ListNewMails(mailbox, {}, kAllMails, priority,
               [=](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 // Passing false limits this to one repetition. An error is not retried but goes
                 // to done below.
                 if (is_late && !error) return ListAndCompare(mailbox, priority, done, false);
                 const bool knows_all = entity::TraitsOf(mailbox.account_kind).listing_tells_changes;
                 if (!error && !knows_all) return SyncDownlinkMails(mailbox, priority, done);
                 if (done) done(error);
               });
}

}  // namespace

void BringIntoStep(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  // Asked before ListAndCompare starts a listing of its own, so that the answer is about an
  // earlier one.
  const bool is_late = FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->IsListingNew(mailbox);
  ListAndCompare(mailbox, priority, done, is_late);
}

void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->Start(mailbox, priority, std::move(done));
}

void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->SyncMails(mailbox, mails, priority,
                                                                              std::move(done));
}

}  // namespace qx
