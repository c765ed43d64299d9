/*
 * Lists the server's calendars, merges the list into the database and fetches events for the
 * calendars that come back as changed. Answers from the server are handled on the UI thread;
 * merging, comparing and storing run on QX_DB and report back through weak_. After the merge each
 * changed calendar goes its own way: etags, comparison, then the events that are wanted. These
 * ways share only remaining_ and error_. EndCalendar and FailCalendar count remaining_ down and
 * the one that reaches zero calls Finish, so each calendar must be counted exactly once.
 */
#include "engine/calendar/calendar_downlink.h"

#include "model/lookup/calendar_sync_error.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

shared::ErrorPtr MakeDatabase(const char* description) {
  return shared::MakeDatabaseError(0, "Database", description);
}

}  // namespace

CalendarDownlink::CalendarDownlink(int64_t account, const CalDavServer& server, std::set<int64_t> stale,
                                   Callback callback)
    : account_(account), server_(server), stale_(std::move(stale)), callback_(std::move(callback)) {}

// The first round asks without sync tokens. If a calendar then has an empty GetToken(), the whole
// list is fetched again with them. The second answer is taken as it is, so a server without tokens
// cannot cause a loop.
void CalendarDownlink::DoGetCalendars(bool with_sync_token) {
  requests_.Send(server_.MakeXmlRequest(webdav::Method::kPropfind, server_.home_set, "1",
                                        caldav::MakeCalendarListBody(with_sync_token)),
                 std::make_shared<caldav::CalendarPropertiesResponseSerializer>(),
                 [=, this](const std::optional<Calendars>& calendars, const shared::ErrorPtr& error) {
                   if (!calendars) return Finish(error);
                   const bool lacks_token = std::ranges::any_of(*calendars, [](const auto& entry) {
                     return entry.second.IsCalendar() && entry.second.GetToken().empty();
                   });
                   lacks_token && !with_sync_token ? DoGetCalendars(true) : DidGetCalendars(*calendars);
                 });
}

void CalendarDownlink::DidGetCalendars(const Calendars& calendars) {
  found_calendars_ = true;
  std::vector<ServerCalendar> known;
  std::string primary = server_.is_google ? server_.user : "";
  // A default calendar named by the server outranks the choice above. If several entries name one,
  // the last in map order wins.
  for (const auto& [href, properties] : calendars) {
    if (!properties.default_calendar.empty()) primary = server_.GetCollectionName(properties.default_calendar);
  }
  for (const auto& [href, properties] : calendars) {
    const std::string collection = server_.GetCollectionName(href);
    if (properties.IsCalendar() && !collection.empty())
      known.push_back({collection, properties, collection == primary});
  }
  // The task gets copies of the account, the list and the stale ids, because this object may be
  // gone before QX_DB comes to it.
  shared::PostTaskForResult(
      shared::QX_DB, [account = account_, known, stale = stale_] { return MergeCalendars(account, known, stale); },
      weak_.Bind([this](const std::optional<std::vector<ChangedCalendar>>& changed) { DidMergeCalendars(changed); }));
}

void CalendarDownlink::DidMergeCalendars(const std::optional<std::vector<ChangedCalendar>>& changed) {
  if (!changed) return Finish(MakeDatabase("Add calendars on db failed."));
  if (changed->empty()) {
    LOG(INFO) << "No remote calendar status changed. Finish.";
    return Finish(nullptr);
  }
  // Set before any calendar can end, and counts the waiting ones too. With three changed calendars
  // of which two wait, the second loop takes it from 3 to 1, and the third calendar's last answer
  // then ends the run.
  remaining_ = changed->size();
  for (const ChangedCalendar& calendar : *changed) {
    if (!calendar.waits_for_user) DoGetEventStates(calendar);
  }
  for (const ChangedCalendar& calendar : *changed) {
    if (calendar.waits_for_user) EndCalendar(calendar);  // the last of all may end the run
  }
}

void CalendarDownlink::DoGetEventStates(const ChangedCalendar& calendar) {
  requests_.Send(server_.MakeXmlRequest(webdav::Method::kReport, server_.GetCollectionPath(calendar.collection), "1",
                                        caldav::MakeEventStatusBody()),
                 std::make_shared<caldav::EventQueryResponseSerializer>(),
                 [=, this](std::optional<std::string> answer, const shared::ErrorPtr& error) {
                   answer ? DidGetEventStates(calendar, std::move(*answer)) : FailCalendar(error);
                 });
}

void CalendarDownlink::DidGetEventStates(const ChangedCalendar& calendar, std::string answer) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [calendar, answer = std::move(answer)] {
        // CompareEvents works on its own copy and may change it. That copy goes back to the UI
        // thread and is the one the later steps use, not the one this step was called with.
        ChangedCalendar compared = calendar;
        const auto etags = caldav::ReadEventTags(answer);
        // An answer that cannot be read and a comparison that fails both give no hrefs, and so
        // both end as a failed calendar. An empty list is different: nothing has to be fetched and
        // the calendar can end at once.
        auto hrefs = etags ? CompareEvents(*etags, &compared) : std::nullopt;
        return std::pair(std::move(compared), std::move(hrefs));
      },
      weak_.Bind([this](const std::pair<ChangedCalendar, std::optional<std::vector<std::string>>>& answer) {
        const auto& [calendar, hrefs] = answer;
        if (!hrefs) return FailCalendar(MakeDatabase("compare events on db fail."));
        hrefs->empty() ? EndCalendar(calendar) : DoGetEvents(calendar, *hrefs);
      }));
}

void CalendarDownlink::DoGetEvents(const ChangedCalendar& calendar, const std::vector<std::string>& hrefs) {
  requests_.Send(server_.MakeXmlRequest(webdav::Method::kReport, server_.GetCollectionPath(calendar.collection), "",
                                        caldav::MakeEventDataBody(hrefs)),
                 std::make_shared<caldav::EventMultigetResponseSerializer>(),
                 [=, this](std::optional<std::string> answer, const shared::ErrorPtr& error) {
                   answer ? DidGetEvents(calendar, std::move(*answer)) : FailCalendar(error);
                 });
}

void CalendarDownlink::DidGetEvents(const ChangedCalendar& calendar, std::string answer) {
  // Bound to weak_ here, on the UI thread, and then carried through QX_DB inside `done`. Only
  // did_store touches this object; the steps in between use nothing but the calendar's id and the
  // answer.
  const std::function<void(bool, bool)> did_store = weak_.Bind([=, this](bool stored, bool waits_for_user) {
    ChangedCalendar ended = calendar;
    ended.waits_for_user = waits_for_user;
    stored ? EndCalendar(ended) : FailCalendar(MakeDatabase("replace events on db fail."));
  });
  const std::function<void(bool)> done = [did_store, id = calendar.id](bool stored) {
    // WaitsForUser is evaluated while the task is being made, so on the thread that calls `done`
    // and after the store, not on the main thread. The fresh value replaces the one the calendar
    // had before its events were stored.
    shared::PostTaskToMain([did_store, stored, waits = WaitsForUser(id)] { did_store(stored, waits); });
  };
  // Unreadable event data takes the same `done` as a failed store. Every way out has to call it,
  // or remaining_ would never reach zero.
  shared::PostTaskToDb([id = calendar.id, answer = std::move(answer), done] {
    auto events = caldav::ReadEventData(answer);
    events ? StoreAnswer(id, std::move(*events), done) : done(false);
  });
}

void CalendarDownlink::EndCalendar(const ChangedCalendar& calendar) {
  // The token is not stored for such a calendar: FailCalendar does the counting instead, and the
  // return keeps it from being counted twice.
  if (calendar.waits_for_user) {
    return FailCalendar(shared::MakeLogicError(0, ui::kLostEvents, "The server has lost events once more."));
  }
  // Nobody waits for this write. If it fails the run still counts the calendar as ended, and the
  // token stored before remains.
  shared::PostTaskToDb([calendar] {
    if (!StoreToken(calendar.id, calendar.token)) LOG(ERROR) << "Modify calendars on db failed.";
  });
  if (--remaining_ == 0) Finish(error_);
}

void CalendarDownlink::FailCalendar(const shared::ErrorPtr& error) {
  // An error that concerns more than one request ends the run at once, whatever remaining_ says.
  // Otherwise the others go on: with three calendars of which the second fails, Finish comes after
  // the third and carries the second's error.
  if (!IsAboutOneRequest(error)) return Finish(error);
  if (!error_) error_ = error;
  if (--remaining_ == 0) Finish(error_);
}

void CalendarDownlink::Finish(const shared::ErrorPtr& last) {
  // `last` may be a reference to error_, which dies with this object if the callback drops it,
  // hence the copy.
  const shared::ErrorPtr error = last;
  const Callback callback = callback_;  // it may drop this object
  callback(error);
}

}  // namespace qx
