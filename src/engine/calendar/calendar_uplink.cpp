#include "engine/calendar/calendar_uplink.h"

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

using ical::CalendarMeta;

constexpr size_t kBatch = 100;  // uploaded events that are written down at once

// The server has understood and does not want to. All else is worth another try.
bool IsRefusal(const shared::ErrorPtr& error) {
  const uint32_t code = error->code;
  return error->category == shared::Error::kNet &&
         ((code >= 400 && code < 500 && code != 401 && code != 408 && code != 429) || code == 500);
}

// Its own version of an event holds.
bool IsConflict(const shared::ErrorPtr& error) {
  return error->code == 403 || error->code == 409 || error->code == 412;
}

// Some servers say more than that it is done, in words of their own.
struct DeleteResponseSerializer : webdav::DeleteResponseSerializer {
  std::optional<bool> Parse(const http::Fetcher&) const override { return true; }
};

bool LooksAlike(const CalendarMeta& a, const CalendarMeta& b) {
  return a.DisplayName == b.DisplayName && a.Color == b.Color && a.CalendarOrder == b.CalendarOrder;
}

// Unless the user has changed it again meanwhile.
bool SetCalendarUploaded(storage::CalendarProvider* provider, const CalendarMeta& sent) {
  std::vector<ical::CalendarMetaPtr> calendars;
  if (!provider->GetCalendars(sent.AccountId, storage::RowScope::kAll, &calendars)) return false;
  const auto stored = std::ranges::find(calendars, sent.Id, &CalendarMeta::Id);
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
  ++waiting_for_;
  next_step_ = [this] { DoUplinkEvents(); };
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    if (calendar->CollectionName.empty()) {
      LOG(WARNING) << "Collection name cannot be empty!";
    } else if (DoUplinkCalendar(calendar)) {
      ++waiting_for_;
    } else if (!calendar->SyncId.empty()) {
      calendars_[calendar->Id] = calendar;
    }
  }
  EndRequest();
}

bool CalendarUplink::DoUplinkCalendar(const ical::CalendarMetaPtr& calendar) {
  const auto done = [this, calendar](const shared::ErrorPtr& error) { DidUplinkCalendar(calendar, error); };
  const std::string& name = calendar->CollectionName;
  if (calendar->Deleted) {
    if (!(server_.allowed_methods & webdav::kAllowDelete)) return false;
    requests_.Send(
        server_.MakeRequest<webdav::AuthRequestSerializer>(webdav::Method::kDelete, server_.GetCollectionPath(name)),
        std::make_shared<DeleteResponseSerializer>(),
        [done](std::optional<bool>, const shared::ErrorPtr& error) { done(error); });
    return true;
  }
  const bool is_new = calendar->SyncId.empty();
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
  if (error && !IsRefusal(error)) {
    KeepError(error);
    if (!calendar->Deleted && !calendar->SyncId.empty()) calendars_[calendar->Id] = calendar;
    return EndRequest();
  }
  if (error) LOG(WARNING) << "Sync calendar collection with ignored error : " << error->code;
  // A new one that is refused may be there already: the answer to an earlier run was lost. Else its events wait here.
  constexpr uint32_t kForbidden = 403;
  const bool is_new = calendar->SyncId.empty();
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
    if (!caldav::CanDeleteEvents(calendars_[calendar]->Privileges)) continue;
    for (const auto& [href, group] : events.deleted) {
      ++waiting_for_;
      const Upload upload{.href = href, .events = group, .deleted = true};
      requests_.Send(server_.MakeRequest<webdav::AuthRequestSerializer>(webdav::Method::kDelete, href),
                     std::make_shared<DeleteResponseSerializer>(),
                     [this, calendar, upload](std::optional<bool>, const shared::ErrorPtr& error) {
                       DidUplinkEvent(calendar, upload, error);
                     });
    }
  }
  EndRequest();
}

void CalendarUplink::DoPutEvents() {
  ++waiting_for_;
  next_step_ = [this] { Finish(nullptr); };
  for (const auto& [id, events] : events_) {
    const CalendarMeta& calendar = *calendars_[id];
    // What the user may do in a calendar that was just made is not known yet: all.
    const bool is_new = calendar.SyncId.empty();
    if (is_new || caldav::CanCreateEvents(calendar.Privileges)) {
      for (const auto& [uid, group] : events.created) {
        DoPutEvent(id, {.href = server_.GetNewEventPath(calendar.CollectionName, uid), .events = group});
      }
    }
    if (is_new || caldav::CanWriteContent(calendar.Privileges)) {
      for (const auto& [href, group] : events.changed) {
        DoPutEvent(id, {href, group.front()->ETag, group});
      }
    }
  }
  EndRequest();
}

void CalendarUplink::DoPutEvent(int64_t calendar, Upload upload) {
  ++waiting_for_;
  auto request = server_.MakeRequest<caldav::ICalendarRequestSerializer>(webdav::Method::kPut, upload.href);
  request->etag = std::exchange(upload.etag, {});
  request->in_any_state = upload.in_any_state;
  request->events = upload.events;
  requests_.Send(request, std::make_shared<webdav::PutResponseSerializer>(),
                 [this, calendar, upload = std::move(upload)](std::optional<std::string> etag,
                                                              const shared::ErrorPtr& error) mutable {
                   if (etag) upload.etag = *etag;
                   DidUplinkEvent(calendar, upload, error);
                 });
}

void CalendarUplink::DidUplinkEvent(int64_t calendar, const Upload& upload, const shared::ErrorPtr& error) {
  if (error && !IsAboutOneRequest(error)) return Finish(error);
  bool settled = true;
  if (error) {
    LOG(WARNING) << "Sync calendar (type " << (upload.deleted ? "delete" : "put") << ") with " << upload.href
                 << " skipped error code " << error->code;
    constexpr uint32_t kIsThere = 412;
    const ical::Event& first = *upload.events.front();
    const bool is_new = !upload.deleted && first.HRef.empty();
    // Some servers do not say what they have made of an event. Until it has been read again, it is the user's.
    if (error->code == kIsThere && !upload.deleted && !is_new && first.ETag.empty() && !upload.in_any_state) {
      DoPutEvent(calendar, {.href = upload.href, .events = upload.events, .in_any_state = true});
      return EndRequest();
    }
    // What the server never had is tried again, unless it is there: the answer to an earlier run was lost.
    settled = is_new ? error->code == kIsThere : IsConflict(error);
    settled ? void(stale_.insert(calendar)) : KeepError(error);
  }
  if (settled) write_back_.push_back(upload);
  if (write_back_.size() >= kBatch) WriteBack();
  EndRequest();
}

// Where the server refused a change there is no ETag, so its own version comes with the next comparison.
void CalendarUplink::WriteBack() {
  if (write_back_.empty()) return;
  shared::PostTaskToDb([uploads = std::exchange(write_back_, {})] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    const auto write = [&] {
      for (const Upload& upload : uploads) {
        for (const ical::EventPtr& event : upload.events) {
          const bool written = upload.deleted ? provider->DeleteEvent(event->Id)
                                              : provider->SetUploaded(*event, upload.href, upload.etag);
          if (!written) LOG(ERROR) << "Failed to write event " << event->Id;  // the user may have deleted it
        }
      }
      return true;
    };
    if (provider) storage::CalendarStorage::GetInstance()->ExecuteInTransaction(write);
  });
}

void CalendarUplink::EndRequest() {
  if (--waiting_for_ == 0) std::exchange(next_step_, {})();
}

void CalendarUplink::KeepError(const shared::ErrorPtr& error) {
  if (!error_) error_ = error;
}

void CalendarUplink::Finish(const shared::ErrorPtr& failure) {
  WriteBack();
  const Callback callback = callback_;  // it may drop this object
  const std::set<int64_t> stale = std::move(stale_);
  failure ? callback(nullptr, failure) : callback(&stale, shared::ErrorPtr(error_));
}

}  // namespace qx
