/*
 * Carries out the user's answer to a meeting mail in two stages: the database thread changes the
 * calendar, then a mail is built, put into the outbox and sent. The path runs from the scheduler's
 * Reply through Start, DidStoreReply and DidSaveMailToOutbox. Failures and success alike end in
 * Finish, which tells the waiting callbacks. The flow keeps only ids, so account and invitation
 * are looked up when they are needed.
 */
#include "engine/calendar/meeting_reply_flow.h"

#include "engine/calendar/reminder_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/sending/mail_send_service.h"
#include "engine/usage/mail_statistics.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_app_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/load_mail.h"

namespace qx {
namespace {

// The keys stand in the order of MeetingReply, which starts at 1: kMaybe is 3 and takes kKeys[2].
// A new answer needs its key at the same place.
const char* GetCounter(MeetingReply reply) {
  constexpr const char* kKeys[] = {"op_accept_meeting_count", "op_decline_meeting_count", "op_maybe_meeting_count",
                                   "op_cancel_meeting_count"};
  return kKeys[static_cast<int>(reply) - 1];
}

}  // namespace

MeetingReplyFlow::MeetingReplyFlow(int64_t account, int64_t mail, MeetingReply reply)
    : account_(account), mail_(mail), reply_(reply) {}

void MeetingReplyFlow::Start() {
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  if (!account) return Finish(false);
  const bool cancels = reply_ == MeetingReply::kCancel;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_, mail = mail_, type = cancels ? ical::kCancel : ical::kReply, kind = static_cast<int>(reply_),
       address = account->meta.email] {
        Stored stored{.invitation = storage::LoadFullMail(account, mail)};
        if (!stored.invitation) return stored;
        stored.is_of_stranger = shared::IsOfStranger(account, *stored.invitation);
        // A mail without calendar content has nothing to apply and counts as applied, so its
        // sender still gets an answer.
        stored.applied =
            !stored.invitation->HasCalendarContent(true) ||
            shared::ApplyMeetingAnswerToCalendar(account, address, stored.invitation->meta->Froms.mail,
                                                 stored.invitation->GetCalendarContent(), type, kind, true);
        return stored;
      },
      weak_.Bind([this](const Stored& stored) { DidStoreReply(stored); }));
  // Nothing was posted, so DidStoreReply will not come and the callbacks must be told here.
  if (!posted) Finish(false);
}

void MeetingReplyFlow::DidStoreReply(const Stored& stored) {
  // Looked up again, as the account may have gone while the database was at work.
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  // A missing invitation ends here, too: `applied` is then still false, so the invitation may be
  // dereferenced below.
  if (!stored.applied || !account) {
    LOG(ERROR) << "Meeting. The answer to mail " << mail_ << " of account " << account_ << " cannot be stored";
    return Finish(false);
  }
  shared::RunCalendarChangedHook();
  FlowManager::GetInstance()->Get<ReminderFlow>()->Start();
  GetServices().calendars->SyncLater(account_);
  const std::shared_ptr<entity::Mail> mail =
      MakeMeetingReplyMail(*account, *stored.invitation, reply_, stored.is_of_stranger);
  if (!mail) {
    LOG(INFO) << "Meeting.No replyers. Maybe caused by no bccs.";
    // The calendar already has the answer, so having nobody to write to is a success.
    return Finish(true);
  }
  SaveMailToOutbox(mail, {}, weak_.Bind([this](const entity::MailPtr& saved) { DidSaveMailToOutbox(saved); }));
}

void MeetingReplyFlow::DidSaveMailToOutbox(const entity::MailPtr& mail) {
  if (!mail) return Finish(false);
  Statistics::IncreaseCount(GetCounter(reply_));
  CountWrittenMail(*mail);
  SendMail(mail, {}, {}, {});
  Finish(true);
}

void MeetingReplyFlow::Abort(const shared::ErrorPtr&) {
  Finish(false);
}

void MeetingReplyFlow::Finish(bool done) {
  // Taken out first: after Complete() the loop touches nothing but this local list.
  const auto callbacks = std::exchange(callbacks_, {});
  Complete();
  for (const MeetingReplyCallback& callback : callbacks) {
    if (callback) callback(done);
  }
}

void MeetingReplyFlowScheduler::Reply(int64_t account, int64_t mail, MeetingReply reply,
                                      MeetingReplyCallback callback) {
  const Key key{account, mail, reply};
  if (MeetingReplyFlow* const running = flows_.Find(key)) return running->AddCallback(std::move(callback));
  MeetingReplyFlow* const flow = flows_.Add(key, std::make_shared<MeetingReplyFlow>(account, mail, reply));
  // Must come before Start(), which finishes at once if the account is gone and then tells just
  // the callbacks it finds.
  flow->AddCallback(std::move(callback));
  flow->Start();
}

void MeetingReplyFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError("qx::MeetingReplyFlowScheduler"));
}

}  // namespace qx
