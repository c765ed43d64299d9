#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <vector>

#include "engine/calendar/caldav_server.h"
#include "platform/base/weak.h"
#include "storage/calendar/calendar_provider.h"

namespace qx {

// Tells the server what the user has done to his calendars: first to the calendars themselves, then to their events,
// deletions before the rest. Where the server has another version `stale` names the calendar: its events have to be
// compared, and what comes of it has to go there. What it does not take keeps its mark; `error` is the first of them.
// UI thread; who drops it hears nothing more.
class CalendarUplink {
 public:
  // stale is null when the server cannot be talked to at all.
  using Callback = std::function<void(const std::set<int64_t>* stale, const shared::ErrorPtr& error)>;

  CalendarUplink(int64_t account, const CalDavServer& server, Callback callback);
  void Start();

 private:
  struct Upload {
    std::string href, etag;
    std::vector<ical::EventPtr> events;  // as they are sent: the series first
    std::string known;                   // CalendarProvider::GetBase before
    bool deleted = false;
  };
  using DirtyEvents = std::map<int64_t, storage::DirtyEvents>;

  // The steps, in the order in which they run.
  void DidReadCalendars(const std::vector<ical::CalendarMetaPtr>& calendars);
  bool DoUplinkCalendar(const ical::CalendarMetaPtr& calendar);  // false: there is nothing to say
  void DidUplinkCalendar(const ical::CalendarMetaPtr& calendar, const shared::ErrorPtr& error);
  void DoUplinkEvents();
  void DidReadEvents(std::optional<DirtyEvents> events);
  void DoDeleteEvents();
  void DidDeleteEvent(const Upload& upload, const shared::ErrorPtr& error);
  void DoPutEvents();
  void DoNoteUploads();
  void DoPutEvent(const Upload& upload);
  void DidPutEvent(const Upload& upload, const shared::ErrorPtr& error);
  void ForgetNote(const Upload& upload);
  void DidSettle(const Upload& upload);

  static void Log(const Upload& upload, const shared::ErrorPtr& error);
  void KeepError(const shared::ErrorPtr& error);
  void WriteBack();
  void EndRequest();
  void Finish(const shared::ErrorPtr& failure);  // null: it has come to its end

  const int64_t account_;
  const CalDavServer server_;
  const Callback callback_;
  std::map<int64_t, ical::CalendarMetaPtr> calendars_;  // that the server has
  DirtyEvents events_;
  std::vector<Upload> uploads_;  // that wait to be noted
  std::vector<Upload> write_back_;
  size_t waiting_for_ = 0;           // answers of this step
  std::function<void()> next_step_;  // when they have come
  std::set<int64_t> stale_;
  shared::ErrorPtr error_;
  DavRequests requests_;
  platform::WeakBinder weak_;
};

}  // namespace qx
