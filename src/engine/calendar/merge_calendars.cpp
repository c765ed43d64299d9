/*
 * Brings the stored calendars and events in line with what a CalDAV server reports. MergeCalendars
 * compares the lists of calendars and names those whose events have to be looked at; CompareEvents
 * finds the files to fetch and removes what has gone; StoreAnswer and StoreEvents write the
 * fetched files, joining them with local edits. Where a server seems to have lost much, nothing is
 * deleted: the events are noted as losses until DecideLoss brings the user's word. These losses
 * are shared state beside the database, so they are changed within RunInTransaction, which takes
 * them back if the work fails.
 */
#include "engine/calendar/merge_calendars.h"

#include <list>

#include "entity/ical_merge.h"
#include "entity/reading_number.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/system/crash_mark.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

using ical::CalendarMeta;
using ical::EventPtr;

constexpr char kNoToken[] = "^{@QXCalendar}.NoSyncID$";  // the server knows the calendar, and we no token of it

// What a server has lost, or somebody has deleted there.
struct Loss {
  // The calendar itself is missing, too, so the user's decision applies to it as well as to its
  // events.
  bool whole_calendar = false;
  std::set<int64_t> events;

  bool operator==(const Loss&) const = default;
};
using Losses = std::map<int64_t, Loss>;  // by calendar

constexpr char kLossesKey[] = "CalendarRestorations";

Losses ReadLosses() {
  Losses losses;
  std::string text;
  const storage::AppConfigProvider* const config = storage::GetAppConfigProvider();
  if (!config || !config->Get(kLossesKey, &text)) return losses;
  const shared::Json json = shared::JsonRead(text);
  if (!json.IsArray()) return losses;
  for (const shared::Json& item : json.items()) {
    std::vector<int64_t> events;
    item.Get("waiting", &events);
    // Without events there is nothing to decide, so such an entry is not taken over.
    if (events.empty()) continue;
    losses[item.Get("calendar", int64_t{0})] = {item.Get("whole", false), {events.begin(), events.end()}};
  }
  return losses;
}

void StoreLosses(const Losses& losses) {
  shared::Json json = shared::Json::MakeArray();
  for (const auto& [calendar, loss] : losses) {
    shared::Json item;
    item.Set("calendar", calendar);
    item.Set("whole", loss.whole_calendar);
    item.Set("waiting", std::vector<int64_t>(loss.events.begin(), loss.events.end()));
    json.Add(std::move(item));
  }
  storage::AppConfigProvider* const config = storage::GetAppConfigProvider();
  // A failed write is just logged. The losses in memory go on being used, but after a restart the
  // older note would be read.
  if (!config || !config->Set(kLossesKey, shared::JsonWrite(json))) LOG(WARNING) << "Calendar losses not noted";
}

// About which the user has not decided yet. QX_DB.
Losses& GetLosses() {
  struct All {
    // Read at the first use; from then on the copy in memory leads, and the stored text follows
    // it.
    Losses losses = ReadLosses();
  };
  return platform::Lazy<All>::Get()->losses;
}

// Runs `work` as one transaction of the database and, in step with it, of the losses. `work` may
// change GetLosses() freely and returns false to undo both. Without a provider it is not run at
// all, and the result is false.
bool RunInTransaction(const std::function<bool()>& work) {
  const Losses before = GetLosses();
  if (storage::GetCalendarProvider() && storage::CalendarStorage::GetInstance()->ExecuteInTransaction(work)) {
    // Written after the transaction has succeeded, so that no loss is noted for changes that were
    // rolled back.
    if (GetLosses() != before) StoreLosses(GetLosses());
    return true;
  }
  GetLosses() = before;  // else the next run would take the loss for the user's will
  return false;
}

// For calendars to which their server gives none: one that stands out from the others, also from those of other
// accounts.
uint32_t ChooseColor() {
  constexpr uint32_t kColors[] = {0xFF60A3E6, 0xFFF17A73, 0xFFFBC673, 0xFF6FBF8B, 0xFF9B8AE0, 0xFF5CBFC4};
  std::vector<ical::CalendarMetaPtr> others;
  storage::GetCalendarProvider()->GetCalendars(storage::RowScope::kLive, &others);
  // Takes the colour that the fewest calendars have, and the first of equals: with no calendar it
  // is 0xFF60A3E6, and with one of that colour it is the next, 0xFFF17A73.
  return *std::ranges::min_element(
      kColors, {}, [&](uint32_t color) { return std::ranges::count(others, color, &CalendarMeta::Color); });
}

// Whether anything has changed.
bool TakeProperties(const caldav::CalendarProperties& properties, CalendarMeta* calendar) {
  // Compares each value before it is overwritten, so that the caller can spare itself a write when
  // all are equal.
  bool changed = false;
  const auto take = [&changed](const auto& value, auto* member) {
    changed |= *member != value;
    *member = value;
  };
  // A nameless calendar is shown by the name of its collection.
  take(properties.name.empty() ? calendar->CollectionName : properties.name, &calendar->DisplayName);
  take(properties.description, &calendar->Description);
  take(properties.owner, &calendar->OwnerAccount);
  take(properties.order, &calendar->CalendarOrder);
  take(properties.privileges, &calendar->Privileges);
  // 0 means that the server names no colour, and the one that the calendar has stays.
  if (properties.color != 0) take(properties.color, &calendar->Color);
  return changed;
}

using StatesByHref = std::map<std::string, storage::EventSyncState>;  // decoded

bool ReadStates(int64_t calendar, StatesByHref* states) {
  std::map<std::string, storage::EventSyncState> stored;
  if (!storage::GetCalendarProvider()->GetEventSyncStates(calendar, &stored)) return false;
  // Decoded, as a server may escape the same path in another way than before. Whoever looks
  // something up here must decode his href, too.
  for (auto& [href, state] : stored) states->emplace(webdav::DecodeHref(href), std::move(state));
  return true;
}

// What the server has not had yet: the events that were made or changed here.
bool ReadUnsent(int64_t calendar, std::set<int64_t>* events) {
  std::map<int64_t, storage::DirtyEvents> unsent;
  if (!storage::GetCalendarProvider()->GetDirtyEvents({calendar}, &unsent)) return false;
  for (const storage::EventGroups& groups : {unsent[calendar].created, unsent[calendar].changed}) {
    // A series and its changed occurrences form one group, for which the id of its first event
    // stands.
    for (const auto& [name, group] : groups) events->insert(group.front()->Id);
  }
  return true;
}

// Tells a loss from ordinary deletions by their number. With 12 gone and 3 still known it is one,
// as 12 >= 4 * 3; with 4 known it is not, as 16 would be needed. Up to 3 gone never count, and
// with none known 4 are enough.
bool IsLoss(size_t gone, size_t known) {
  constexpr size_t kFew = 3, kTimesAsMany = 4;
  return gone > kFew && gone >= kTimesAsMany * known;
}

// One run over the calendars of one account. It is used once, inside a transaction: Merge takes
// server_ apart as it goes, and TakeChanged gives the result away.
class CalendarMerger {
 public:
  CalendarMerger(int64_t account, const std::vector<ServerCalendar>& calendars, const std::set<int64_t>& stale)
      : account_(account), stale_(stale), provider_(storage::GetCalendarProvider()) {
    // Points into the caller's vector, and stale_ refers to the caller's set; both must outlive
    // the merger. Of two entries for the same collection the first one stays.
    for (const ServerCalendar& calendar : calendars) server_.emplace(calendar.collection, &calendar);
  }

  bool Merge() {
    std::vector<ical::CalendarMetaPtr> stored;
    // With the deleted ones, else a calendar that was deleted here but is still on the server
    // would be added again as a new one.
    if (!provider_->GetCalendars(account_, storage::RowScope::kAll, &stored)) return false;
    // An empty list is not taken as word that all calendars have gone: nothing is dropped then.
    // This and knows_any must be worked out before the loop empties server_.
    const bool answered = !server_.empty();
    const bool knows_any = std::ranges::any_of(stored, [&](const ical::CalendarMetaPtr& calendar) {
      return !calendar->SyncId.empty() && server_.contains(calendar->CollectionName);
    });
    for (const ical::CalendarMetaPtr& calendar : stored) {
      // Each match is taken out, so that what remains after the loop are the calendars which are
      // new here.
      const auto node = server_.extract(calendar->CollectionName);
      if (node ? !MergeKnown(*node.mapped(), calendar.get()) : answered && !DropVanished(*calendar, knows_any))
        return false;
    }
    return std::ranges::all_of(server_, [&](const auto& entry) { return Add(*entry.second); });
  }
  std::vector<ChangedCalendar> TakeChanged() { return std::move(changed_); }

 private:
  bool MergeKnown(const ServerCalendar& server, CalendarMeta* calendar) {
    if (calendar->Deleted) return true;  // it goes there with the next run
    // The calendar is there again; at most its events are still in question.
    if (const auto loss = GetLosses().find(calendar->Id); loss != GetLosses().end())
      loss->second.whole_calendar = false;
    const std::string& token = server.properties.GetToken();
    // What waits for the user may be there again.
    if (WaitsForUser(calendar->Id) || token.empty() || token != calendar->SyncId || stale_.contains(calendar->Id)) {
      changed_.push_back(
          {calendar->Id, calendar->CollectionName, token, caldav::CanCreateEvents(server.properties.privileges)});
    }
    // An empty SyncId means that the server has never had the calendar. It gets kNoToken and not
    // the server's token, which goes to the caller instead: until StoreToken notes it, each run
    // reports the calendar as changed, so an interrupted fetch is made up for.
    const bool was_unknown = calendar->SyncId.empty();
    if (was_unknown) calendar->SyncId = kNoToken;
    const bool was_primary = std::exchange(calendar->IsPrimary, server.is_primary);
    // A calendar with unsent changes of its own keeps its properties, as the server's would
    // overwrite them.
    const bool changed = !calendar->Dirty && TakeProperties(server.properties, calendar);
    return (!changed && !was_unknown && was_primary == server.is_primary) || provider_->UpdateCalendar(*calendar);
  }

  // One that the server never had waits for the day on which it takes it, one of many events, or with some that have
  // not gone there yet, for the user's word.
  bool DropVanished(const CalendarMeta& calendar, bool knows_others) {
    if (calendar.SyncId.empty()) return true;
    const bool waits = GetLosses().contains(calendar.Id);
    // One that the user has deleted himself needs no question and is removed below.
    if (!calendar.Deleted) {
      StatesByHref events;
      Loss lost{.whole_calendar = true};
      if (!ReadStates(calendar.Id, &events) || !ReadUnsent(calendar.Id, &lost.events)) return false;
      // If another stored calendar is still in the answer, the absence of this one looks like a
      // deletion. If none is, the server itself may have started anew. A calendar that takes no
      // events could not be restored anyway.
      const bool may_be_lost = !knows_others && caldav::CanCreateEvents(calendar.Privileges);
      // Asked before is asked again, and so is whatever would take unsent events with it.
      // Otherwise it needs more than 3 events: a calendar with 4 of them waits, one with 3 is
      // deleted.
      const bool asks = waits || !lost.events.empty() || (may_be_lost && IsLoss(events.size(), 0));
      for (const auto& [href, state] : events) {
        if (!state.deleted) lost.events.insert(state.event_id);
      }
      // With no event left to save, the calendar is deleted without a question.
      if (asks && !lost.events.empty()) {
        GetLosses()[calendar.Id] = std::move(lost);
        changed_.push_back({.id = calendar.Id, .waits_for_user = true});
        return true;
      }
    }
    GetLosses().erase(calendar.Id);
    LOG(INFO) << "Calendar " << calendar.Id << " has gone from the server";
    return provider_->DeleteCalendar(calendar.Id);
  }

  bool Add(const ServerCalendar& server) {
    CalendarMeta calendar;
    calendar.AccountId = account_;
    calendar.CollectionName = server.collection;
    calendar.SyncId = kNoToken;
    calendar.IsPrimary = server.is_primary;
    // Before TakeProperties, which replaces it if the server has a colour of its own.
    calendar.Color = ChooseColor();
    TakeProperties(server.properties, &calendar);
    if (!provider_->AddCalendar(&calendar)) return false;
    // Reported even without a token, as none of its events are here yet.
    changed_.push_back({calendar.Id, calendar.CollectionName, server.properties.GetToken(),
                        caldav::CanCreateEvents(server.properties.privileges)});
    return true;
  }

  const int64_t account_;
  const std::set<int64_t>& stale_;
  storage::CalendarProvider* const provider_;
  // By collection. During Merge it shrinks to what no stored calendar has matched.
  std::map<std::string, const ServerCalendar*> server_;
  std::vector<ChangedCalendar> changed_;
};

// One file of the server.
struct EventFile {
  std::string href, etag;
  std::vector<EventPtr> events;  // the series first
};

std::optional<EventFile> ParseFile(const std::string& href, const caldav::EventData& data) {
  ical::Calendar calendar;
  if (!calendar.Parse(data.text) || calendar.events.empty()) {
    LOG(ERROR) << "An event of the server cannot be read: " << href;
    return std::nullopt;
  }
  EventFile file{href, data.etag, std::move(calendar.events)};
  // false sorts before true, so the event without a RecurrenceID comes first: {100, 0, 200}
  // becomes {0, 100, 200}. A file may also hold nothing but changed occurrences; then the first of
  // them leads, and its RecurrenceID is not 0.
  std::ranges::stable_sort(file.events, {}, [](const EventPtr& event) { return event->RecurrenceID != 0; });
  return file;
}

// stored: the event that lies here for the file; 0: none. All keep their ids: a window may show them.
bool StoreFile(int64_t calendar, int64_t stored, EventFile file) {
  // Replaces the events of a file as a whole. The old ones are read before they are deleted,
  // because their ids and alerts pass to the new ones.
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  const EventPtr first = file.events.front();
  std::vector<EventPtr> old;
  if (!provider->GetEventFile(calendar, first->Uid, &old) || !provider->DeleteEventsByUid(calendar, first->Uid) ||
      (stored != 0 && !provider->DeleteEvent(stored))) {
    return false;
  }
  if (const auto loss = GetLosses().find(calendar); loss != GetLosses().end()) {  // it was there by another name
    // They are no longer missing; left among the losses, the user's decision would still be
    // carried out on these ids.
    for (const EventPtr& event : old) loss->second.events.erase(event->Id);
  }
  for (const EventPtr& event : file.events) {
    event->CalendarId = calendar;
    event->HRef = file.href;
    event->ETag = file.etag;
    // The RecurrenceID tells which old event a new one replaces; the series itself has 0.
    const auto same = std::ranges::find(old, event->RecurrenceID, &ical::Event::RecurrenceID);
    // The alerts kept here win over those that the file has brought.
    if (same != old.end()) event->alerts = (*same)->alerts;
    if (event == first) {
      // The first event takes the row that was known for the href, or a new one if there was none.
      event->Id = stored;
    } else if (first->RecurrenceID == 0 && stored != 0) {
      // The other ids are taken over just for a series that was stored before. An occurrence
      // without a predecessor gets 0 and with it a new row.
      event->Id = same == old.end() ? 0 : (*same)->Id;
    }
  }
  // New ones come last: they would get ids that are free just now, and lose their rows to those that have them.
  std::stable_partition(file.events.begin() + 1, file.events.end(),
                        [](const EventPtr& event) { return event->Id != 0; });
  // Goes from front to back: the series must be saved first, since its id may be new and the
  // occurrences refer to it by OriginalID.
  return std::ranges::all_of(file.events, [&](const EventPtr& event) {
    if (event != first && first->RecurrenceID == 0) event->OriginalID = first->Id;
    return provider->SaveEvent(event.get(), false);
  });
}

// The user may have changed it, too, or the answer to his last change was lost. What comes of both has to go there.
bool JoinFile(int64_t calendar, int64_t stored, EventFile file) {
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  // The server's version is written down before the joined events take its place, as it becomes
  // the base of the next comparison.
  const std::string uid = file.events.front()->Uid, there = ical::WriteVersion(file.events);
  std::vector<EventPtr> edited;
  if (!provider->GetEventFile(calendar, uid, &edited)) return false;
  // Looked for by Uid and not by href, so an edited event is found even if the server has stored
  // it under another name.
  const bool is_edited = std::ranges::any_of(edited, [](const EventPtr& event) { return event->Dirty; });
  if (stored == 0 && !is_edited) return StoreFile(calendar, stored, file);
  // A join of three versions: the base that both sides started from, the server's and the one
  // edited here.
  ical::JoinedEvents joined = ical::JoinEdits(provider->GetBase(calendar, uid), file.events, edited);
  if (!joined.events.empty()) file.events = std::move(joined.events);
  // StoreFile gets a copy of the file, but the events in it are shared, so front()->Id is the
  // stored id afterwards. It is marked for upload only if something of the local edits is left.
  return StoreFile(calendar, stored, file) &&
         (!joined.is_edited ||
          (provider->MarkEventDirty(file.events.front()->Id, true) && provider->SetBase(calendar, uid, there)));
}

// Of an answer of the server, what is not stored yet.
struct Arriving {
  int64_t calendar = 0;
  EventFiles events;
};

// A list, because StoreNextBatch keeps an iterator from one task to the next while other answers
// come and go.
std::list<Arriving>& GetArriving() {
  struct All {
    std::list<Arriving> answers;
  };
  return platform::Lazy<All>::Get()->answers;
}

// Stores a large answer in pieces, each in a transaction and a task of its own, so that other work
// of the database gets its turn in between. For 600 events these are 250, 250 and 100, and then an
// empty batch that ends it. If a piece fails, the rest is dropped and `done` hears false, but the
// earlier pieces stay stored.
void StoreNextBatch(std::list<Arriving>::iterator answer, std::function<void(bool stored)> done) {
  constexpr size_t kBatch = 250;
  EventFiles batch;
  while (!answer->events.empty() && batch.size() < kBatch) batch.insert(answer->events.extract(answer->events.begin()));
  const bool ended = batch.empty(), stored = StoreEvents(answer->calendar, batch);
  if (stored && !ended) return void(shared::PostTaskToDb([=] { StoreNextBatch(answer, done); }));
  // Taken off the list before `done` runs, so that the callback no longer meets this answer there.
  GetArriving().erase(answer);
  done(stored);
}

// Else they would come after the account has left their server, and look as if the next one had lost them.
bool StoreArriving() {
  return std::ranges::all_of(GetArriving(), [](Arriving& answer) {
    if (!StoreEvents(answer.calendar, answer.events)) return false;
    // Emptied but not erased: the task that is still posted holds an iterator to it, finds no
    // events and ends the answer in the usual way.
    answer.events.clear();
    return true;
  });
}

}  // namespace

// Gives the calendars whose events have to be compared, which may be none; null means that the
// merge failed.
std::optional<std::vector<ChangedCalendar>> MergeCalendars(int64_t account,
                                                           const std::vector<ServerCalendar>& calendars,
                                                           const std::set<int64_t>& stale) {
  std::optional<std::vector<ChangedCalendar>> changed;
  RunInTransaction([&] {
    CalendarMerger merger(account, calendars, stale);
    if (!merger.Merge()) return false;
    changed = merger.TakeChanged();
    return true;
  });
  return changed;
}

// `etags` is the server's full list of a calendar's files, by href. Gives the hrefs that have to
// be fetched and deletes the events that are missing from the list, unless they are edited,
// waiting for the user, or so many that he has to be asked.
std::optional<std::vector<std::string>> CompareEvents(const std::map<std::string, std::string>& etags,
                                                      ChangedCalendar* calendar) {
  std::vector<std::string> wanted;
  const bool compared = RunInTransaction([&] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    StatesByHref stored;
    if (!ReadStates(calendar->id, &stored)) return false;
    size_t known = 0;
    for (const auto& [href, etag] : etags) {
      // What is matched leaves `stored`, so that in the end it holds what the server no longer
      // names.
      const auto node = stored.extract(webdav::DecodeHref(href));
      known += !node.empty();
      // Wanted are files that are new here, and those whose etag differs or is missing. One that
      // was deleted here is not fetched back.
      if (!node || (!node.mapped().deleted && (etag.empty() || node.mapped().etag != etag))) wanted.push_back(href);
    }
    std::set<int64_t> gone;
    for (const auto& [href, state] : stored) {
      // Edited events are left out, as the edit shows that the user wants to keep them.
      if (!state.dirty) gone.insert(state.event_id);
    }
    // The entry is taken out and written back below with what still holds. Should the work fail,
    // RunInTransaction restores it.
    Loss loss = std::exchange(GetLosses()[calendar->id], {});
    // Of the events that were waiting, those drop out that are on the server again or have been
    // edited since.
    std::erase_if(loss.events, [&](int64_t event) { return !gone.contains(event); });
    // The rest of them is neither deleted below nor counted once more as a fresh loss.
    std::erase_if(stored, [&](const auto& entry) { return loss.events.contains(entry.second.event_id); });
    // One that was edited here since others have deleted it goes there as a new one.
    for (const auto& [href, state] : stored) {
      // An etag shows that the server has had the event.
      const bool was_there = state.dirty && !state.deleted && !state.etag.empty();
      if (was_there && calendar->takes_events && !provider->ForgetUpload(state.event_id)) return false;
    }
    // Leaves those that are unchanged here and gone there, which are the ones to delete.
    std::erase_if(stored, [](const auto& entry) { return entry.second.dirty || entry.second.deleted; });
    // With 8 missing and 2 known, 8 >= 4 * 2 makes it a loss, and they wait for the user. With 3
    // known, 12 would be needed, and the 8 are deleted.
    if (calendar->takes_events && IsLoss(stored.size(), known)) {
      LOG(ERROR) << "The server has lost " << stored.size() << " events of calendar " << calendar->id;
      for (const auto& [href, state] : stored) loss.events.insert(state.event_id);
      stored.clear();
    }
    calendar->waits_for_user = !loss.events.empty();
    // Just the events are written back: the calendar was found on the server, so whole_calendar
    // stays false. An entry without events is erased, as the exchange above may have created it.
    loss.events.empty() ? void(GetLosses().erase(calendar->id)) : void(GetLosses()[calendar->id].events = loss.events);
    return std::ranges::all_of(stored, [&](const auto& entry) { return provider->DeleteEvent(entry.second.event_id); });
  });
  return compared ? std::optional(std::move(wanted)) : std::nullopt;
}

bool WaitsForUser(int64_t calendar) {
  const auto loss = GetLosses().find(calendar);
  return loss != GetLosses().end() && !loss->second.events.empty();
}

// Prepares an account for another server. What the old one had is noted as lost beforehand, so
// that its absence on the new one leads to a question and not to a deletion.
bool LeaveServer(int64_t account) {
  if (!StoreArriving()) return false;
  return RunInTransaction([&] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    std::vector<ical::CalendarMetaPtr> calendars;
    if (!provider->GetCalendars(account, storage::RowScope::kAll, &calendars)) return false;
    return std::ranges::all_of(calendars, [&](const ical::CalendarMetaPtr& calendar) {
      if (calendar->Deleted) return provider->DeleteCalendar(calendar->Id);  // another one may have its name there
      // Only its uploads have to be forgotten; its SyncId stays empty, which marks it as one to be
      // created.
      const bool is_new = calendar->SyncId.empty();  // it goes to the other one, with all that the old one has taken
      StatesByHref events;
      if (!ReadStates(calendar->Id, &events)) return false;
      Loss loss{.whole_calendar = true};
      for (const auto& [href, state] : events) {
        if (state.deleted) continue;
        // Unchanged events lie on the old server and may be missing on the new one. Edited ones
        // are not noted, since they are still to be uploaded.
        if (!is_new && !state.dirty) loss.events.insert(state.event_id);
        // Made here and not confirmed by an etag: the old server may have it already, the new one
        // has not.
        const bool was_on_its_way = state.dirty && state.etag.empty();
        if ((is_new || was_on_its_way) && !provider->ForgetUpload(state.event_id)) return false;
      }
      loss.events.empty() ? void(GetLosses().erase(calendar->Id)) : void(GetLosses()[calendar->Id] = std::move(loss));
      // kNoToken keeps it apart from a calendar that no server has had. If the new server has it,
      // MergeKnown clears whole_calendar and CompareEvents looks through the events; if not,
      // DropVanished sees that it waits and keeps it.
      return is_new || provider->SetCalendarSyncId(calendar->Id, kNoToken);
    });
  });
}

// Carries out the user's word on all losses of the account at once: either they go to the server
// again, or they are deleted here as well.
bool DecideLoss(int64_t account, bool restore) {
  return RunInTransaction([&] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    std::vector<ical::CalendarMetaPtr> calendars;
    if (!provider->GetCalendars(account, storage::RowScope::kLive, &calendars)) return false;
    return std::ranges::all_of(calendars, [&](const ical::CalendarMetaPtr& calendar) {
      // Taken off the list at once; if anything below fails, RunInTransaction puts it back, and
      // the question stays open.
      const auto found = GetLosses().extract(calendar->Id);
      if (!found) return true;
      const auto& [whole_calendar, events] = found.mapped();
      // An empty SyncId says that no server has the calendar, which makes it one to be created
      // again.
      if (whole_calendar &&
          !(restore ? provider->SetCalendarSyncId(calendar->Id, "") : provider->DeleteCalendar(calendar->Id))) {
        return false;
      }
      return std::ranges::all_of(events, [&](int64_t event) {
        return restore ? provider->ForgetUpload(event) : provider->DeleteEvent(event);
      });
    });
  });
}

// Gives up the local changes to an event and to all that shares its Uid. Clearing the token makes
// the next MergeCalendars report the calendar as changed.
bool DropEdits(int64_t event) {
  return RunInTransaction([&] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    ical::Event edited{.Id = event};
    std::vector<EventPtr> events;
    return provider->GetEvent(&edited) && provider->GetEventFile(edited.CalendarId, edited.Uid, &events) &&
           !events.empty() && provider->SetUploaded(events, edited.HRef, "") && StoreToken(edited.CalendarId, "");
  });
}

// Stores the files in one transaction: if the database refuses one, none of them stays. A file
// that cannot be read is passed over, so that it does not hold up the others.
bool StoreEvents(int64_t calendar, const EventFiles& events) {
  return RunInTransaction([&] {
    StatesByHref stored;
    if (!ReadStates(calendar, &stored)) return false;
    return std::ranges::all_of(events, [&](const auto& entry) {
      // Others write into a calendar that the user shares.
      const uint64_t number = entity::GetReadingNumber(entry.second.text);
      if (platform::CrashMark::IsSuspect(number)) {
        LOG(WARNING) << "Left out, as reading it has ended the client: " << entry.first;
        return true;
      }
      // Lives until the end of this round and so covers the parsing as well as the joining and
      // storing. If the client ends in between, the number stays behind as a suspect.
      const platform::CrashMark mark(number);
      const auto found = stored.find(webdav::DecodeHref(entry.first));
      const storage::EventSyncState state = found == stored.end() ? storage::EventSyncState() : found->second;
      const std::optional<EventFile> file = ParseFile(entry.first, entry.second);
      // An event that was deleted here must not come back by way of an answer that was still under
      // way.
      if (!file || state.deleted) return true;
      // An unknown href may belong to an event that lies here under another one, so JoinFile looks
      // for it by Uid.
      const bool may_be_edited = state.dirty || state.event_id == 0;  // some servers choose other names
      return may_be_edited ? JoinFile(calendar, state.event_id, *file) : StoreFile(calendar, state.event_id, *file);
    });
  });
}

// The answer is put on the list first, where LeaveServer finds what is not stored yet. The first
// batch is stored before this returns, and `done` may be called by then, too, if that batch fails
// or there are no events.
void StoreAnswer(int64_t calendar, EventFiles events, std::function<void(bool stored)> done) {
  StoreNextBatch(GetArriving().insert(GetArriving().end(), {calendar, std::move(events)}), std::move(done));
}

// To be called once the events are stored, since MergeKnown passes over a calendar whose token is
// the server's. An empty token becomes kNoToken, as an empty SyncId would mean that the server has
// never had the calendar.
bool StoreToken(int64_t calendar, const std::string& token) {
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  return provider && provider->SetCalendarSyncId(calendar, token.empty() ? kNoToken : token);
}

}  // namespace qx
