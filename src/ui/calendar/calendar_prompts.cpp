/*
 * Puts the calendar's questions into message boxes and turns the button that was pressed into an
 * action or an answer for the caller. ShowCalendarTrouble picks the box by the source of the
 * error. A plain retry synchronises at once, while a decision about lost or refused events goes
 * through Decide, which first has it carried out on the database thread.
 */
#include "ui/calendar/calendar_prompts.h"

#include "engine/calendar/merge_calendars.h"
#include "model/lookup/calendar_sync_error.h"
#include "shared/thread_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/base/service_page.h"
#include "ui/calendar/calendar_edit_window.h"
#include "ui/calendar/event_bubble.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

constexpr char kGuidePage[] = "calendar_guide";

MsgBox* MakeBox(const std::string& text, const char* yes, const char* no, const char* cancel) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_MAIN_TAB_CALENDAR");
  box->SetSubject(text);
  box->SetButtonTexts(yes, no, cancel);
  return box;
}

// Only kYes acts; any other way of closing the box leaves the account as it is.
void ShowSyncFailure(int64_t account, const char* text_id, bool with_guide, std::function<void()> retried) {
  MsgBox* const box = MakeBox(GetStringById(text_id), "STRID_RETRY", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  if (with_guide) box->SetTextLink("STRID_CAL_CALDAV_GUIDE", "", [] { OpenServicePage(kGuidePage); });
  box->CloseOnAccountEvent(account);
  box->ShowModal(GetMainWindow()->GetHandle(), [account, retried = std::move(retried)](int result) {
    if (result != MsgBox::kYes) return;
    if (retried) retried();
    CalendarUtil::SyncAccountCalendars(account, false);
  });
}

// Runs what the user has decided, and synchronises again.
void Decide(int64_t account, std::function<bool()> work, std::function<void()> retried) {
  // The work must be finished before the synchronisation starts, or that would still meet the old
  // state. If the work returns false, neither retried nor a new attempt follows.
  shared::PostTaskForResult(shared::QX_DB, std::move(work), [account, retried = std::move(retried)](bool decided) {
    if (!decided) return;
    if (retried) retried();
    CalendarUtil::SyncAccountCalendars(account, false);
  });
}

void ShowLostEvents(int64_t account, std::function<void()> retried) {
  MsgBox* const box =
      MakeBox(GetStringById("STRID_CAL_LOST_EVENTS"), "STRID_CAL_LOST_UPLOAD", "STRID_CAL_LOST_DELETE", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->CloseOnAccountEvent(account);
  box->ShowModal(GetMainWindow()->GetHandle(), [account, retried = std::move(retried)](int result) {
    // Other results have to leave here: restore is false for everything but kYes, so without this
    // test a cancel would count as the choice to delete.
    if (result != MsgBox::kYes && result != MsgBox::kNo) return;
    const bool restore = result == MsgBox::kYes;
    Decide(
        account, [=] { return qx::DecideLoss(account, restore); }, retried);
  });
}

// One that the server never had is only here: there is nothing to go back to.
void ShowRefusedEvent(int64_t account, std::function<void()> retried) {
  LoadEvent(GetRefusedEvent(account), [account, retried = std::move(retried)](const ical::Event& event) {
    // An empty ETag is the sign of such an event, and its box has no button for dropping the
    // edits.
    MsgBox* const box =
        MakeBox(FormatString(GetStringById("STRID_CAL_REFUSED_EVENT"), CalendarUtil::GetTitle(event)),
                "STRID_CAL_REFUSED_LOOK", event.ETag.empty() ? "" : "STRID_CAL_REFUSED_DROP", "STRID_CANCEL");
    box->SetIconType(MsgBox::kIconWarning);
    box->CloseOnAccountEvent(account);
    box->ShowModal(GetMainWindow()->GetHandle(), [=](int result) {
      // No occurrence was clicked here, so the event's own start and end are given. Looking only
      // opens the form: neither retried nor a synchronisation follows from it.
      if (result == MsgBox::kYes) ShowEventEditWindow(event, event.DTStart, event.GetEndTime());
      const auto drop = [id = event.Id] { return qx::DropEdits(id); };
      if (result == MsgBox::kNo) Decide(account, drop, retried);
    });
  });
}

}  // namespace

void ShowRecurrenceChoice(platform::WindowId owner, bool modify, std::function<void(RecurrenceAnswer)> answered) {
  // The text ids are put together from parts: a change reads STRID_CAL_MB_MODIFY_RRULE1 and then
  // the same with 2, a deletion the pair with DEL. A search for the full names does not lead here.
  const std::string action = modify ? "MODIFY" : "DEL";
  const auto line = [&](const char* number) { return GetStringById("STRID_CAL_MB_" + action + "_RRULE" + number); };
  MsgBox* const box =
      MakeBox(line("1") + "\n" + line("2"), modify ? "STRID_CAL_MB_MODIFY_ONLY_THIS" : "STRID_CAL_MB_BTN_ONLY_THIS",
              modify ? "STRID_CAL_MB_MODIFY_WHOLE" : "STRID_CAL_MB_BTN_WHOLE", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconNone);
  box->ShowModal(owner, [answered = std::move(answered)](int result) {
    // The callback also runs when the user cancels, with kNoChoice, so the caller has to test for
    // that before it acts.
    answered(result == MsgBox::kYes ? kOnlyThis : result == MsgBox::kNo ? kWholeSeries : kNoChoice);
  });
}

void ShowCalendarDeletePrompt(platform::WindowId owner, const std::string& name, std::function<void(bool)> answered) {
  MsgBox* const box =
      MakeBox(FormatString(GetStringById("STRID_CAL_MB_DEL_CALENDAR_TIP"), name), "STRID_DELETE", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  // A cancel is reported too, as false.
  box->ShowModal(owner, [answered = std::move(answered)](int result) { answered(result == MsgBox::kYes); });
}

void ShowCalendarTrouble(int64_t account, const std::string& source, std::function<void()> retried) {
  if (source == "lost") return ShowLostEvents(account, std::move(retried));
  if (source == "refused") return ShowRefusedEvent(account, std::move(retried));
  if (source == "caldav") {
    // The link to the guide is offered only if there is such a page to open.
    return ShowSyncFailure(account, "STRID_CAL_CALDAV_OFF", HasServicePage(kGuidePage), std::move(retried));
  }
  // The last case takes every source not named above: "net" gets the text about the network, and
  // anything else, even an unknown word, the general one.
  ShowSyncFailure(account, source == "net" ? "STRID_CAL_SYNC_NET" : "STRID_CAL_SYNC_PROGRAM", false,
                  std::move(retried));
}

}  // namespace ui
