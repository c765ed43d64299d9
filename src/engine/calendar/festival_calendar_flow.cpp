/*
 * Keeps the festival calendar equal to a file that the settings name by url and tag. A run reads
 * the settings, compares their tag with the one stored in the calendar's SyncId, and fetches the
 * file only if they differ. The file is checked on the UI thread, then parsed and stored on QX_DB.
 * Every way out goes through Finish, with null when there was nothing to do.
 */
#include "engine/calendar/festival_calendar_flow.h"

#include "entity/ical.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

constexpr char kCollection[] = "festival";
// 16 << 20 is 16,777,216, that is 16 MiB; the fetcher gets it as the limit for the body.
constexpr int64_t kLargestFile = 16 << 20;

// Null: there is none.
ical::CalendarMetaPtr FindCalendar() {
  // A failed read looks the same as no calendar, since the result of GetCalendars is not asked.
  std::vector<ical::CalendarMetaPtr> calendars;
  if (storage::CalendarProvider* const provider = storage::GetCalendarProvider()) {
    provider->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &calendars);
  }
  const auto found = std::ranges::find(calendars, kCollection, &ical::CalendarMeta::CollectionName);
  return found == calendars.end() ? nullptr : *found;
}

ical::CalendarMeta MakeCalendar(const std::string& tag) {
  ical::CalendarMeta calendar;
  calendar.AccountId = storage::kNoAccount;
  calendar.CollectionName = kCollection;
  calendar.DisplayName = calendar.Description = "节假日";
  calendar.Privileges = storage::kFestivalCalendar;
  calendar.Color = 0xFF60A3E6;
  calendar.AccountType = 2;
  // The tag is stored together with the content it belongs to, so the next run can tell by it
  // whether the file is a new one.
  calendar.SyncId = tag;
  return calendar;
}

// QX_DB.
shared::ErrorPtr ReplaceCalendar(const std::string& tag, const std::string& text) {
  ical::Calendar file;
  // Tested before the database is touched: a broken or empty file leaves the old calendar in
  // place.
  if (!file.Parse(text) || file.events.empty())
    return shared::MakeLogicError(0, "Logical", "parse festival ics failed.");
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  // Removing the old calendar and adding the new one with its events is one transaction. If a
  // single event cannot be saved the whole exchange fails, and the old tag stays, so a later run
  // tries again.
  const bool saved = provider && storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
    ical::CalendarMeta calendar = MakeCalendar(tag);
    if (const ical::CalendarMetaPtr old = FindCalendar()) {
      calendar.Visible = old->Visible;  // the user's choice
      if (!provider->DeleteCalendar(old->Id)) return false;
    }
    // AddCalendar has to run first, because the events take the new calendar's Id; && keeps that
    // order.
    return provider->AddCalendar(&calendar) && std::ranges::all_of(file.events, [&](const ical::EventPtr& event) {
             event->CalendarId = calendar.Id;
             return provider->SaveEvent(event.get(), false);
           });
  });
  return saved ? nullptr : shared::MakeDatabaseError(0, "Database", "Save festivals to db failed.");
}

}  // namespace

FestivalCalendarFlow::FestivalCalendarFlow() : CalendarRun(storage::kNoAccount) {}

void FestivalCalendarFlow::Start() {
  OAuthSwitchStatus::GetInstance()->GetFestivalSettings(
      weak_.Bind([this](const FestivalSettings& settings) { DidGetSettings(settings); }));
}

void FestivalCalendarFlow::DidGetSettings(const FestivalSettings& settings) {
  // Without a tag or a url there is nothing to compare or fetch. That is no error, and a calendar
  // stored earlier stays.
  if (settings.tag.empty() || settings.url.empty()) return Finish(nullptr);
  settings_ = settings;
  const auto find = [] {
    const ical::CalendarMetaPtr calendar = FindCalendar();
    return calendar ? calendar->SyncId : "";
  };
  shared::PostTaskForResult(shared::QX_DB, find, weak_.Bind([this](const std::string& tag) { DidFindCalendar(tag); }));
}

void FestivalCalendarFlow::DidFindCalendar(const std::string& stored_tag) {
  if (stored_tag == settings_.tag) return Finish(nullptr);
  request_ = std::make_unique<http::URLRequest>(settings_.url, http::Method::kGet);
  request_->SetFetcherSetupCallback([](http::Fetcher* fetcher) { fetcher->SetBodyLimit(kLargestFile); });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidFetchFile(fetcher); });
  request_->Start();
}

void FestivalCalendarFlow::DidFetchFile(http::Fetcher* fetcher) {
  const int code = fetcher->code();
  // Integer division lets 200 to 299 pass; 304 / 100 is 3 and counts as failed.
  if (fetcher->status() != http::Fetcher::kSuccess || code / 100 != 2) {
    LOG(WARNING) << "Failed fetching festival ics with code " << code;
    return Finish(shared::MakeNetError(code, "Net", "Fetch festival ics failed."));
  }
  std::string text = fetcher->TakeBody();
  const std::string md5 = platform::crypto::HashHex(platform::crypto::HashKind::kMd5, text);
  // Compared only if the settings give a hash, and as text, so upper and lower case matter. The
  // hash is taken before `text` is moved into the task below.
  if (!settings_.md5.empty() && md5 != settings_.md5) {
    LOG(ERROR) << "Calendar ics md5 not match! Calculated : " << md5 << " should be : " << settings_.md5;
    return Finish(shared::MakeNetError(0, "Net", "md5 not match."));
  }
  shared::PostTaskForResult(
      shared::QX_DB, [tag = settings_.tag, text = std::move(text)] { return ReplaceCalendar(tag, text); },
      weak_.Bind([this](const shared::ErrorPtr& error) { Finish(error); }));
}

}  // namespace qx
