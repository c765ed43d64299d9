/*
 * Sends the user's changes to the server in strict steps: calendars, deleted events, then new and
 * changed events. Each step adds its requests to waiting_for_ and sets next_step_, and EndRequest
 * starts the next step when the last answer is in. Database work runs on QX_DB and comes back
 * through weak_. An upload is noted in the database before it is sent and written back in batches
 * after it is settled. Errors about one request are kept in error_ while the run goes on; others
 * end it at once.
 */
#include "engine/calendar/calendar_uplink.h"

#include "model/lookup/calendar_sync_error.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

using ical::CalendarMeta;

constexpr size_t kBatch = 100;  // uploaded events that are written down at once

// The server has understood and does not want to. All else is worth another try.
bool IsRefusal(const shared::ErrorPtr& error) {
  // 404 and 500 are refusals, for example; 401, 408, 429 and 503 are not, as they speak of login,
  // timing or load and may be gone next time. The category counts too: the same number in an error
  // that is not kNet is no refusal.
  const uint32_t code = error->code;
  return error->category == shared::Error::kNet &&
         ((code >= 400 && code < 500 && code != 401 && code != 408 && code != 429) || code == 500);
}

// It has another version of an event, or wants to keep its own.
bool IsConflict(const shared::ErrorPtr& error) {
  // With category kNet these three are refusals as well, so callers that ask both questions get
  // yes twice.
  return error->code == 403 || error->code == 409 || error->code == 412;
}

// Some servers say more than that it is done, in words of their own.
struct DeleteResponseSerializer : webdav::DeleteResponseSerializer {
  std::optional<bool> Parse(const http::Fetcher&) const override { return true; }
};

// Only these three properties decide whether a calendar counts as changed again during the upload.
bool LooksAlike(const CalendarMeta& a, const CalendarMeta& b) {
  return a.DisplayName == b.DisplayName && a.Color == b.Color && a.CalendarOrder == b.CalendarOrder;
}

// Unless the user has changed it again meanwhile.
bool SetCalendarUploaded(storage::CalendarProvider* provider, const CalendarMeta& sent) {
  std::vector<ical::CalendarMetaPtr> calendars;
  if (!provider->GetCalendars(sent.AccountId, storage::RowScope::kAll, &calendars)) return false;
  const auto stored = std::ranges::find(calendars, sent.Id, &CalendarMeta::Id);
  // True also when there is nothing to do: the calendar is gone, or it no longer looks like what
  // was sent. If red was sent and the user has picked blue meanwhile, the dirty mark stays and the
  // next run sends blue. The test for end() has to come first, since the next one dereferences.
  return stored == calendars.end() || !LooksAlike(**stored, sent) || provider->SetCalendarDirty(sent.Id, false);
}

}  // namespace

CalendarUplink::CalendarUplink(int64_t account, const CalDavServer& server, Callback callback)
    : account_(account), server_(server), callback_(std::move(callback)) {}

void CalendarUplink::Start() {
  using Calendars = std::vector<ical::CalendarMetaPtr>;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_] {
        Calendars calendars;
        storage::CalendarProvider* const provider = storage::GetCalendarProvider();
        const bool read = provider && provider->GetCalendars(account, storage::RowScope::kAll, &calendars);
        return read ? std::optional(calendars) : std::nullopt;
      },
      weak_.Bind([this](const std::optional<Calendars>& calendars) {
        if (!calendars) return Finish(shared::MakeDatabaseError(0, "Database", "get calendars error"));
        DidReadCalendars(*calendars);
      }));
}

void CalendarUplink::DidReadCalendars(const std::vector<ical::CalendarMetaPtr>& calendars) {
  // One extra count holds the step open while requests are still being made, and EndRequest below
  // releases it. With two calendars to send the counter goes to 3, then 2, and the two answers
  // bring it to 0. Without the extra count a step with nothing to send would never end.
  ++waiting_for_;
  next_step_ = [this] { DoUplinkEvents(); };
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    if (calendar->CollectionName.empty()) {
      LOG(WARNING) << "Collection name cannot be empty!";
    } else if (DoUplinkCalendar(calendar)) {
      ++waiting_for_;
    } else if (!calendar->SyncId.empty()) {
      // Nothing to send, but the server knows it, so its events can go. A new calendar that cannot
      // be made there stays out, and its events with it.
      calendars_[calendar->Id] = calendar;
    }
  }
  EndRequest();
}

bool CalendarUplink::DoUplinkCalendar(const ical::CalendarMetaPtr& calendar) {
  const auto done = [this, calendar](const shared::ErrorPtr& error) { DidUplinkCalendar(calendar, error); };
  const std::string& name = calendar->CollectionName;
  // Comes before the question whether the calendar is new, so one that was deleted before it got a
  // SyncId is sent as a deletion too. A 404 for it is a refusal, after which DidUplinkCalendar
  // removes the row.
  if (calendar->Deleted) {
    if (!(server_.allowed_methods & webdav::kAllowDelete)) return false;
    requests_.Send(
        server_.MakeRequest<webdav::AuthRequestSerializer>(webdav::Method::kDelete, server_.GetCollectionPath(name)),
        std::make_shared<DeleteResponseSerializer>(),
        [done](std::optional<bool>, const shared::ErrorPtr& error) { done(error); });
    return true;
  }
  const bool is_new = calendar->SyncId.empty();
  // A new calendar needs only a server that allows MKCALENDAR; its dirty mark is not asked. A
  // known one has to be dirty and its properties writable.
  if (is_new ? !(server_.allowed_methods & webdav::kAllowMkcalendar)
             : !calendar->Dirty || !caldav::CanWriteProperties(calendar->Privileges)) {
    return false;
  }
  requests_.Send(server_.MakeXmlRequest(
                     is_new ? webdav::Method::kMkcalendar : webdav::Method::kProppatch, server_.GetUpdatePath(name), "",
                     is_new ? caldav::MakeCalendarBody(*calendar) : caldav::MakeCalendarUpdateBody(*calendar)),
                 done);
  return true;
}

void CalendarUplink::DidUplinkCalendar(const ical::CalendarMetaPtr& calendar, const shared::ErrorPtr& error) {
  if (error && !IsAboutOneRequest(error)) return Finish(error);
  // Worth another try: the database is left alone, so the next run finds the change again. A
  // refusal goes on below and is treated like success, or the same request would be repeated with
  // every run.
  if (error && !IsRefusal(error)) {
    KeepError(error);
    if (!calendar->Deleted && !calendar->SyncId.empty()) calendars_[calendar->Id] = calendar;
    return EndRequest();
  }
  if (error) LOG(WARNING) << "Sync calendar collection with ignored error : " << error->code;
  // A new one that is refused may be there already: the answer to an earlier run was lost. Else its events wait here.
  constexpr uint32_t kForbidden = 403;
  const bool is_new = calendar->SyncId.empty();
  // A new calendar refused with 405 gets in and its events are sent; one refused with 403 stays
  // out.
  if (!calendar->Deleted && !(is_new && error && error->code == kForbidden)) calendars_[calendar->Id] = calendar;
  shared::PostTaskToDb([calendar] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    if (!provider ||
        !(calendar->Deleted ? provider->DeleteCalendar(calendar->Id) : SetCalendarUploaded(provider, *calendar))) {
      LOG(ERROR) << (calendar->Deleted ? "delete" : "modify") << " calendar on db failed.";
    }
  });
  EndRequest();
}

void CalendarUplink::DoUplinkEvents() {
  std::vector<int64_t> ids;
  for (const auto& [id, calendar] : calendars_) {
    // A deleted calendar can be in the map if the server does not allow deletion; its events are
    // not sent.
    if (!calendar->Deleted) ids.push_back(id);
  }
  shared::PostTaskForResult(
      shared::QX_DB,
      [ids] {
        DirtyEvents events;
        storage::CalendarProvider* const provider = storage::GetCalendarProvider();
        const bool read = provider && provider->GetDirtyEvents(ids, &events);
        return read ? std::optional(std::move(events)) : std::nullopt;
      },
      weak_.Bind([this](std::optional<DirtyEvents> events) { DidReadEvents(std::move(events)); }));
}

void CalendarUplink::DidReadEvents(std::optional<DirtyEvents> events) {
  if (!events) return Finish(shared::MakeDatabaseError(0, "Database", "get SharedEventMetaMap error"));
  events_ = std::move(*events);
  DoDeleteEvents();
}

void CalendarUplink::DoDeleteEvents() {
  ++waiting_for_;
  next_step_ = [this] { DoPutEvents(); };
  for (const auto& [calendar, events] : events_) {
    // The storage was asked only about ids out of calendars_, so the entry is there. For another
    // id operator[] would insert a null pointer, and this line would dereference it.
    if (!caldav::CanDeleteEvents(calendars_[calendar]->Privileges)) continue;
    for (const auto& [href, group] : events.deleted) {
      ++waiting_for_;
      const Upload upload{.href = href, .events = group, .deleted = true};
      requests_.Send(
          server_.MakeRequest<webdav::AuthRequestSerializer>(webdav::Method::kDelete, href),
          std::make_shared<DeleteResponseSerializer>(),
          [this, upload](std::optional<bool>, const shared::ErrorPtr& error) { DidDeleteEvent(upload, error); });
    }
  }
  EndRequest();
}

// One that does not want to lose an event has it again with the next comparison.
void CalendarUplink::DidDeleteEvent(const Upload& upload, const shared::ErrorPtr& error) {
  // A deletion answered with 403 removes the event here and marks the calendar stale, so that the
  // comparison can bring it back. One answered with 503 leaves the event as it is and keeps the
  // error.
  if (error && !IsAboutOneRequest(error)) return Finish(error);
  if (error) Log(upload, error);
  if (error && !IsConflict(error)) {
    KeepError(error);
  } else {
    if (error) stale_.insert(upload.events.front()->CalendarId);
    DidSettle(upload);
  }
  EndRequest();
}

void CalendarUplink::DoPutEvents() {
  for (const auto& [id, events] : events_) {
    const CalendarMeta& calendar = *calendars_[id];
    // What the user may do in a calendar that was just made is not known yet: all.
    const bool is_new = calendar.SyncId.empty();
    if (is_new || caldav::CanCreateEvents(calendar.Privileges)) {
      for (const auto& [uid, group] : events.created) {
        uploads_.push_back({.href = server_.GetNewEventPath(calendar.CollectionName, uid), .events = group});
      }
    }
    if (is_new || caldav::CanWriteContent(calendar.Privileges)) {
      // The etag is that of the first event in the group, which stands for the whole resource. A
      // created group has no etag yet and gets a path made from its uid.
      for (const auto& [href, group] : events.changed) uploads_.push_back({href, group.front()->ETag, group});
    }
  }
  // The extra count is held until DoNoteUploads finds uploads_ empty. Otherwise the answers to a
  // first batch could end the run while the next is still being noted.
  ++waiting_for_;
  next_step_ = [this] { Finish(nullptr); };
  DoNoteUploads();
}

// Nothing leaves before it is written down what it was.
void CalendarUplink::DoNoteUploads() {
  // Calls itself until the list is empty, without waiting for the answers to what was sent. 250
  // uploads make batches of 100, 100 and 50, and the fourth call releases the step.
  if (uploads_.empty()) return EndRequest();
  std::vector<Upload> some;
  while (!uploads_.empty() && some.size() < kBatch) {
    some.push_back(std::move(uploads_.back()));
    uploads_.pop_back();
  }
  const auto note = [some = std::move(some)]() mutable {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    const auto note_all = [&] {
      std::erase_if(some, [&](Upload& upload) {
        // GetBase has to come before WillUpload: `known` is the state before the note, and
        // ForgetNote puts it back if the server does not take the event. An upload that cannot be
        // noted is dropped from the batch and not sent in this run.
        upload.known = provider->GetBase(upload.events.front()->CalendarId, upload.events.front()->Uid);
        return !provider->WillUpload(upload.events, upload.href);
      });
      // True even if some were dropped, so that the notes of the others are committed.
      return true;
    };
    const bool noted = provider && storage::CalendarStorage::GetInstance()->ExecuteInTransaction(note_all);
    return noted ? std::optional(some) : std::nullopt;
  };
  shared::PostTaskForResult(shared::QX_DB, note, weak_.Bind([this](const std::optional<std::vector<Upload>>& noted) {
    if (!noted) return Finish(shared::MakeDatabaseError(0, "Database", "note uploads error"));
    for (const Upload& upload : *noted) DoPutEvent(upload);
    DoNoteUploads();
  }));
}

void CalendarUplink::DoPutEvent(const Upload& upload) {
  ++waiting_for_;
  auto request = server_.MakeRequest<caldav::ICalendarRequestSerializer>(webdav::Method::kPut, upload.href);
  request->etag = upload.etag;
  request->events = upload.events;
  requests_.Send(request, std::make_shared<webdav::PutResponseSerializer>(),
                 [this, upload](const std::optional<std::string>& etag, const shared::ErrorPtr& error) {
                   Upload done = upload;
                   // From here on the etag is the one the server has answered with, no longer the
                   // one the change was based on. DidSettle stores it with the events.
                   done.etag = etag.value_or("");
                   DidPutEvent(done, error);
                 });
}

// What is not taken stays the user's. The server may have another version, from another device or from an upload whose
// answer was lost: the next comparison joins both.
void CalendarUplink::DidPutEvent(const Upload& upload, const shared::ErrorPtr& error) {
  if (error && !IsAboutOneRequest(error)) return Finish(error);
  if (!error) {
    DidSettle(upload);
    return EndRequest();
  }
  Log(upload, error);
  // Only a conflict takes the note back. After a 503 or a lost answer the server may have stored
  // the event all the same, so the note must stay for the next comparison.
  if (IsConflict(error)) {
    stale_.insert(upload.events.front()->CalendarId);
    ForgetNote(upload);
  }
  constexpr uint32_t kIsThere = 412;
  // By code, for network errors: 412 is left to the comparison and keeps no error; 403 marks the
  // calendar stale and is reported as a refused event too; 404 is only reported; 503 is kept as it
  // came. The event's id goes into the reported error.
  if (!IsRefusal(error)) {
    KeepError(error);
  } else if (error->code != kIsThere) {
    KeepError(std::make_shared<shared::Error>(shared::Error::kLogic, error->code, ui::kRefusedEvent, error->description,
                                              std::to_string(upload.events.front()->Id)));
  }
  EndRequest();
}

// What the server says not to have taken is no version that others may have changed.
void CalendarUplink::ForgetNote(const Upload& upload) {
  shared::PostTaskToDb([upload] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    const ical::Event& first = *upload.events.front();
    if (provider && !provider->SetBase(first.CalendarId, first.Uid, upload.known)) LOG(ERROR) << "Base was not stored";
  });
}

void CalendarUplink::DidSettle(const Upload& upload) {
  // Collected to save transactions: the hundredth settled upload triggers a write, and Finish
  // writes the rest.
  write_back_.push_back(upload);
  if (write_back_.size() >= kBatch) WriteBack();
}

void CalendarUplink::WriteBack() {
  if (write_back_.empty()) return;
  // The exchange empties the member at once, so an upload that settles while the task is waiting
  // goes into the next batch and is not written twice.
  shared::PostTaskToDb([uploads = std::exchange(write_back_, {})] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    const auto write = [&] {
      for (const Upload& upload : uploads) {
        const bool written =
            upload.deleted ? std::ranges::all_of(upload.events,
                                                 [&](const auto& event) { return provider->DeleteEvent(event->Id); })
                           : provider->SetUploaded(upload.events, upload.href, upload.etag);
        if (!written) LOG(ERROR) << "Failed to write event " << upload.events.front()->Id;
      }
      // One event that cannot be written is logged and does not undo the others in the
      // transaction.
      return true;
    };
    if (provider) storage::CalendarStorage::GetInstance()->ExecuteInTransaction(write);
  });
}

void CalendarUplink::Log(const Upload& upload, const shared::ErrorPtr& error) {
  LOG(WARNING) << "Sync calendar (type " << (upload.deleted ? "delete" : "put") << ") with " << upload.href
               << " skipped error code " << error->code;
}

void CalendarUplink::EndRequest() {
  // The step is moved out before it runs, because it sets next_step_ itself and the last one may
  // drop this object. The counter is unsigned, so each call needs its own increment before.
  if (--waiting_for_ == 0) std::exchange(next_step_, {})();
}

void CalendarUplink::KeepError(const shared::ErrorPtr& error) {
  if (!error_) error_ = error;
}

void CalendarUplink::Finish(const shared::ErrorPtr& failure) {
  // Comes first, so that what the server has already taken is written down even if the run breaks
  // off.
  WriteBack();
  const Callback callback = callback_;  // it may drop this object
  const std::set<int64_t> stale = std::move(stale_);
  // A failure passes null and leaves error_ and the stale calendars unmentioned. Otherwise `stale`
  // points to a local variable and is valid only during the call, so the receiver has to copy what
  // it wants to keep.
  failure ? callback(nullptr, failure) : callback(&stale, shared::ErrorPtr(error_));
}

}  // namespace qx
