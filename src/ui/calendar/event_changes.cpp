/*
 * Carries out what the user does to events: saving a whole event or one occurrence, and deleting
 * either. The public functions capture copies of their arguments in a closure that runs on the
 * database thread, since the caller's objects may be gone by then. Saves go through Store, which
 * wraps the closure in a transaction; its result comes back to a second closure that refreshes the
 * page, starts a sync and calls `done`. Each save first looks at what is stored now, because
 * another device may have changed or deleted the event while the dialog was open. When a series
 * moves, its end, its excluded dates and its changed occurrences are moved in the same
 * transaction.
 */
#include "ui/calendar/event_changes.h"

#include <algorithm>

#include "engine/usage/statistics.h"
#include "entity/ical_event_text.h"
#include "entity/ical_merge.h"
#include "entity/ical_recurrence.h"
#include "entity/ical_zone.h"
#include "entity/series_change.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"
#include "ui/fields/calendar_util.h"

namespace ui {
namespace {

using storage::CalendarProvider;

// A change reports failure by returning false, and a missing provider counts as failure too. So a
// change of several steps chains them with && and lets the transaction have the result.
void Store(std::function<bool(CalendarProvider* provider)> change, StoredCallback done) {
  const auto run = [change = std::move(change)] {
    return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
      CalendarProvider* const provider = storage::GetCalendarProvider();
      return provider && change(provider);
    });
  };
  CalendarUtil::EndWaitingRemoval();
  shared::PostTaskForResult(shared::QX_DB, run, std::move(done));
}

void FollowChange(int64_t calendar, int refresh = CalendarUtil::kRefreshAll) {
  CalendarUtil::Refresh(refresh);
  CalendarUtil::SyncCalendarOfCalendar(calendar);
}

bool EndsBeforeStart(const ical::Event& event) {
  // Equal times pass: an event without length is allowed.
  if (event.DTStart <= event.GetEndTime()) return false;
  LOG(WARNING) << "EndTime > StartTime";
  return true;
}

// An event that the server does not know: nothing ties it to the one from which it was made.
void MakeIndependent(ical::Event* event, int64_t calendar) {
  event->Id = event->OriginalID = event->RecurrenceID = 0;
  event->and_following = false;
  event->CalendarId = calendar;
  event->Uid.clear();
  event->HRef.clear();
  event->ETag.clear();
}

// False: another device has deleted it since it was read. Its number may be that of another event by now.
bool IsThere(CalendarProvider* provider, const ical::Event& event) {
  ical::Event stored{.Id = event.Id};
  return provider->GetEvent(&stored) && !stored.Deleted && stored.Uid == event.Uid;
}

void Detach(ical::Event* event) {
  // One occurrence must not repeat by itself, so the rule copied from the series has to go before
  // it is saved.
  event->ClearRecurrence();
  event->TimeZone.clear();
  event->alerts.clear();
  event->TimeStamp = event->last_modified = platform::NowSeconds();
}

// start 0: the whole event. An occurrence that was changed goes alone, and does not come back in its old shape.
void Delete(int64_t event, int64_t start) {
  // The result has three meanings: no value is a failure, 0 an event that was gone already, and
  // anything else the calendar to sync. The first leads to a refresh that brings the event back to
  // the page.
  const auto remove = [=]() -> std::optional<int64_t> {
    ical::Event stored{.Id = event};
    CalendarProvider* const provider = storage::GetCalendarProvider();
    if (provider && !provider->GetEvent(&stored)) return 0;  // another window was faster
    const bool is_series = stored.IsRecurring() || stored.and_following;
    // The series of a change may not be here.
    const int64_t whole = stored.and_following && stored.OriginalID != 0 ? stored.OriginalID : event;
    if (!shared::DeleteEventInstance(start == 0 ? whole : event, start == 0 && is_series ? 0 : 1, start)) {
      return std::nullopt;
    }
    return stored.CalendarId;
  };
  shared::PostTaskForResult(shared::QX_DB, remove, [=](std::optional<int64_t> calendar) {
    if (!calendar) {
      LOG(ERROR) << "DeleteEvent failed. id=" << event;
      return CalendarUtil::RefreshCalendarEvents();  // the page has taken it away already
    }
    if (start == 0) {
      notify::CalendarNotification::GetList()->Notify(&notify::CalendarNotificationObserver::OnEventRemoved, event);
    }
    FollowChange(*calendar);
    qx::Statistics::IncreaseCount("op_calendar_delete_event_count");
  });
}

int64_t CountDay(int64_t time) {
  // The number of the local date, counted from 1970. The local fields are read as if they were
  // UTC, so that zone and summer time do not shift the result: at UTC+1, 2 January 1970 00:00 is
  // second 82,800, which gives day 1, where a plain division would give 0.
  platform::CalendarTime day = platform::ToLocal(time * 1000);
  day.hour = day.minute = day.second = day.millisecond = 0;
  return platform::FromUtc(day) / 86'400'000;
}

std::string MoveLastTime(const std::string& until, const ical::Event& before, const ical::Event& series) {
  const std::optional<ical::RecurrenceRule> rule = ical::ParseRecurrenceRule(series.RRule);
  const bool others_stay = rule && rule->days.size() > 1;  // none of them is lost
  // With several days in the rule, an earlier end could cut off the last of them: a series of
  // Mondays and Fridays that ends on a Friday would end on the Thursday when it moves back by one
  // day. A later end than needed loses nothing.
  if (others_stay && series.DTStart < before.DTStart) return until;
  const int64_t last = ical::ParseTimeText(until, series.TimeZone).value_or(0);
  // An end with a time moves by the same seconds as the start: from 08:00 to 09:30 adds 5400, and
  // T080000Z becomes T093000Z.
  if (until.contains('T')) return ical::FormatUtc(last + series.DTStart - before.DTStart);
  // An end without a time moves by whole dates, not by seconds, as a day with a clock change does
  // not have 86,400 of them. With the start moved from 6 to 8 May, 20240510 becomes 20240512.
  const int64_t day = CountDay(last) + CountDay(series.DTStart) - CountDay(before.DTStart);
  return ical::FormatDate(platform::ToUtc(day * 86'400'000));
}

// The end of a rule and the days that were taken out of it move along with the series.
void MoveRuleAndDates(const ical::Event& before, ical::Event* series) {
  constexpr std::string_view kUntil = "UNTIL=";
  const auto get_until = [&](const std::string& rule) {
    const size_t at = rule.find(kUntil);
    // In FREQ=DAILY;UNTIL=20240510;INTERVAL=2 the key is at 11 and the next semicolon at 25, so 25
    // - 11 - 6 = 8 characters are taken. Without a semicolon the count is too large, and substr
    // stops at the end of the text.
    return at == rule.npos ? "" : rule.substr(at + kUntil.size(), rule.find(';', at) - at - kUntil.size());
  };
  // Only an end that the user left alone moves along. One that differs from the old rule was
  // chosen for the new series and stays.
  if (const std::string until = get_until(series->RRule); !until.empty() && until == get_until(before.RRule)) {
    series->RRule.replace(series->RRule.find(kUntil) + kUntil.size(), until.size(),
                          MoveLastTime(until, before, *series));
  }
  // This comes after the rule, because the dates are looked up in the series as it will be stored.
  series->ExDate = shared::FindExcludedDates(before, *series);
}

// Changed occurrences are known by their old starts, and would come back in their old shape. Those that the series does
// not have any more go.
bool MoveExceptions(CalendarProvider* provider, const ical::Event& before, const ical::Event& series) {
  std::vector<ical::EventPtr> events;
  if (!provider->GetEventFile(series.CalendarId, series.Uid, &events)) return false;
  // The file holds all that shares the Uid, the series itself included; only its changed
  // occurrences are to move.
  std::erase_if(events, [&](const ical::EventPtr& event) { return event->OriginalID != series.Id; });
  // None takes the place of one that is still to move.
  std::ranges::sort(events, {}, &ical::Event::RecurrenceID);
  // In a daily series that moves one day later, the change of 1 May goes to 2 May. If 2 May has a
  // change as well, that one has to leave first, so the latest is taken first; for a move to an
  // earlier time the order is the reverse.
  if (series.DTStart > before.DTStart) std::ranges::reverse(events);
  std::vector<int64_t> starts;
  for (const ical::EventPtr& event : events) starts.push_back(event->RecurrenceID);
  const std::map<int64_t, int64_t> moved = shared::FindOccurrences(before, series, starts);
  return std::ranges::all_of(events, [&](const ical::EventPtr& found) {
    ical::Event changed{.Id = found->Id};
    // One that has gone since the file was read is no failure; false here would fail the whole
    // save.
    if (!provider->GetEvent(&changed)) return true;
    const auto now = moved.find(changed.RecurrenceID);
    if (now == moved.end()) return provider->DeleteEvent(changed.Id);
    changed.RecurrenceID = now->second;
    return provider->SaveEvent(&changed, true);
  });
}

// A whole event. changed: the occurrences that differ in a new series.
bool SaveWhole(CalendarProvider* provider, const std::optional<ical::Event>& read,
               const std::vector<ical::Event>& changed, ical::Event* event) {
  ical::Event before{.Id = event->Id};
  const bool is_new = event->Id == 0, is_stored = !is_new && provider->GetEvent(&before) && !before.Deleted;
  // Joins three versions: what the user first saw, what the user made of it, and what is stored
  // now. The exchange puts the stored one into *event and hands over the user's, so both are at
  // hand without another copy.
  if (is_stored && read) ical::JoinEdit(*read, std::exchange(*event, before), event);
  // A new event made from an existing one has nothing stored to compare with; the event it was
  // made from serves instead, so that its dates and changes move as well.
  if (is_new && read) before = *read;
  const bool was_series = (is_stored || is_new) && before.IsRecurring();
  if (was_series && event->IsRecurring()) event->ExDate = before.ExDate;  // some went while the dialog was open
  // A new start, rule or kind shifts the occurrences, and all that is known by an old start must
  // follow.
  const bool moves = was_series && (event->DTStart != before.DTStart || event->RRule != before.RRule ||
                                    event->AllDay != before.AllDay);
  if (moves) MoveRuleAndDates(before, event);
  // Takes the Id from the series by reference, so it must not run before the series is saved: a
  // new one still has Id 0 until then.
  const auto save_changed = [&](ical::Event occurrence) {
    occurrence.CalendarId = event->CalendarId;
    occurrence.Uid = event->Uid;
    occurrence.OriginalID = event->Id;
    return provider->SaveEvent(&occurrence, true);
  };
  // The order matters. The series comes first for its Id, then the changed occurrences with their
  // old starts, and MoveExceptions last, as it reads them back from storage to give them their new
  // starts.
  return provider->SaveEvent(event, true) && std::ranges::all_of(changed, save_changed) &&
         (!moves || MoveExceptions(provider, before, *event));
}

// Somebody else may have changed the same occurrence meanwhile.
void JoinOccurrence(CalendarProvider* provider, ical::Event* changed) {
  ical::Event series{.Id = changed->OriginalID};
  std::vector<ical::EventPtr> events;
  if (!provider->GetEvent(&series) || !provider->GetEventFile(series.CalendarId, series.Uid, &events)) return;
  // For whole days the start is brought to midnight UTC of its day, the form in which it is
  // compared: day 19,853 becomes 1,715,299,200.
  const int64_t id = series.AllDay ? ical::GetDayNumber(changed->RecurrenceID) * 86'400 : changed->RecurrenceID;
  const auto other = std::ranges::find(events, id, &ical::Event::RecurrenceID);
  if (other == events.end()) return;
  // The occurrence as the series alone would make it is the common base; what differs from it on
  // either side counts as a change. If nobody else has changed this occurrence, the function has
  // returned above and the user's version stays as it is.
  ical::JoinEdit(ical::MakeOccurrence(series, id), std::exchange(*changed, **other), changed);
}

}  // namespace

void SaveEvent(const ical::Event& event, int64_t calendar, StoredCallback done, std::optional<ical::Event> read,
               const std::vector<ical::Event>& changed) {
  // Refused at once: `done` runs before this function returns, and nothing is posted.
  if (EndsBeforeStart(event)) return done(false);
  const bool is_new = event.Id == 0, moves = !is_new && event.CalendarId != calendar;
  const auto save = [=](CalendarProvider* provider) {
    ical::Event saved = event;
    if (is_new) saved.CalendarId = calendar;
    // Deleted elsewhere, the event is stored as a new one in the chosen calendar, so that the
    // user's work is not lost.
    if (!is_new && !IsThere(provider, event)) {
      MakeIndependent(&saved, calendar);
      return provider->SaveEvent(&saved, true);
    }
    if (!moves || saved.OriginalID == 0) {
      // Saved in its old calendar first, where the stored version can be joined with it, and moved
      // after that.
      return SaveWhole(provider, read, changed, &saved) && (!moves || provider->MoveEvent(saved, calendar));
    }
    // A changed occurrence leaves its series, which stays where it is.
    MakeIndependent(&saved, calendar);
    return shared::DeleteEventInstance(event.Id, 1, 0) && provider->SaveEvent(&saved, true);
  };
  Store(save, [=](bool stored) {
    if (stored && is_new) {
      // The chosen calendar may be hidden, and the new event would not be seen.
      CalendarUtil::SetCalendarVisible(calendar, true);
      CalendarUtil::SetCalendarForNewEvents(calendar);
      CalendarUtil::RefreshCalendarList();
      qx::Statistics::IncreaseCount("op_calendar_create_event_count");
    }
    if (stored) FollowChange(calendar, is_new ? CalendarUtil::kRefreshReminders : CalendarUtil::kRefreshAll);
    if (stored) CalendarUtil::ShowHoursInPage(event);
    if (moves) CalendarUtil::SyncCalendarOfCalendar(event.CalendarId);
    done(stored);
  });
}

void SaveOccurrence(const ical::Event& event, int64_t start, int64_t calendar, StoredCallback done) {
  if (EndsBeforeStart(event)) return done(false);
  const auto save = [=](CalendarProvider* provider) {
    ical::Event saved = event;
    // Without its series the occurrence lives on as a single event.
    if (!IsThere(provider, event)) {
      Detach(&saved);
      MakeIndependent(&saved, calendar);
      return provider->SaveEvent(&saved, true);
    }
    if (event.and_following && event.CalendarId == calendar) {
      ical::Event stored{.Id = event.Id};
      if (!provider->GetEvent(&stored) || !shared::TakeFromFollowing(start, &stored)) return false;
      // The new row has to point to the series and the start that the stored change stands for,
      // not to the change itself.
      std::tie(saved.OriginalID, saved.RecurrenceID) = std::tie(stored.OriginalID, stored.RecurrenceID);
      saved.Id = 0;
      saved.and_following = false;
      Detach(&saved);
      return provider->SaveEvent(&saved, true);
    }
    Detach(&saved);
    if (event.CalendarId != calendar) {
      MakeIndependent(&saved, calendar);
      // The occurrence is taken out by event.Id, because saved.Id is 0 by now. Both steps must
      // succeed, or it would be lost or be there twice.
      return shared::DeleteEventInstance(event.Id, 1, start) && provider->SaveEvent(&saved, true);
    }
    // Stays in its calendar as a changed occurrence: a row of its own, tied to the series by
    // OriginalID and to its place there by the old start.
    saved.Id = 0;
    saved.OriginalID = event.Id;
    saved.RecurrenceID = start;
    JoinOccurrence(provider, &saved);
    return provider->SaveEvent(&saved, true);
  };
  Store(save, [=](bool stored) {
    if (stored) FollowChange(calendar);
    if (stored) CalendarUtil::ShowHoursInPage(event);
    if (event.CalendarId != calendar) CalendarUtil::SyncCalendarOfCalendar(event.CalendarId);
    done(stored);
  });
}

void DeleteWholeEvent(int64_t event) {
  Delete(event, 0);
}

void DeleteOccurrence(int64_t event, int64_t start) {
  Delete(event, start);
}

void RemoveWithWayBack(int64_t event, int64_t start, bool whole_series) {
  // When the page does not take over the removal, there is no way back and the event is deleted at
  // once.
  if (!CalendarUtil::RemoveInPage(event, start, whole_series)) Delete(event, whole_series ? 0 : start);
}

}  // namespace ui
