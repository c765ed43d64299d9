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
    const auto [place, is_new] = by_href->try_emplace(state.href, EventSyncState{state.id, state.etag, state.dirty});
    if (!is_new) place->second.dirty |= state.dirty;
  }
  return true;
}

bool CalendarProvider::GetDirtyEvents(const std::vector<int64_t>& calendar_ids,
                                      std::map<int64_t, DirtyEvents>* by_calendar) {
  by_calendar->clear();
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
    std::set<std::string> living, changed;
    for (const EventState& state : states) {
      if (state.deleted) continue;
      living.insert(state.href);
      if (state.dirty) changed.insert(state.href);
    }
    for (const EventState& state : states) {
      DirtyEvents& events = found[calendar_id];
      bool added = true;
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

bool CalendarProvider::SetUploaded(const ical::Event& uploaded, const std::string& href, const std::string& etag) {
  return connection_->RunInSavepoint([&] {
    ical::Event stored;
    stored.Id = uploaded.Id;
    if (!GetEvent(&stored)) return false;
    const bool changed_since = stored.ToICalString() != uploaded.ToICalString();
    // An exception that came meanwhile lies in the same file, and goes there with the next upload.
    return RunWith(events_->PrepareUpdateByKey({"HRef", "ETag", "Dirty"}).get(), href, etag, changed_since,
                   stored.Id) &&
           RunWith(events_->PrepareUpdate({"HRef", "ETag"}, "WHERE OriginalID=? AND HRef=''").get(), href, etag,
                   stored.Id);
  });
}

}  // namespace storage
