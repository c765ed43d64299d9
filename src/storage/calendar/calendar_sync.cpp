/*
 * Tells the synchronisation what has changed locally and records what became of each upload. The
 * rows of a series share one HRef, so states are judged for the whole file and not for a single
 * row. WillUpload must come before the request and SetUploaded after its answer; between them the
 * bases table holds every text the server may have. KeepBase starts that text before a first edit,
 * and SetUploaded drops or replaces it.
 */
#include "entity/ical_merge.h"
#include "storage/base/connection.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_tables.h"

namespace storage {
namespace {

// What the synchronisation must know of each event before it reads any.
struct EventState {
  int64_t id = 0, original_id = 0;
  std::string uid, href, etag;
  bool dirty = false, deleted = false;
};

// Deleted rows are included, for callers to sort out. A master has OriginalID 0 and so precedes
// the exceptions. The columns are read by position: their order here must match that in
// ReadColumns.
bool ReadStates(const EventsTable& table, int64_t calendar_id, std::vector<EventState>* states) {
  const StatementPtr statement = table.PrepareSelect({"Id", "OriginalID", "Uid", "HRef", "ETag", "Dirty", "Deleted"},
                                                     "WHERE CalendarId=? ORDER BY OriginalID,RecurrenceID");
  return statement && statement->BindInt64(0, calendar_id) && ReadRows(statement.get(), [&](const Statement& row) {
           EventState& state = states->emplace_back();
           ReadColumns(row, 0, &state.id, &state.original_id, &state.uid, &state.href, &state.etag, &state.dirty,
                       &state.deleted);
         });
}

}  // namespace

bool CalendarProvider::GetEventSyncStates(int64_t calendar_id, std::map<std::string, EventSyncState>* by_href) {
  by_href->clear();
  std::vector<EventState> states;
  if (!ReadStates(*events_, calendar_id, &states)) return false;
  for (const EventState& state : states) {  // masters come first
    if (state.href.empty()) continue;
    const EventSyncState found = {state.id, state.etag, state.dirty, state.deleted};
    // The first row stands for the file, unless it is deleted and a later one is not: with master
    // 5 deleted and exception 8 living, the entry gets id 8 and is not deleted. A clean living
    // master 5 with a dirty exception 8 gives id 5, dirty.
    const auto [place, is_new] = by_href->try_emplace(state.href, found);
    if (!is_new && place->second.deleted && !state.deleted) place->second = found;
    place->second.dirty |= state.dirty;
  }
  return true;
}

bool CalendarProvider::GetDirtyEvents(const std::vector<int64_t>& calendar_ids,
                                      std::map<int64_t, DirtyEvents>* by_calendar) {
  by_calendar->clear();
  // Filled apart from the result, so a failure halfway leaves by_calendar empty and not with half
  // of the changes.
  std::map<int64_t, DirtyEvents> found;
  const auto add = [this](const EventState& state, std::vector<ical::EventPtr>* group) {
    auto event = std::make_shared<ical::Event>();
    event->Id = state.id;
    group->push_back(event);
    return GetEvent(event.get());
  };
  for (const int64_t calendar_id : calendar_ids) {
    std::vector<EventState> states;
    if (!ReadStates(*events_, calendar_id, &states)) return false;
    // Needs a pass of its own, as one row cannot tell the fate of its file. If the master is clean
    // and an exception dirty, both go to `changed`; the file counts as deleted only when no row of
    // it is living.
    std::set<std::string> living, changed;
    for (const EventState& state : states) {
      if (state.deleted) continue;
      living.insert(state.href);
      if (state.dirty) changed.insert(state.href);
    }
    for (const EventState& state : states) {
      DirtyEvents& events = found[calendar_id];
      bool added = true;
      // WillUpload notes the HRef before sending, so without one no upload is on record, and a
      // deleted event has nothing to remove on the server.
      if (state.href.empty()) {
        added = state.deleted || add(state, &events.created[state.uid]);
      } else if (!living.contains(state.href)) {
        added = add(state, &events.deleted[state.href]);
      } else if (!state.deleted && changed.contains(state.href)) {
        added = add(state, &events.changed[state.href]);
      }
      if (!added) return false;
    }
  }
  *by_calendar = std::move(found);
  return true;
}

// Collects the ids first and loads each event afterwards. The unary plus keeps SQLite from using
// an index on CalendarId, which leaves the search to Uid. No match is a success with an empty
// list.
bool CalendarProvider::GetEventFile(int64_t calendar_id, const std::string& uid, std::vector<ical::EventPtr>* events) {
  events->clear();
  const StatementPtr statement =
      events_->PrepareSelect({"Id"}, "WHERE +CalendarId=? AND Uid=? AND Deleted=0 ORDER BY OriginalID,RecurrenceID");
  return statement && BindValues(statement.get(), 0, calendar_id, uid) &&
         ReadRows(statement.get(),
                  [&](const Statement& row) {
                    events->push_back(std::make_shared<ical::Event>(ical::Event{.Id = row.GetInt64(0)}));
                  }) &&
         std::ranges::all_of(*events, [this](const ical::EventPtr& event) { return GetEvent(event.get()); });
}

std::string CalendarProvider::GetBase(int64_t calendar_id, const std::string& uid) {
  std::string text;
  const StatementPtr statement = bases_->PrepareSelect({"Raw"}, "WHERE CalendarId=? AND Uid=?");
  if (statement && BindValues(statement.get(), 0, calendar_id, uid)) ReadFirstValue(statement.get(), &text);
  return text;
}

// Being in step is stored as no row at all, which GetBase reads as "".
bool CalendarProvider::SetBase(int64_t calendar_id, const std::string& uid, const std::string& text) {
  if (text.empty()) return RunWith(bases_->PrepareDelete("WHERE CalendarId=? AND Uid=?").get(), calendar_id, uid);
  return RunWith(bases_->PrepareInsert({"CalendarId", "Uid", "Raw"}, InsertMode::kReplace).get(), calendar_id, uid,
                 text);
}

// Must run before the edit is written, since the text is made from the stored rows. Once a living
// event of the file is dirty, the text is left alone: writing it again would pass off the user's
// edit as the server's state. For a series of three, the first call writes and the others find
// Dirty=1.
bool CalendarProvider::KeepBase(int64_t event_id) {
  std::string uid, href;
  int64_t calendar_id = 0;
  const StatementPtr statement = events_->PrepareSelectByKey({"CalendarId", "Uid", "HRef"});
  const bool read =
      statement && statement->BindInt64(0, event_id) &&
      ReadRows(statement.get(), [&](const Statement& row) { ReadColumns(row, 0, &calendar_id, &uid, &href); });
  // True for an unknown event or one without HRef, which has no server state to keep; false only
  // when the read failed.
  if (!read || href.empty()) return read;
  // Who changes a whole series asks for each of its events, so the file is not read each time.
  bool is_edited = false;
  const StatementPtr edited =
      events_->PrepareSelect({"1"}, "WHERE +CalendarId=? AND Uid=? AND Deleted=0 AND Dirty=1 LIMIT 1");
  if (!edited || !BindValues(edited.get(), 0, calendar_id, uid) ||
      !ReadRows(edited.get(), [&](const Statement&) { is_edited = true; }))
    return false;
  std::vector<ical::EventPtr> events;
  return is_edited || (GetEventFile(calendar_id, uid, &events) &&
                       (events.empty() || SetBase(calendar_id, uid, ical::WriteVersion(events))));
}

// Finds the key through the event's row, so call it while that row still exists; later it would
// delete nothing.
bool CalendarProvider::ForgetBase(int64_t event_id) {
  return RunWith(
      bases_->PrepareDelete("WHERE (CalendarId,Uid) IN (SELECT CalendarId,Uid FROM Events WHERE Id=?)").get(),
      event_id);
}

// `events` must not be empty, with the master in front. Dirty is set even if it was clear, so that
// without an answer the event goes up again.
bool CalendarProvider::WillUpload(const std::vector<ical::EventPtr>& events, const std::string& href) {
  return connection_->RunInSavepoint([&] {
    for (const ical::EventPtr& event : events) {
      const StatementPtr note = events_->PrepareUpdate({"HRef", "Dirty"}, "WHERE Id=? AND Deleted=0");
      if (!RunWith(note.get(), href, true, event->Id)) return false;
      // Only the first event decides: an exception deleted meanwhile is passed over.
      if (event == events.front() && connection_->changed_rows() == 0) return false;
    }
    const ical::Event& first = *events.front();
    const std::string known = GetBase(first.CalendarId, first.Uid), sent = ical::WriteVersion(events);
    // A repeated upload of the same text adds nothing. With A known, sending B gives AB, sending B
    // again leaves AB, and C then makes ABC.
    return known.contains(sent) || SetBase(first.CalendarId, first.Uid, known + sent);
  });
}

bool CalendarProvider::SetUploaded(const std::vector<ical::EventPtr>& uploaded, const std::string& href,
                                   const std::string& etag) {
  return connection_->RunInSavepoint([&] {
    for (const ical::EventPtr& event : uploaded) {
      if (!SetEventUploaded(*event, href, etag)) return false;
    }
    const ical::Event& first = *uploaded.front();
    // Read after the loop, which has just set each Dirty anew. If one is still set, the text just
    // sent becomes the only base for the next merge; otherwise both sides are in step and the base
    // goes.
    std::vector<ical::EventPtr> now;
    if (!GetEventFile(first.CalendarId, first.Uid, &now)) return false;
    const bool is_edited = std::ranges::any_of(now, [](const ical::EventPtr& event) { return event->Dirty; });
    return SetBase(first.CalendarId, first.Uid, is_edited ? ical::WriteVersion(uploaded) : "");
  });
}

bool CalendarProvider::SetEventUploaded(const ical::Event& uploaded, const std::string& href, const std::string& etag) {
  ical::Event stored{.Id = uploaded.Id};
  if (!GetEvent(&stored)) return true;  // the user has just deleted it
  // An edit made during the upload shows as a different text and keeps Dirty set. The new ETag is
  // stored in either case, as the server now has the uploaded version.
  const bool changed_since = stored.ToICalString() != uploaded.ToICalString();
  if (!RunWith(events_->PrepareUpdateByKey({"HRef", "ETag", "Dirty"}).get(), href, etag, changed_since, stored.Id)) {
    return false;
  }
  // An exception that came meanwhile lies in the same file, and goes there with the next upload.
  return stored.OriginalID != 0 ||
         RunWith(events_->PrepareUpdate({"HRef", "ETag"}, "WHERE OriginalID=? AND HRef=''").get(), href, etag,
                 stored.Id);
}

}  // namespace storage
