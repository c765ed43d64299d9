/*
 * Carries out what the user chooses on the card of a meeting mail: to answer it, to change or
 * cancel the meeting, or to trust the mail. The handlers answer the page's query as soon as the
 * request has been read, so its success says nothing about the outcome. That comes later, through
 * TellMeetingStatus, as an event to all views, and errors from the server or the database show a
 * toast.
 */
#include "engine/calendar/meeting_reply_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "engine/usage/statistics.h"
#include "model/notify/notification_center.h"
#include "model/notify/read_view_event.h"
#include "model/settings/services.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "storage/calendar/meeting_mails.h"
#include "ui/framework/window.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

using shared::Json;

// Every view that shows the invitation draws its card anew.
void TellMeetingStatus(const entity::MailKey& mail, int status, bool success) {
  Json payload = Json::MakeObject();
  payload.Set("MeetingStatus", status);
  payload.Set("success", success);
  notify::MailReadViewNotification::GetList()->Notify(&notify::MailReadViewNotification::Observer::OnReadViewEvent,
                                                      mail.account_id, mail.mail_id, notify::kMeetingEvent,
                                                      shared::JsonWrite(payload));
}

// The callback may come after the view has closed, so it holds a window handle and copies, no
// pointer to the view. On failure the event still carries the intended status, with success set to
// false.
void Reply(platform::WindowId window, const entity::MailKey& mail, qx::MeetingReply reply, int status) {
  qx::FlowManager::GetInstance()->Get<qx::MeetingReplyFlowScheduler>()->Reply(
      mail.account_id, mail.mail_id, reply, [=](bool done) {
        TellMeetingStatus(mail, status, done);
        if (!done) ShowToast(window, ToastWindow::kIconError, "STRID_FOLDER_ERROR_UNKNOWN");
      });
}

void WriteMeetingChange(const entity::MailKey& mail) {
  constexpr int kModified = 2;
  MailWriteWindow* const window = BuildMailWriteWindow(mail.account_id, mail.mail_id, MailWriteType::MeetingChange);
  if (!window) return;
  // Only a change that was really sent is reported; closing the write window without sending
  // leaves the card as it is.
  window->SetSendResultCallback([mail](bool sent) {
    if (sent) TellMeetingStatus(mail, kModified, true);
  });
}

}  // namespace

void MailReadViewController::ReplyMeeting(const Json& request, const Query& query) {
  constexpr int kStatus[] = {4, 6, 5};  // of an acceptance, a refusal, a "perhaps"
  const int answer = request.Get("meetingReplyStatus", 0);
  // Keeps both the index below and the cast to MeetingReply in range: 1 gives status 4, 2 gives 6
  // and 3 gives 5. A request without the field reads as 0 and fails here.
  if (answer < 1 || answer > 3) return query->Failure(-1, "Unexpected param.");
  entity::MailKey mail;
  if (!MailReadViewHelper::ParseMailKey(request, &mail)) return query->Failure(-1, " Get param failed.");
  query->Success();
  Reply(view()->GetWindow()->GetHandle(), mail, static_cast<qx::MeetingReply>(answer), kStatus[answer - 1]);
}

void MailReadViewController::ChangeMeeting(const Json& request, const Query& query) {
  constexpr int kCancel = 2, kCancelled = 1;
  // Without the field the request counts as a change, which only opens a write window and cancels
  // nothing.
  const bool cancels = request.Get("meetingChangeType", 1) == kCancel;
  qx::Statistics::IncreaseCount(cancels ? "op_cancel_meeting_count" : "op_modify_meeting_count");
  entity::MailKey mail;
  if (!MailReadViewHelper::ParseMailKey(request, &mail)) return query->Failure(-1, " Get param failed.");
  query->Success();
  if (!cancels) return WriteMeetingChange(mail);
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_METTING_CHECK_CANCEL_MEETING");
  box->SetButtonTexts("STRID_METTING_CANCEL_MEETING", "", "STRID_METTING_KEEP_MEETING");
  const platform::WindowId window = view()->GetWindow()->GetHandle();
  box->ShowModal(window, [window, mail](int result) {
    if (result == MsgBox::kYes) return Reply(window, mail, qx::MeetingReply::kCancel, kCancelled);
    // The user kept the meeting. The event with success false lets the card leave its waiting
    // state without a cancellation.
    TellMeetingStatus(mail, kCancelled, false);
  });
}

// The mail server calls it forged, the user does not.
void MailReadViewController::TrustMeetingMail(const Json& request, const Query& query) {
  entity::MailKey mail;
  if (!MailReadViewHelper::ParseMailKey(request, &mail)) return query->Failure(-1, " Get param failed.");
  query->Success();
  const platform::WindowId window = view()->GetWindow()->GetHandle();
  const auto did_apply = [window, mail](bool applied) {
    // No event is sent on failure, so the views stay as they were. The calendars are synced only
    // once the trust has been stored.
    if (!applied) return ShowToast(window, ToastWindow::kIconError, "STRID_FOLDER_ERROR_UNKNOWN");
    qx::GetServices().calendars->SyncLater(mail.account_id);
    TellMeetingStatus(mail, 0, true);
  };
  shared::PostTaskForResult(
      shared::QX_DB, [mail] { return shared::TrustMeetingMail(mail); }, did_apply);
}

}  // namespace ui
